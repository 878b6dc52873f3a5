import { type ReactNode, useCallback, useDeferredValue, useLayoutEffect, useRef, useState } from "react";
import { isRecord } from "../../contract/loose-values";
import type { WorldBookRow } from "../../contract/site-config";
import { rowKey } from "../../kit/row-keys";
import { ask } from "../controls/ask";
import { download } from "../controls/download";
import { FileButton } from "../controls/file-button";
import { Button, TextButton } from "../controls/pieces";
import { change } from "../controls/store";
import { useFinding } from "../controls/use-finding";
import { useHost } from "../requests/host";
import { AiAssistCard } from "./assist-card";
import { useEditor, useWork } from "./editor-context";
import { AssistButton, Field } from "./fields";
import { type LoreStyle, loreGroups, loreMatches, UNSORTED, usualLoreStyle } from "./lore";
import { LoreFolderTools } from "./lore-folder-tools";
import { declaredFolders } from "./lore-folders";
import { MemoryRow } from "./memory-row";
import { type EditorState, mergeRows, setConfig, setConfigField, tellFailure, type WorkEditor } from "./work-editor";
import { importJson, settingsIn } from "./work-files";
import { CallPicks, EntryPlace, PlacePick, UnseenEntries } from "./world-book-entry";

const MOST_ENTRIES = 2000;
/** Unseen entries that come into view together. */
const PACK = 10;
const TOO_MANY = "世界书最多可以保存 2,000 条。";

