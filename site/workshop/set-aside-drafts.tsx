import { useState } from "react";
import type { CreativeWork } from "../../contract/works";
import { ask } from "../controls/ask";
import { Button, TextButton } from "../controls/pieces";
import { usePart } from "../controls/store";
import { useLanguage } from "../languages/use-language";
import { IpDialog } from "../works/ip-dialog";
import { WorkContent } from "../works/work-content";
import { type CreativeEditor, deleteSetAside } from "./creative-editor";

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
            <WorkContent work={{ ...work, ...written, id: `local-${work.id}` }} />
          </div>
        </IpDialog>
      )}
    </div>
  );
}
