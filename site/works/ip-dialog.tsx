import { type ReactNode, useLayoutEffect } from "react";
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
  /** For a question or a few figures. */
  small?: boolean;
}

/** The dialog of the pages of creative works. */
export function IpDialog({ title, onClose, children, wide = false, small = false }: Props) {
  const { t } = useLanguage();
  useStillPage();
  return (
    <Dialog
      title={title}
      closeLabel=""
      tools={
        <button type="button" title={t("ip.action.back")} aria-label={t("ip.action.back")} onClick={onClose}>
          <CosmicIcon name="close" size={18} />
        </button>
      }
      className={wide ? "lip-wide" : small ? "l-small" : ""}
      beginsAtClose
      onClose={onClose}
    >
      {children}
    </Dialog>
  );
}

/** The page behind doesn't scroll. It keeps its width where a scroll bar goes. */
function useStillPage(): void {
  useLayoutEffect(() => {
    const { documentElement: page, body } = document;
    const hadBar = innerWidth > page.clientWidth;
    body.style.overflow = "hidden";
    if (hadBar) page.style.scrollbarGutter = "stable";
    return () => {
      // What it was before may come from another dialog that goes, too.
      body.style.overflow = "";
      page.style.scrollbarGutter = "";
    };
  }, []);
}
