import { type ReactNode, useState } from "react";
import type { SourceSave, WorkSources } from "../../contract/works";
import { Arriving } from "../controls/arriving";
import { Button, Tick } from "../controls/pieces";
import type { Loaded } from "../controls/use-loaded";
import { useLanguage } from "../languages/use-language";
import { written } from "../works/creative-work";
import { IpDialog } from "../works/ip-dialog";

type ChosenSave = { archive_id: string } | { conversation_id: string };

interface Props {
  sources: Loaded<WorkSources>;
  busy: boolean;
  onImport(source: ChosenSave): void;
  onClose(): void;
  /** Why it couldn't be imported. */
  children: ReactNode;
}

/** Makes a novel of something that was played, where the world's author allows it. */
export function SaveImportDialog({ sources, busy, onImport, onClose, children }: Props) {
  const { t } = useLanguage();
  const [chosen, choose] = useState<ChosenSave | null>(null);
  const [hasRights, setRights] = useState(false);

  function option(save: SourceSave, source: ChosenSave, notes: string[]) {
    const isArchive = "archive_id" in source;
    if (!save.can_import) notes.push(t("ip.label.license_required"));
    return (
      <label key={`${isArchive}${save.id}`} className="lip-source">
        <input type="radio" name="source" disabled={!save.can_import || busy} onChange={() => choose(source)} />
        <b {...written}>{save.title}</b>
        <small>
          <bdi translate="no">{save.app_name}</bdi>
          {notes.map(note => ` · ${note}`)}
        </small>
      </label>
    );
  }

  return (
    <IpDialog title={t("ip.import.label")} onClose={() => busy || onClose()}>
      <div className="dlg-body">
        <p className="l-muted">{t("ip.label.source_required")}</p>
        <Arriving of={sources}>
          {({ archives, conversations }) => (
            <div className="lip-sources">
              {archives.map(save => option(save, { archive_id: save.id }, [t("ip.import.archive")]))}
              {conversations.map(save => option(save, { conversation_id: save.id }, []))}
              {archives.length + conversations.length === 0 && <p>{t("ip.label.empty")}</p>}
            </div>
          )}
        </Arriving>
        <Tick isOn={hasRights} isResting={busy} onChange={setRights}>
          {t("ip.label.rights_confirmed")}
        </Tick>
        {children}
      </div>
      <footer>
        <Button className="primary" disabled={busy || !chosen || !hasRights} onClick={() => chosen && onImport(chosen)}>
          {t("ip.action.import")}
        </Button>
      </footer>
    </IpDialog>
  );
}
