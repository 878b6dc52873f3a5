import { type ReactNode, use } from "react";
import { Failure } from "./outcome";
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
        <Failure text={failure}>
          <button type="button" className="wr-btn text" onClick={() => void reload()}>
            {retry}
          </button>
        </Failure>
      )}
      {value !== undefined ? children(value) : isLoading && <p className="loading">{loading}</p>}
    </>
  );
}
