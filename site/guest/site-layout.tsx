import { type ReactNode, useEffect, useState } from "react";
import { useLocation } from "react-router";
import { TextButton } from "../controls/pieces";
import { useHost } from "../requests/host";

/** The frame around every page. Style sheets of authors and pages know it by its classes. */
export function SiteLayout({ children }: { children: ReactNode }) {
  const { pathname } = useLocation();
  useEffect(() => {
    document.body.dataset.page = pathname.split("/")[1];
  }, [pathname]);
  return (
    <div className="app l-universe-app">
      <LibraryNotice />
      <div className="main">{children}</div>
    </div>
  );
}

/**
 * The main window has loaded its library anew. The host reloads guest pages too, but for those with unsaved work: there
 * the reader decides when.
 */
function LibraryNotice() {
  const [isChanged, setChanged] = useState(false);
  const { application } = useHost();
  useEffect(() => application?.onLibraryChanged(() => setChanged(true)), [application]);
  if (!isChanged) return null;
  return (
    <p className="notice l-library-notice" role="status">
      书库已经更新。这里的内容都还在，保存或复制后请重新载入。
      <TextButton className="small" onClick={() => location.reload()}>
        重新载入
      </TextButton>
      <TextButton className="small" onClick={() => setChanged(false)}>
        知道了
      </TextButton>
    </p>
  );
}
