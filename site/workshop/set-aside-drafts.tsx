import { useState } from "react";
import type { CreativeWork, WorkFields } from "../../contract/works";
import { ask } from "../controls/ask";
import { Button, TextButton } from "../controls/pieces";
import { usePart } from "../controls/store";
import { workshopText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { IpDialog } from "../works/ip-dialog";
import { ChapterText } from "../works/novel-reader";
import { WorkContent } from "../works/work-content";
import { type CreativeEditor, deleteSetAside } from "./creative-editor";
import { changedRow } from "./desk-history";

/** What this browser has kept of the work and what can't be written on, as the service holds another state. The newest is shown. */
export function SetAsideDrafts({ editor, work }: { editor: CreativeEditor; work: CreativeWork }) {
  const { lang, t } = useLanguage();
  const [draft] = usePart(editor, state => state.setAside);
  const [isReading, setReading] = useState(false);
  if (!draft) return null;
  const { version: _, ...written } = draft.payload;
  const keptAt = new Date(draft.keptAt).toLocaleString(lang, { dateStyle: "medium", timeStyle: "short" });
  return (
    <div className="l-info lip-info">
      <p>{t("ip.draft.newer")}</p>
      <small>
        v{draft.version} · {keptAt}
      </small>
      <div className="ui-actions">
        <Button className="small" onClick={() => setReading(true)}>
          {t("ip.draft.read_local")}
        </Button>
        <TextButton
          onClick={async () => {
            const question = `${t("ip.action.delete")} · ${written.title} · ${keptAt}`;
            if (await ask(question, t("ip.action.delete"))) deleteSetAside(editor, draft);
          }}
        >
          {t("ip.action.delete")}
        </TextButton>
      </div>
      {isReading && (
        <IpDialog title={t("ip.draft.read_local")} wide onClose={() => setReading(false)}>
          <div className="dlg-body">
            <WorkContent
              work={{ ...work, ...written, id: `local-${work.id}` }}
              begin={changedRow(work.content, written.content)}
            />
            {notesIn(written, t)
              .filter(([, text]) => text.trim() && !notesIn(work, t).some(([, known]) => known === text))
              .map(([name, text]) => (
                <details className="lip-piece" key={name} open>
                  <summary>
                    <b>{name}</b>
                  </summary>
                  <ChapterText text={text} />
                </details>
              ))}
          </div>
        </IpDialog>
      )}
    </div>
  );
}

/** What an author writes of a novel beside its chapters, which readers never see. */
function notesIn(
  { title, summary, content }: Pick<WorkFields, "title" | "summary" | "content">,
  t: (key: string) => string,
): [name: string, text: string][] {
  const { outline = [], chapter_briefs = {} } = content.production ?? {};
  return [
    [t("ip.field.title"), title],
    [t("ip.field.summary"), summary],
    [workshopText("人物与世界设定"), content.character_notes ?? ""],
    ...Object.entries(chapter_briefs).map(([place, brief]): [string, string] => [
      `${workshopText("章节目标")} ${Number(place) + 1}`,
      brief,
    ]),
    ...outline.map(({ title, brief }, place): [string, string] => [
      `${workshopText("故事大纲")} ${place + 1}`,
      `${title}\n\n${brief}`,
    ]),
  ];
}
