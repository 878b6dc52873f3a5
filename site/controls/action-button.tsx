import { type ReactNode, useState } from "react";
import { failureText } from "../../src/kit/failures";

interface Props {
  children: ReactNode;
  action(): Promise<unknown>;
  className?: string;
}

/** A button whose work takes a while. It can't be pressed meanwhile, and says under itself why the work failed. */
export function ActionButton({ children, action, className = "" }: Props) {
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState("");

  async function run(): Promise<void> {
    setBusy(true);
    setFailure("");
    try {
      await action();
    } catch (error) {
      setFailure((error instanceof Error && error.message && failureText(error)) || "操作未完成，请重试");
    }
    setBusy(false);
  }

  return (
    <span className="l-world-action">
      <button
        type="button"
        className={`wr-btn ${className}`}
        disabled={isBusy}
        aria-busy={isBusy}
        onClick={() => void run()}
      >
        {isBusy ? "正在处理…" : children}
      </button>
      {failure && (
        <span role="alert" className="ui-error l-action-error">
          {failure}
        </span>
      )}
    </span>
  );
}
