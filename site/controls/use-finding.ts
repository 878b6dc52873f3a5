import { type ChangeEvent, type CompositionEvent, useState } from "react";

/**
 * For a field that finds while somebody types: nothing is sought for the letters of a Chinese word that is still being composed,
 * or the page would say that there is nothing. Gives the field's properties.
 */
export function useFinding(words: string, find: (words: string) => void) {
  const [composed, setComposed] = useState<string>();
  const go = (words: string) => {
    setComposed(undefined);
    find(words);
  };
  return {
    value: composed ?? words,
    onChange({ target, nativeEvent }: ChangeEvent<HTMLInputElement>) {
      // The keyboard of a phone composes the words of every language.
      const isHalf = (nativeEvent as InputEvent).isComposing && !matchMedia("(pointer: coarse)").matches;
      if (isHalf) setComposed(target.value);
      else go(target.value);
    },
    onCompositionEnd: ({ currentTarget }: CompositionEvent<HTMLInputElement>) => go(currentTarget.value),
  };
}
