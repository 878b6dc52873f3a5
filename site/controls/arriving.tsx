import { type ReactNode, use } from "react";
import { Button } from "./button";
import { Failure } from "./outcome";
import type { Loaded } from "./use-loaded";
import { WordingContext } from "./wording";

interface ArrivingParts<Value> {
  of: Pick<Loaded<Value>, "value" | "failure" | "isLoading" | "reload">;
  /** Drawn as soon as the value is there. */
  children(value: Value): ReactNode;
}

/** Something that the page loads: that it is on its way, why it didn't come, and then the thing itself. */
export function Arriving<Value>({ of, children }: ArrivingParts<Value>) {
  const { loading } = use(WordingContext);
  return (
    <>
      <Missing of={of} />
      {of.value !== undefined ? children(of.value) : of.isLoading && <p className="loading">{loading}</p>}
    </>
  );
}

/** Why something didn't come, with a button that asks for it again. */
export function Missing({ of: { failure, reload } }: { of: Pick<Loaded<unknown>, "failure" | "reload"> }) {
  const { retry } = use(WordingContext);
  if (!failure) return null;
  return (
    <Failure text={failure}>
      <Button className="text" onClick={() => void reload()}>
        {retry}
      </Button>
    </Failure>
  );
}
