import { useSyncExternalStore } from "react";
import { useLanguage } from "../languages/use-language";
import { WorldIcon } from "../worlds/world-icon";

/** The hidden button that holds the browser's offer to install the site, see `start-up.ts`. */
const findOffer = () => document.getElementById("pwa-install");

/** Drawn for as long as the browser offers to install the site. */
export function InstallButton() {
  const { t } = useLanguage();
  const isOffered = useSyncExternalStore(onBodyChange, () => !!findOffer());
  if (!isOffered) return null;
  return (
    <button type="button" onClick={() => findOffer()?.click()}>
      <WorldIcon name="portal" size={14} />
      <span>{t("frame.install")}</span>
    </button>
  );
}

function onBodyChange(listener: () => void): () => void {
  const observer = new MutationObserver(listener);
  observer.observe(document.body, { childList: true });
  return () => observer.disconnect();
}
