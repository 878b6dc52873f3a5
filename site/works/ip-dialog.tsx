import type { ReactNode } from "react";
import { CosmicIcon } from "../controls/cosmic-icon";
import { Dialog } from "../controls/dialog";
import { useLanguage } from "../languages/use-language";
import "./work-pieces.css";

interface Props {
  title: string;
  /** Called for every road out of it. */
  onClose(): void;
  /** A `dlg-body`, and a footer where there is something to confirm. */
  children: ReactNode;
  /** For the text of a work. */
  wide?: boolean;
}

/** The dialog of the pages of creative works. */
export function IpDialog({ title, onClose, children, wide = false }: Props) {
  const { t } = useLanguage();
  return (
    <Dialog
      title={title}
      closeLabel=""
      tools={
        <button type="button" title={t("ip.action.back")} aria-label={t("ip.action.back")} onClick={onClose}>
          <CosmicIcon name="close" size={18} />
        </button>
      }
      className={wide ? "lip-wide" : ""}
      beginsAtClose
      onClose={onClose}
    >
      {children}
    </Dialog>
  );
}
