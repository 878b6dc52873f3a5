import { type ReactNode, useMemo } from "react";
import { authText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { RequestFailure } from "../requests/site-api";
import { WordingContext } from "./wording";

/** Around what is translated: waiting and failing are told in the reader's language too. The service speaks Chinese. */
export function Translated({ children }: { children: ReactNode }) {
  const { lang, t } = useLanguage();
  const wording = useMemo(
    () => ({
      loading: t("ip.label.loading"),
      retry: t("ip.action.retry"),
      busy: authText("working", lang),
      describe: (error: unknown) =>
        error instanceof RequestFailure && error.message ? error.message : authText("failure", lang),
    }),
    [lang, t],
  );
  return <WordingContext value={wording}>{children}</WordingContext>;
}
