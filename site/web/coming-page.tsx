import { MobileNavButton } from "../controls/page-title";

/** A page that is still to be written. */
export const ComingPage = () => (
  <main id="l-main" className="content" lang="zh-Hans" dir="ltr">
    <MobileNavButton />
    <p className="empty">这个页面还没有开放。</p>
  </main>
);
