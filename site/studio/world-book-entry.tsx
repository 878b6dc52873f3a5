import {
  type CSSProperties,
  memo,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from "react";
import { newKeywords, type WorldBookRow } from "../../contract/site-config";
import { rowKey } from "../../kit/row-keys";
import { isSaveKey } from "../../kit/save-key";
import { TextButton } from "../controls/pieces";
import { useEditor } from "./editor-context";
import { hasLeft, Sheet, SmallNumber } from "./fields";
import { changeRow, removeRow } from "./list-rows";
import { type LoreStyle, loreCategory, loreKeywords } from "./lore";
import { declaredFolders } from "./lore-folders";
import { setConfigField } from "./work-editor";

interface EntryParts {
  entry: WorldBookRow;
  /** Its place in the world book. */
  index: number;
  /** The names of all folders, one on each line. */
  folders: string;
}

/** About as high is an entry that has never been drawn. */
const ENTRY_HEIGHT = 340;

interface UnseenParts {
  /** Their keys, with a blank between them. */
  rows: string;
  onSee(rows: string[]): void;
}

/** Stands for entries until they come into view: there may be thousands. */
export const UnseenEntries = memo(function UnseenEntries({ rows, onSee }: UnseenParts) {
  const { entryHeights } = useEditor();
  const keys = rows.split(" ");
  const place = useSight(() => onSee(keys));
  const height = keys.reduce((sum, key) => sum + (entryHeights.get(key) ?? ENTRY_HEIGHT), 0);
  return <div ref={place} className="st-place" style={heightOf(height)} />;
});

const heightOf = (height: number) => ({ "--height": `${height}px` }) as CSSProperties;

/** It has a place of its own, so that its author stays in it whatever comes or goes around it. */
export const EntryPlace = memo(function EntryPlace({ isWritten, ...parts }: EntryParts & { isWritten: boolean }) {
  const [isSeen, setSeen] = useState(false);
  const place = useSight(() => setSeen(true));
  const { entryHeights } = useEditor();
  const row = rowKey(parts.entry);
  return (
    <div ref={place} className="st-place" data-row={row} style={heightOf(entryHeights.get(row) ?? ENTRY_HEIGHT)}>
      {(isSeen || isWritten) && <WorldBookEntryCard {...parts} />}
    </div>
  );
});

/** Tells when an element comes into view. */
function useSight(onSee: () => void): RefObject<HTMLDivElement | null> {
  const place = useRef<HTMLDivElement>(null);
  const see = useEffectEvent(onSee);
  useEffect(() => {
    const element = place.current;
    const look = (event: Event) => {
      if (!(event as ContentVisibilityAutoStateChangeEvent).skipped) see();
    };
    element?.addEventListener("contentvisibilityautostatechange", look);
    return () => element?.removeEventListener("contentvisibilityautostatechange", look);
  }, []);
  return place;
}

function WorldBookEntryCard({ entry, index, folders }: EntryParts) {
  const editor = useEditor();
  const set = (fields: WorldBookRow) => changeRow(editor, "world_book", entry, fields);
  /** A folder stays when its last entry goes. */
  const move = (category: string) => {
    setConfigField(editor, "world_categories", declaredFolders(editor.state.config));
    set({ category });
  };
  const probability = entry.probability ?? 100;
  // Each entry has the same buttons.
  const group = { role: "group", "aria-label": entry.name || `No.${index + 1}` };
  return (
    <section className="st-field st-entry" {...group}>
      <div className="st-label">
        <span className="st-no">No.{index + 1}</span>
      </div>
      <div className="st-headword">
        <input
          placeholder="条目名"
          aria-label="条目名"
          translate="no"
          value={entry.name ?? ""}
          onChange={event => set({ name: event.target.value })}
        />
        <TextButton onClick={() => void removeRow(editor, "world_book", entry)}>删除</TextButton>
      </div>
      <div className="st-picks">
        <CallPicks name={`entry-${index}`} style={entry} onChange={set}>
          <TextButton onClick={() => set({ use_regex: !entry.use_regex })}>
            切换为{entry.use_regex ? "关键词" : "正则"}
          </TextButton>
        </CallPicks>
      </div>
      <Keywords entry={entry} onChange={words => set({ keywords: newKeywords(entry, words) })} />
      <div className="st-picks">
        <PlacePick style={entry} onChange={set} />
      </div>
      <div className="st-picks">
        <SmallNumber label="插入顺序" value={entry.insert_sort} onChange={insert_sort => set({ insert_sort })} />
        <SmallNumber label="扫描深度" value={entry.scan_depth} onChange={scan_depth => set({ scan_depth })} />
        <SmallNumber
          label="触发概率"
          min={0}
          max={100}
          value={probability}
          onChange={probability => set({ probability })}
        />
        <Pick label="">
          <Choice
            name={`odds-${index}`}
            isOn={probability === 100}
            onChange={() => set({ probability: 100 })}
            text="常规"
          />
          <Choice
            name={`odds-${index}`}
            isOn={probability !== 100}
            onChange={() => set({ probability: probability === 100 ? 50 : Math.min(99, probability) })}
            text="概率"
          />
        </Pick>
      </div>
      <select
        aria-label="条目分类"
        translate="no"
        value={loreCategory(entry)}
        onChange={({ target }) => move(target.value)}
      >
        {folders.split("\n").map(name => (
          <option key={name}>{name}</option>
        ))}
      </select>
      <Sheet
        kind="book"
        rows={2}
        placeholder="在此处填写世界书内容"
        aria-label="条目内容"
        value={entry.content ?? ""}
        onChange={content => set({ content })}
      />
      <div className="st-marks">
        <span>{(entry.content ?? "").length} 字</span>
      </div>
    </section>
  );
}

function Keywords({ entry, onChange }: { entry: WorldBookRow; onChange(keywords: string): void }) {
  const [pending, setPending] = useState("");
  const words = loreKeywords(entry)
    .split(/[,，、]/)
    .filter(Boolean);
  const add = () => {
    const word = pending.trim();
    setPending("");
    if (word) onChange([loreKeywords(entry), word].filter(Boolean).join(","));
  };
  const leave = useEffectEvent(add);
  // No field hears of it that the browser goes back to another page.
  useEffect(() => () => leave(), []);
  return (
    <div className="st-words">
      <input
        placeholder={entry.use_regex ? "填写正则表达式" : "填写触发关键词后按回车或点击添加即可"}
        aria-label="触发关键词"
        translate="no"
        value={pending}
        onChange={event => setPending(event.target.value)}
        onKeyDown={({ key, nativeEvent }) => {
          // Whoever saves with the key is still in the field.
          if (key === "Enter" || isSaveKey(nativeEvent)) add();
        }}
        // Whoever goes on without confirming meant it all the same.
        onBlur={event => hasLeft(event) && add()}
      />
      <TextButton onClick={add}>添加</TextButton>
      <ul>
        {words.map((word, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a word may stand twice
          <li key={at}>
            <span translate="no">{word}</span>
            <button
              type="button"
              aria-label={`移除 ${word}`}
              onClick={() => onChange(words.toSpliced(at, 1).join(","))}
            >
              ✕
            </button>
          </li>
        ))}
      </ul>
    </div>
  );
}

interface PicksParts {
  style: LoreStyle;
  onChange(style: LoreStyle): void;
}

interface CallParts extends PicksParts {
  /** Of the groups of choices on the page. */
  name: string;
  /** Stands before how many of the words must occur. */
  children?: ReactNode;
}

/** Whose words call an entry up. */
export function CallPicks({ name, style, onChange, children }: CallParts) {
  const choice = (key: "trigger_scope" | "match_mode", value: string, text: string) => (
    <Choice
      name={`${name}-${key}`}
      isOn={style[key] === value}
      onChange={() => onChange({ [key]: value })}
      text={text}
    />
  );
  return (
    <>
      <Pick label="触发区域">
        {choice("trigger_scope", "user", "用户")}
        {choice("trigger_scope", "ai", "AI")}
      </Pick>
      <Pick label="格式">
        {children}
        {choice("match_mode", "and", "与")}
        {choice("match_mode", "or", "或")}
      </Pick>
    </>
  );
}

const places = [
  ["prompt", "提示词"],
  ["pre", "前置词"],
  ["post", "后置词"],
] as const;

/** Where an entry stands that was called up. */
export const PlacePick = ({ style: { impact_scope = ["prompt"] }, onChange }: PicksParts) => (
  <Pick label="影响范围">
    {places.map(([place, text]) => (
      <label key={place}>
        <input
          type="checkbox"
          checked={impact_scope.includes(place)}
          onChange={({ target }) =>
            onChange({
              impact_scope: target.checked ? [...impact_scope, place] : impact_scope.filter(one => one !== place),
            })
          }
        />
        {text}
      </label>
    ))}
  </Pick>
);

const Pick = ({ label, children }: { label: string; children: ReactNode }) => (
  <fieldset className="st-pick" aria-label={label || "触发方式"}>
    {label && <span>{label}：</span>}
    {children}
  </fieldset>
);

interface ChoiceParts {
  name: string;
  isOn: boolean;
  text: string;
  onChange(): void;
}

const Choice = ({ name, isOn, text, onChange }: ChoiceParts) => (
  <label>
    <input type="radio" name={name} checked={isOn} onChange={onChange} />
    {text}
  </label>
);
