import { Failure } from "../controls/outcome";
import type { Action } from "../controls/use-action";

/** Why something failed, until it is tried again or put away. */
export const Notice = ({ of: { failure, clear } }: { of: Pick<Action, "failure" | "clear"> }) =>
  failure && (
    <Failure text={failure}>
      <button type="button" aria-label="关闭提示" onClick={clear}>
        ✕
      </button>
    </Failure>
  );
