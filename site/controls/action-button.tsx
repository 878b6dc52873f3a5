import { type ReactNode, use } from "react";
import { Failure } from "./outcome";
import { Button } from "./pieces";
import { type Action, useAction } from "./use-action";
import { WordingContext } from "./wording";

interface Props {
  children: ReactNode;
  /** An action that the page made itself tells there what came of it, see `Outcome`. */
  action: Action | (() => Promise<unknown>);
  className?: string;
  /** For a button that sets something and takes it back. */
  isPressed?: boolean;
  disabled?: boolean;
  /** The button's words while it works. */
  busy?: string;
}

/** A button whose work takes a while. It can't be pressed meanwhile, and says under itself why the work failed. */
export function ActionButton({ children, action, className = "", isPressed, disabled, busy }: Props) {
  const wording = use(WordingContext);
  const own = useAction(async () => typeof action === "function" && (await action()));
  const { run, isBusy } = typeof action === "function" ? own : action;
  return (
    <span className="l-world-action">
      <Button
        className={className}
        disabled={disabled || isBusy}
        aria-busy={isBusy}
        aria-pressed={isPressed}
        onClick={() => void run()}
      >
        {isBusy ? (busy ?? wording.busy) : children}
      </Button>
      {own.failure && <Failure text={own.failure} />}
    </span>
  );
}
