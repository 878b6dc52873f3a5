import { type ReactNode, use } from "react";
import type { Action } from "./use-action";
import type { Loaded } from "./use-loaded";
import { WordingContext } from "./wording";

interface ArrivingParts<Value> {
  of: Pick<Loaded<Value>, "value" | "failure" | "isLoading" | "reload">;
  /** Drawn as soon as the value is there. */
  children(value: Value): ReactNode;
}

/** Something that the page loads: that it is on its way, why it didn't come, and then the thing itself. */
export function Arriving<Value>({ of: { value, failure, isLoading, reload }, children }: ArrivingParts<Value>) {
  const { loading, retry } = use(WordingContext);
  return (
    <>
      {failure && (
        <p className="ui-error" role="alert">
          {failure}
          <button type="button" className="wr-btn text" onClick={() => void reload()}>
            {retry}
          </button>
        </p>
      )}
      {value !== undefined ? children(value) : isLoading && <p className="loading">{loading}</p>}
    </>
  );
}

/** What came of an action that several buttons share. */
export const Outcome = ({ of: { notice, failure } }: { of: Pick<Action, "notice" | "failure"> }) => (
  <>
    {/* Only a region that was there before is read out when words come into it. */}
    <div role="status">{notice}</div>
    {failure && (
      <p className="ui-error" role="alert">
        {failure}
      </p>
    )}
  </>
);
