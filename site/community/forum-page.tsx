import { Forum } from "./forum";

/** The site's message board, at "/forum". */
export const ForumPage = () => (
  <main id="l-main" className="content" lang="zh-Hans" dir="ltr">
    <Forum />
  </main>
);
