import type { ReactNode } from "react";
import { Dialog } from "../controls/dialog";
import { useLanguage } from "../languages/use-language";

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
      closeLabel={t("ip.action.back")}
      className={wide ? "l-wide lip-wide" : ""}
      beginsAtClose
      onClose={onClose}
    >
      {children}
    </Dialog>
  );
}
