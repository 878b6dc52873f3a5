import {
  type Capabilities,
  type Chapter,
  type CreativeWork,
  type GenerationAction,
  MOST_CHAPTER_TITLE_LETTERS,
  type WorkContent,
} from "../../contract/works";
import { rowKey } from "../../kit/row-keys";
import { Button, TextButton } from "../controls/pieces";
import { useLanguage } from "../languages/use-language";
import { written } from "../works/creative-work";
import { IpField } from "../works/work-pieces";
import { updateRow, workRows } from "../works/work-rows";
import { type Arranged, addRow, canAddRows, removeRows, shiftTargets } from "./desk-rows";
import { pasteParagraphs } from "./paste-paragraphs";

interface Props {
  work: CreativeWork;
  onChange(changes: { content: WorkContent }): void;
  onGenerate(action: GenerationAction, index: number): void;
  capabilities: Partial<Capabilities>;
  busy: boolean;
  /** Nothing can be changed. */
  locked: boolean;
  selectedIndex: number;
  onSelect(index: number): void;
}

/** The form for the chapter that is open, and its place among the others. */
export function WorkPartsEditor({
  work,
  onChange,
  onGenerate,
  capabilities,
  busy,
  locked,
  selectedIndex: index,
  onSelect,
}: Props) {
  const { t } = useLanguage();
  const rows = workRows(work) as Chapter[];
  const chapter = rows[index];
  const write = (fields: Partial<Chapter>) => onChange({ content: updateRow(work, index, fields) });
  /** What a chapter is to tell goes where the chapter goes. */
  function arrange({ content, selected }: Arranged): void {
    onChange({ content });
    onSelect(selected);
  }
  return (
    <section>
      {chapter && (
        <>
          <header>
            <h3>
              {t("ip.reader.chapter")} {index + 1}
            </h3>
            <TextButton
              aria-label={t("ip.reader.previous")}
              data-steps=""
              disabled={locked || index === 0}
              onClick={() => arrange(shiftTargets(work, [], index, -1))}
            >
              ↑
            </TextButton>
            <TextButton
              aria-label={t("ip.reader.next")}
              data-steps=""
              disabled={locked || index === rows.length - 1}
              onClick={() => arrange(shiftTargets(work, [], index, 1))}
            >
              ↓
            </TextButton>
            <TextButton disabled={locked} onClick={() => arrange(removeRows(work, [index], index))}>
              {t("ip.action.delete")}
            </TextButton>
          </header>
          <IpField label={t("ip.field.chapter_title")}>
            <input
              key={rowKey(chapter)}
              value={chapter.title}
              maxLength={MOST_CHAPTER_TITLE_LETTERS}
              {...written}
              readOnly={locked}
              onChange={({ target }) => write({ title: target.value })}
            />
          </IpField>
          <IpField label={t("ip.field.body")}>
            <textarea
              key={rowKey(chapter)}
              className="ui-sheet book"
              rows={14}
              {...written}
              readOnly={locked}
              value={chapter.text}
              onPaste={pasteParagraphs}
              onChange={({ target }) => write({ text: target.value })}
            />
          </IpField>
        </>
      )}
      <div className="ui-actions">
        {chapter && (
          <Button
            className="small"
            disabled={busy || !capabilities.text || !chapter.text.trim()}
            onClick={() => onGenerate("polish", index)}
          >
            {t("ip.action.polish")}
          </Button>
        )}
        <Button className="small" disabled={locked || !canAddRows(work)} onClick={() => arrange(addRow(work))}>
          {t("ip.action.add_chapter")}
        </Button>
      </div>
    </section>
  );
}
