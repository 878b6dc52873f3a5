/** Anything else behind a fence of code is something that somebody says. */
export const isLanguageName = (label: string): boolean => /^[\w+#.-]*$/.test(label.trim());
