import { type ReactNode, useEffect, useRef } from "react";

interface Props {
  /** Messages so far. */
  count: number;
  /** Says that the model is at work, while it is. */
  waiting: ReactNode;
  children: ReactNode;
}

/** What the author and the assistant have said. The newest is in sight. */
export function TalkThread({ count, waiting, children }: Props) {
  const thread = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (count > 0) thread.current?.lastElementChild?.scrollIntoView();
  }, [count]);
  return (
    <div ref={thread} className="st-thread" role="log">
      {children}
      {waiting && <p className="l-muted">{waiting}</p>}
    </div>
  );
}
