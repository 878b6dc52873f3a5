import type { ComponentProps, ReactNode } from "react";
import { Link } from "react-router";

/** What pages are made of. */

/** A button in the house's own look. It sends no form. */
export const Button = ({ className = "", ...rest }: ComponentProps<"button">) => (
  <button type="button" {...rest} className={`wr-btn ${className}`} />
);

/** One that looks like words. */
export const TextButton = ({ className = "", ...rest }: ComponentProps<"button">) => (
  <Button {...rest} className={`text ${className}`} />
);

type LinkParts = ComponentProps<typeof Link>;

/** A way elsewhere that looks like a button, or like words. */
export const ButtonLink = ({ className = "", ...rest }: LinkParts) => (
  <Link {...rest} className={`wr-btn ${className}`} />
);
export const TextLink = ({ className = "", ...rest }: LinkParts) => (
  <ButtonLink {...rest} className={`text ${className}`} />
);

interface FormParts extends Omit<ComponentProps<"form">, "onSubmit"> {
  onSend(): unknown;
}

/** A form that the page sends itself. */
export const Form = ({ onSend, ...rest }: FormParts) => (
  <form
    {...rest}
    onSubmit={event => {
      event.preventDefault();
      void onSend();
    }}
  />
);

interface TickParts {
  isOn: boolean;
  onChange(isOn: boolean): void;
  isResting?: boolean;
  title?: string;
  children: ReactNode;
}

/** A box to tick, with its label behind it. */
export const Tick = ({ isOn, onChange, isResting, title, children }: TickParts) => (
  <label className="ui-tick" title={title}>
    <input type="checkbox" checked={isOn} disabled={isResting} onChange={event => onChange(event.target.checked)} />
    <span>{children}</span>
  </label>
);

interface ChoiceParts<Key> extends Pick<ComponentProps<"button">, "className" | "disabled" | "aria-disabled"> {
  /** Each with what its button says. */
  of: readonly (readonly [NoInfer<Key>, string])[];
  chosen: Key | undefined;
  onChoose(key: NoInfer<Key>): void;
}

/** Buttons in a row of which one is pressed. */
export const Choices = <Key extends string | number | boolean>({ of, chosen, onChoose, ...look }: ChoiceParts<Key>) =>
  of.map(([key, words]) => (
    <button key={`${key}`} type="button" {...look} aria-pressed={key === chosen} onClick={() => onChoose(key)}>
      {words}
    </button>
  ));

interface TableParts {
  className: string;
  heads: string[];
  /** How many columns hold numbers. They come last. */
  numbers?: number;
  /** Stands there while there is no row. */
  empty?: string | false;
  children: ReactNode;
}

/** Rows under what their columns are called. */
export const Table = ({ className, heads, numbers = 0, empty, children }: TableParts) => (
  <table className={className}>
    <thead>
      <tr>
        {heads.map((head, at) => (
          <th key={head} className={at < heads.length - numbers ? undefined : "n"}>
            {head}
          </th>
        ))}
      </tr>
    </thead>
    <tbody>
      {children}
      {empty && (
        <tr>
          <td colSpan={heads.length}>{empty}</td>
        </tr>
      )}
    </tbody>
  </table>
);
