import { useEffect, useState } from "react";
import { type RuleTrial, ruleRegex } from "../../story/site-regex";
import { tryRuleSafely } from "../../story/site-rewrite";

interface Trial {
  pattern: string;
  replacement: string;
  text: string;
}

/** What a rule finds in a text and what it makes of it, worked out anew with every letter. */
export function RegexTestResult({ pattern, replacement, text }: Trial) {
  const failure = pattern && syntaxFailure(pattern);
  if (!pattern) return <p className="l-muted">先填写表达式，再输入测试文本即可实时预览。</p>;
  if (failure) return <p className="ui-error">❌ 表达式无效：{failure}</p>;
  if (!text) return <p className="l-muted">表达式有效 ✓ 输入测试文本查看匹配与替换结果。</p>;
  return <Result pattern={pattern} replacement={replacement} text={text} />;
}

function syntaxFailure(pattern: string): string {
  try {
    ruleRegex({ pattern });
    return "";
  } catch (error) {
    return (error as Error).message;
  }
}

type Outcome = RuleTrial | { failure: string };

function Result({ pattern, replacement, text }: Trial) {
  const [shown, setShown] = useState<(Trial & { outcome: Outcome }) | null>(null);
  useEffect(() => {
    const changed = new AbortController();
    const show = (outcome: Outcome) => changed.signal.aborted || setShown({ pattern, replacement, text, outcome });
    tryRuleSafely(text, { pattern, replacement }, changed.signal).then(show, (error: Error) =>
      show({ failure: error.message }),
    );
    return () => changed.abort();
  }, [pattern, replacement, text]);

  if (!shown) return null;
  const { outcome } = shown;
  const isBusy = shown.pattern !== pattern || shown.replacement !== replacement || shown.text !== text;
  if ("failure" in outcome) return <p className="ui-error">{outcome.failure}</p>;
  const { matches, groups } = outcome;
  return (
    <dl className="st-result" aria-busy={isBusy}>
      <div className="found" role="status">
        {matches > 0 ? `✅ 匹配 ${matches} 处` : "⚠ 未匹配到内容（检查表达式或测试文本）"}
      </div>
      {matches > 0 && (
        <>
          <dt>捕获组：</dt>
          <dd translate="no">{JSON.stringify(groups)}</dd>
        </>
      )}
      <dt>替换结果：</dt>
      <dd translate="no">{outcome.text}</dd>
    </dl>
  );
}
