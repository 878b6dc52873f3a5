import { useEffect, useState } from "react";
import { ArrivingText } from "../controls/arriving";
import { Dialog } from "../controls/dialog";
import { LEGAL_OPEN, type LegalDocument, legalDocuments } from "../controls/legal";
import { useLoaded } from "../controls/use-loaded";
import { beginAnew } from "../requests/begin-anew";
import { listen } from "../requests/listen";
import "./legal-document-modal.css";

/** Shows the document that `openLegalDocument` names. */
export function LegalDocumentModal() {
  const [open, setOpen] = useState<LegalDocument>();
  useEffect(() => {
    const show = (event: Event) =>
      setOpen(legalDocuments.find(({ key }) => key === (event as CustomEvent<unknown>).detail));
    return listen({ [LEGAL_OPEN]: show });
  }, []);
  return open && <Text key={open.key} document={open} onClose={() => setOpen(undefined)} />;
}

function Text({ document: { key, title, version }, onClose }: { document: LegalDocument; onClose(): void }) {
  const texts = useLoaded(() => import("./legal-texts"), key, { isReadOnce: true });
  return (
    <Dialog title={`${title}（${version}）`} className="l-legal" onClose={onClose}>
      <ArrivingText of={{ ...texts, reload: beginAnew }} lang="zh-Hans" dir="ltr">
        {({ legalTexts }) => legalTexts[key]}
      </ArrivingText>
      <footer>
        <p className="l-muted" lang="zh-Hans" dir="ltr">
          本文件为平台现行版本；主体公司信息与联系方式完善后将更新并继续公示。
        </p>
      </footer>
    </Dialog>
  );
}
