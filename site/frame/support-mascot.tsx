import { useEffect, useState } from "react";
import type { SiteContact, SiteLook } from "../../contract/online";
import { Arriving } from "../controls/arriving";
import { Dialog } from "../controls/dialog";
import { OfReader, useKept } from "../controls/reader";
import { change, type Store, usePart } from "../controls/store";
import { openSupport, SUPPORT_OPEN, type SupportRequest, type SupportTab, supportTabs } from "../controls/support";
import { Translated } from "../controls/translated";
import { useLoaded } from "../controls/use-loaded";
import { useLanguage } from "../languages/use-language";
import { beginAnew } from "../requests/begin-anew";
import { listen } from "../requests/listen";
import { WorldIcon } from "../worlds/world-icon";
import type { SupportMemory } from "./support-panel";

interface MascotParts {
  ui: Pick<SiteLook, "mascot">;
  contact: SiteContact;
}

/** The help of the site. It opens for whoever calls `openSupport`. */
export function SupportMascot(parts: MascotParts) {
  const [isOpen, setOpen] = useState(false);
  const [tab, setTab] = useState<SupportTab>("feedback");
  useEffect(() => {
    const open = (event: Event) => {
      const { tab } = (event as CustomEvent<SupportRequest | null>).detail ?? {};
      if (tab && supportTabs.includes(tab)) setTab(tab);
      setOpen(true);
    };
    return listen({ [SUPPORT_OPEN]: open });
  }, []);
  return (
    <OfReader>
      <Support {...parts} isOpen={isOpen} tab={tab} setTab={setTab} onClose={() => setOpen(false)} />
    </OfReader>
  );
}

interface SupportParts extends MascotParts {
  isOpen: boolean;
  tab: SupportTab;
  setTab(tab: SupportTab): void;
  onClose(): void;
}

function Support({ ui: { mascot }, contact, isOpen, ...parts }: SupportParts) {
  const { t } = useLanguage();
  const store = useKept("support panel", (): Store<SupportMemory> => ({ state: { page: 1 }, listeners: new Set() }));
  const memory = usePart(store, state => state);
  const panel = useLoaded(() => import("./support-panel"), isOpen ? "panel" : null, { isReadOnce: true });
  if (!isOpen) return null;
  const picture = mascot?.type === "image" && mascot.url;
  const title = (
    <>
      {picture && <img className="l-mascot" src={picture} alt="" />}
      {t("support.title")}
    </>
  );
  return (
    <Dialog title={title} className="mascot-panel" closeLabel={t("frame.dismiss")} onClose={parts.onClose}>
      <Translated>
        <div className="dlg-body">
          <Arriving of={{ ...panel, reload: beginAnew }}>
            {({ SupportPanel }) => (
              <SupportPanel {...parts} channels={contact} memory={memory} onMemory={fields => change(store, fields)} />
            )}
          </Arriving>
        </div>
      </Translated>
    </Dialog>
  );
}

export function HelpFeedbackButton() {
  const { t } = useLanguage();
  return (
    <button type="button" onClick={() => openSupport()}>
      <WorldIcon name="chat" size={14} />
      <span>{t("support.title")}</span>
    </button>
  );
}
