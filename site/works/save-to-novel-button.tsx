import { useState } from "react";
import { useNavigate } from "react-router";
import type { CreativeWork, WorkSources } from "../../contract/works";
import { Failure } from "../controls/outcome";
import { Button, Tick } from "../controls/pieces";
import { useAction } from "../controls/use-action";
import { useLoaded } from "../controls/use-loaded";
import { useLanguage } from "../languages/use-language";
import { useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { isInteractiveSource, written } from "./creative-work";
import { IpDialog } from "./ip-dialog";

interface Props {
  /** The conversation to save, or an archive of one. */
  conversationId?: string;
  archiveId?: string;
  title?: string;
  /** The world that was played. */
  sourceApp?: unknown;
  /** The world that it must be. */
  expectedAppId?: string;
}

/** Makes a novel of a conversation or an archive, where the world's author allows it. */
export function SaveToNovelButton(props: Props) {
  const { t } = useLanguage();
  const { user } = useSession();
  const [isOpen, setOpen] = useState(false);
  const { conversationId, archiveId, sourceApp, expectedAppId } = props;
  if (!user || !isInteractiveSource(sourceApp, expectedAppId)) return null;
  return (
    <>
      <Button
        className="small"
        disabled={!conversationId && !archiveId}
        onClick={event => {
          event.stopPropagation();
          setOpen(true);
        }}
      >
        {t("ip.action.import")} · {t("ip.kind.novel")}
      </Button>
      {isOpen && <SaveToNovelDialog {...props} onClose={() => setOpen(false)} />}
    </>
  );
}

function SaveToNovelDialog({
  conversationId,
  archiveId,
  title = "",
  sourceApp,
  expectedAppId,
  onClose,
}: Props & { onClose(): void }) {
  const { lang, t } = useLanguage();
  const navigate = useNavigate();
  const [hasRights, setRights] = useState(false);
  const { app_id, id } = (sourceApp ?? {}) as { app_id?: unknown; id?: unknown };
  const source = useLoaded(
    async () => {
      const { archives, conversations } = await siteApi.get<WorkSources>("/ip/sources");
      const entry = (archiveId ? archives : conversations).find(one => one.id === (archiveId ?? conversationId));
      return isInteractiveSource(entry, expectedAppId ?? app_id ?? id) ? entry : null;
    },
    "",
    { isReadOnce: true },
  );
  const isAllowed = !!source.value?.can_import;
  const importing = useAction(async () => {
    const from = archiveId ? { archive_id: archiveId } : { conversation_id: conversationId };
    const body = { ...from, title, language: lang, rights_confirmed: true };
    const { work } = await siteApi.post<{ work: CreativeWork }>("/ip/import-save", body);
    void navigate(`/workshop?kind=novel&work=${encodeURIComponent(work.id)}`);
  });
  const failure = source.failure || importing.failure || (source.value === null ? t("ip.label.source_required") : "");
  return (
    <IpDialog title={t("ip.import.archive")} onClose={() => importing.isBusy || onClose()}>
      <div className="dlg-body">
        <p className="l-muted" {...written}>
          {title}
        </p>
        {source.isLoading && <p role="status">{t("ip.label.loading")}</p>}
        {source.value?.can_import === false && !failure && <p>{t("ip.label.license_required")}</p>}
        {failure && <Failure text={failure} />}
        <Tick isOn={hasRights} isResting={!isAllowed || importing.isBusy} onChange={setRights}>
          {t("ip.label.rights_confirmed")}
        </Tick>
      </div>
      <footer>
        <Button
          className="primary"
          disabled={!isAllowed || !hasRights || importing.isBusy}
          onClick={() => void importing.run()}
        >
          {t("ip.action.import")}
        </Button>
      </footer>
    </IpDialog>
  );
}
