import { type ComponentProps, type ReactNode, use, useEffect, useRef } from "react";
import { letScroll } from "../../kit/dialogs";
import { Failure } from "./outcome";
import { TextButton } from "./pieces";
import type { Loaded } from "./use-loaded";
import { WordingContext } from "./wording";

interface ArrivingParts<Value> {
  of: Pick<Loaded<Value>, "value" | "failure" | "isLoading" | "reload">;
  /** Stands in place of a list in which there is nothing. */
  empty?: string;
  /** Drawn as soon as the value is there. */
  children(value: Value): ReactNode;
}

/** Something that the page loads: that it is on its way, why it didn't come, and then the thing itself. */
export function Arriving<Value>({ of, empty, children }: ArrivingParts<Value>) {
  const { loading } = use(WordingContext);
  const { value, isLoading } = of;
  const isEmpty = !!empty && Array.isArray(value) && value.length === 0;
  return (
    <>
      <Missing of={of} />
      {isEmpty && <p className="empty">{empty}</p>}
      {value === undefined ? isLoading && <p className="loading">{loading}</p> : !isEmpty && children(value)}
    </>
  );
}

type TextParts<Value> = Pick<ArrivingParts<Value>, "of" | "children"> & Pick<ComponentProps<"div">, "lang" | "dir">;

/** What stands in a dialog that is open before it has come. */
export function ArrivingText<Value>({ of, children, ...language }: TextParts<Value>) {
  const body = useRef<HTMLDivElement>(null);
  const isHere = of.value !== undefined;
  useEffect(() => {
    // Whoever has gone on to a button stays there.
    if (!isHere || !body.current || !document.activeElement?.matches("dialog")) return;
    letScroll(body.current);
    body.current.focus();
  }, [isHere]);
  return (
    <div ref={body} className="dlg-body" {...language}>
      <Arriving of={of}>{children}</Arriving>
    </div>
  );
}

/** Why something didn't come, with a button that asks for it again. */
export function Missing({ of: { failure, reload } }: { of: Pick<Loaded<unknown>, "failure" | "reload"> }) {
  const { retry } = use(WordingContext);
  if (!failure) return null;
  return (
    <Failure text={failure}>
      <TextButton onClick={() => void reload()}>{retry}</TextButton>
    </Failure>
  );
}
