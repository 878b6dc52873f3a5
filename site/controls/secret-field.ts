/** For a field in which a key is typed: no browser or keyboard completes, corrects or remembers it. */
export const secretField = {
  className: "ui-secret",
  autoComplete: "off",
  autoCapitalize: "none",
  autoCorrect: "off",
  spellCheck: false,
} as const;
