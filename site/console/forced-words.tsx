import { ask } from "../controls/ask";
import { useEdits } from "../controls/use-edits";
import { siteApi } from "../requests/site-api";
import { useCard } from "./admin-data";
import { Deed } from "./console-pieces";
import { mergedWords, wordsOf } from "./edits";

/** What nobody may send, wherever on the site. */
export function ForcedWords() {
  const { value: stored, change } = useCard("forced words", loadForcedWords);
  const { fields, isChanged, before, edit, drop } = useEdits({ text: stored ?? "" }, "edits of forced words");

  async function saveForcedViolationWords(): Promise<string | undefined> {
    if (!(await ask("确认保存强制违规提示词？玩家输入包含任一词条将被直接拦截。", "保存"))) return undefined;
    const written = wordsOf(fields.text);
    const newest = wordsOf(await loadForcedWords());
    const items = isChanged ? mergedWords(newest, wordsOf(before.text), written) : newest;
    const { saved } = await siteApi.post<{ saved: number }>("/admin/force-words", { items });
    const after = items === written ? fields.text : items.join("\n");
    change(() => after);
    drop(fields);
    return `已保存 ${saved} 条强制违规提示词`;
  }

  return (
    <section className="ad-card" id="words">
      <header>
        <h2>🚨 强制违规提示词</h2>
        <div className="ad-tools">
          <Deed className="small" busy="保存中…" disabled={stored === undefined} act={saveForcedViolationWords}>
            💾 保存
          </Deed>
        </div>
      </header>
      <p className="ad-line">
        玩家在任何作品/聊天中输入包含以下任一词条的<b>强制违规提示词</b>
        ，将直接被平台拦截、无法发送（不区分大小写）。每行一个词，逗号/分号分隔也可。保存后立即在全站生效。
      </p>
      <textarea
        rows={5}
        aria-label="强制违规提示词"
        translate="no"
        placeholder={"例如：\n恐怖袭击\n炸弹制作\n雇凶杀人\n战争武器"}
        disabled={stored === undefined}
        value={fields.text}
        onChange={({ target }) => edit({ text: target.value })}
      />
    </section>
  );
}

const loadForcedWords = async (): Promise<string> => (await siteApi.list<string>("/admin/force-words")).join("\n");
