import type { ReactNode } from "react";

interface Props {
  isOn: boolean;
  onChange(isOn: boolean): void;
  isResting?: boolean;
  title?: string;
  children: ReactNode;
}

/** A box to tick, with its label behind it. */
export const Tick = ({ isOn, onChange, isResting, title, children }: Props) => (
  <label className="ui-tick" title={title}>
    <input type="checkbox" checked={isOn} disabled={isResting} onChange={event => onChange(event.target.checked)} />
    <span>{children}</span>
  </label>
);
