/** The browsers that the site is for, each from this version on. README.md names them to readers. */
export const siteBrowsers = ["chrome128", "firefox153", "safari18"];

/**
 * Browsers drop what they don't know of a sheet. Fields that grow with their text are told to `grow-fields.ts` by a
 * property of our own.
 * @type {import("vite").Plugin}
 */
export const namedFieldSizes = {
  name: "named-field-sizes",
  enforce: "pre",
  transform: {
    filter: { id: /\.css$/ },
    handler: sheet => sheet.replace(/field-sizing: (\w+);/g, "$& --field-sizing: $1;"),
  },
};
