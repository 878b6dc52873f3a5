import type { ReactNode } from "react";
import { TextButton } from "../controls/pieces";
import { change, usePart } from "../controls/store";
import { giveFocusBack } from "./draft-box";
import type { Play } from "./play-state";

interface InstrumentParts {
  title?: string;
  /** Absent for what can't be switched. */
  isOn?: boolean;
  disabled?: boolean;
  onClick(): void;
  children: ReactNode;
}

/** What works on the whole conversation. */
export const Instrument = ({ title, isOn, disabled, onClick, children }: InstrumentParts) => (
  <TextButton title={title} aria-pressed={isOn} disabled={disabled} onClick={onClick}>
    {children}
  </TextButton>
);

/** One sentence about what has just been done, and one about what went wrong. */
export function Word({ play }: { play: Play }) {
  const info = usePart(play, state => state.info);
  const alert = usePart(play, state => state.alert);
  function close(word: "info" | "alert"): void {
    change(play, { [word]: "" });
    giveFocusBack();
  }
  return (
    <>
      {/* Only a region that was there before is read out when words come into it. */}
      <div role="status">
        {info && (
          <p className="l-word">
            {info}
            <button type="button" aria-label="关闭提示" onClick={() => close("info")}>
              ✕
            </button>
          </p>
        )}
      </div>
      {alert && (
        <p className="l-word" role="alert">
          {alert}
          <button type="button" aria-label="关闭提示" onClick={() => close("alert")}>
            ✕
          </button>
        </p>
      )}
    </>
  );
}
