import { useLanguage } from "../languages/use-language";
import { Forum } from "./forum";

/** The site's message board, at "/forum". */
export function ForumPage() {
  const { t } = useLanguage();
  return (
    <main id="l-main" className="content" lang="zh-Hans" dir="ltr">
      <Forum name={t("forum")} />
    </main>
  );
}
