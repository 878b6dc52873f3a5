/**
 * A sheet of an author or a model that reaches no further than its scope, such as "(.chat)"; without one, the element in
 * which it stands.
 */
export function scopedSheet(css: string, scope = ""): string {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  moveInto(sheet.cssRules);
  // Read back rule by rule, so that a stray brace can't end the scope. An escaped end tag would be a real one here.
  const rules = Array.from(sheet.cssRules, ({ cssText }) => cssText)
    .join("\n")
    .replaceAll("</", "\\3c /");
  // Safari lets rules with ":scope" reach the whole page, unless the scope that they lie in was named.
  return scope ? `@scope ${scope} {\n${rules}\n}` : `@scope {\n@scope (:scope) {\n${rules}\n}\n}`;
}

/** What is meant for the whole document is for the scope. */
function moveInto(rules: CSSRuleList): void {
  for (const rule of rules) {
    if (rule instanceof CSSStyleRule)
      rule.selectorText = rule.selectorText.replace(
        /(?<![\w.#-])(?:html|body|:root)(?![\w-])/gi,
        ":is($&, :where(:scope))",
      );
    if (rule instanceof CSSGroupingRule) moveInto(rule.cssRules);
  }
}