/** What the world knows of itself: entries that the model is told when their words occur. */
export function WorldTab() {
  const editor = useEditor();
  const { application } = useHost();
  const book = useWork(({ config }) => config.world_book);
  const folders = useWork(({ config }) => loreGroups(config).join("\n"));
  const { folder: loreFolder, search, written, style } = useWork(state => state.lore);
  const show = (fields: Partial<EditorState["lore"]>) => change(editor, { lore: { ...editor.state.lore, ...fields } });
  const changeStyle = (fields: LoreStyle) => show({ style: { ...style, ...fields } });
  const query = useDeferredValue(search);
  const activeLore = folders.split("\n").includes(loreFolder) ? loreFolder : "";

  /** Keys of the entries that have come into view. */
  const [seen, setSeen] = useState<ReadonlySet<string>>(new Set());
  const see = useCallback((rows: string[]) => setSeen(seen => new Set([...seen, ...rows])), []);

  const shelf = useRef<HTMLFieldSetElement>(null);
  useLayoutEffect(() => {
    const places = shelf.current?.children as HTMLCollectionOf<HTMLElement>;
    return () => {
      for (const { dataset, offsetHeight } of places)
        if (dataset.row) editor.entryHeights.set(dataset.row, offsetHeight);
    };
  }, [editor]);

  const finding = useFinding(search, search => show({ search, written: [] }));

  function add(): void {
    if (book.length >= MOST_ENTRIES) {
      tellFailure(editor, new Error(TOO_MANY));
      return;
    }
    const entry: WorldBookRow = {
      name: `条目 ${book.length + 1}`,
      keywords: "",
      ...style,
      probability: 100,
      scan_depth: 0,
      insert_sort: 0,
      use_regex: false,
      always: false,
      category: activeLore || UNSORTED,
      content: "",
    };
    setConfigField(editor, "world_book", [...book, entry]);
    show({ search: "", written: [rowKey(entry)] });
    requestAnimationFrame(() => {
      const cards = document.querySelectorAll(".st-entry");
      cards[cards.length - 1]?.scrollIntoView({ block: "center" });
    });
  }

  /** What a model or another window has brought while the author was asked stays. */
  async function removeAll(): Promise<void> {
    if (!(await ask("确认删除全部世界书条目？", "删除全部"))) return;
    const { config } = editor.state;
    setConfig(editor, {
      world_categories: declaredFolders(config),
      world_book: mergeRows(book, [], config.world_book),
    });
  }

  const places: ReactNode[] = [];
  let unseen: string[] = [];
  const standForUnseen = () => {
    if (unseen.length > 0) places.push(<UnseenEntries key={unseen[0]} rows={unseen.join(" ")} onSee={see} />);
    unseen = [];
  };
  for (const [index, entry] of book.entries()) {
    const row = rowKey(entry);
    const isWritten = written.includes(row);
    if (!isWritten && !loreMatches(entry, activeLore, query)) continue;
    if (isWritten || seen.has(row)) {
      standForUnseen();
      places.push(<EntryPlace key={row} entry={entry} index={index} folders={folders} isWritten={isWritten} />);
    } else if (unseen.push(row) === PACK) standForUnseen();
  }
  standForUnseen();
  return (
    <>
      <AiAssistCard />
      <div className="st-fields">
        <div className="st-bookhead">
          <h2>世界书（{book.length} 条）</h2>
          <div className="ui-actions">
            <AssistButton field="world">🤖 AI 生成 5 条</AssistButton>
            <TextButton onClick={downloadWorldBookTemplate}>下载世界书模板</TextButton>
            <FileButton
              className="wr-btn text"
              accept=".json"
              onFile={file => void importWorldBookTemplate(editor, file)}
            >
              导入模板
            </FileButton>
          </div>
        </div>
        <div className="st-folders">
          <LoreFolderTools folder={activeLore} onSelect={folder => show({ folder, written: [] })} />
          <input type="search" aria-label="搜索世界书条目" placeholder="搜索条目名称、触发词或正文" {...finding} />
        </div>
        <p className="l-muted st-terms">
          <span>1. 上限 2,000 个，每个关键词内容上限 40,000 字；</span>
          <span>
            2. 请将不用随时触发的设定（角色、剧情分支、地点等）放入世界书，需要随时触发的内容放入提示词/前置词/后置词；
          </span>
          <span>
            3. 不要设置极易触发的关键词（如「你」「我」「的」等），否则
            {application ? "几乎每轮都会触发，徒增模型用量。" : "会被视为恶意刷费行为，作品将被下架处理。"}
          </span>
        </p>
        <Field name="世界书默认样式" note="（新增条目的默认配置）">
          <div className="st-default">
            <div className="st-picks">
              <CallPicks name="new" style={style} onChange={changeStyle} />
              <PlacePick style={style} onChange={changeStyle} />
            </div>
            <Button className="small" onClick={add}>
              ＋ 新增
            </Button>
          </div>
        </Field>
        <fieldset
          ref={shelf}
          aria-label="世界书条目"
          onFocus={({ target }) => {
            const { row } = target.closest<HTMLElement>(".st-place")?.dataset ?? {};
            if (row && !written.includes(row)) show({ written: [...written, row] });
          }}
        >
          {places}
        </fieldset>
        {book.length === 0 && <p className="empty">尚无世界书条目，点击「＋ 新增」创建</p>}
        {book.length > 0 && places.length === 0 && <p className="empty">没有符合筛选条件的条目</p>}
        {book.length > 0 && (
          <div className="st-row st-end">
            <TextButton onClick={() => void removeAll()}>删除全部</TextButton>
          </div>
        )}
        <MemoryRow />
      </div>
    </>
  );
}

function downloadWorldBookTemplate(): void {
  const entry: WorldBookRow = {
    name: "示例条目",
    keywords: "关键词1,关键词2",
    ...usualLoreStyle,
    probability: 0,
    always: false,
    category: UNSORTED,
    content: "条目内容…",
  };
  const text = JSON.stringify([entry], null, 2);
  download("world-book-template.json", new Blob([text], { type: "application/json" }));
}

const importWorldBookTemplate = (editor: WorkEditor, file: File): Promise<void> =>
  importJson(editor, file, "模板已导入", rows => {
    if (!Array.isArray(rows)) throw new Error("模板应为数组");
    const { world_book } = editor.state.config;
    const found = rows.filter(isRecord);
    if (found.length === 0) throw new Error("模板里没有条目");
    if (world_book.length + found.length > MOST_ENTRIES) throw new Error(TOO_MANY);
    const { world_book: entries = [] } = settingsIn({ config: { world_book: found } });
    return { app: {}, config: { world_book: [...world_book, ...entries] } };
  });
