import type { MarkedExtension } from "marked";

/** Markdown was made for languages with blanks between words. So it reads what others write as it is meant. */
export const markdownRules: NonNullable<MarkedExtension["tokenizer"]> = {
  // "[闻舟]: 你来了。" is somebody speaking. Markdown would take it for the address of a link and drop it.
  def: () => undefined,
  // In "**结论：**低潮" Markdown wants a blank behind the stars.
  emStrong(source) {
    const [raw, text = ""] = /^\*\*(?!\s)([^*`\n]+)(?<!\s)\*\*/.exec(source) ?? [];
    return raw ? { type: "strong", raw, text, tokens: this.lexer.inlineTokens(text) } : false;
  },
};
