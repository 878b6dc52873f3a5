import type { ComponentProps } from "react";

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
