import { useEffect, useRef, useState } from "react";
import { Arriving } from "../controls/arriving";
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
  const body = useRef<HTMLDivElement>(null);
  const isHere = !!texts.value;
  useEffect(() => {
    // The keys that scroll work where the focus is.
    if (isHere) body.current?.focus();
  }, [isHere]);
  return (
    <Dialog title={`${title}（${version}）`} className="l-legal" onClose={onClose}>
      <div ref={body} className="dlg-body" tabIndex={-1} lang="zh-Hans" dir="ltr">
        <Arriving of={{ ...texts, reload: beginAnew }}>{({ legalTexts }) => legalTexts[key]}</Arriving>
      </div>
      <footer>
        <p className="l-muted">本文件为平台现行版本；主体公司信息与联系方式完善后将更新并继续公示。</p>
      </footer>
    </Dialog>
  );
}
