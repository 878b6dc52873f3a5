import { useRef, useState } from "react";
import { uiLanguages } from "../languages/languages";
import { useLanguage } from "../languages/use-language";
import { beginAnew } from "../requests/begin-anew";
import { CosmicIcon } from "./cosmic-icon";
import { Failure } from "./outcome";
import { TextButton } from "./pieces";
import { useAction } from "./use-action";
import "./language-picker.css";

interface Props {
  className?: string;
  /** A sign stands before it, and in the side bar in place of it. */
  compact?: boolean;
}

export function LanguagePicker({ className = "", compact = false }: Props) {
  const { lang, t } = useLanguage();
  const { chosen, choose, change } = useLanguageChoice();
  const current = uiLanguages.find(({ code }) => code === lang);
  return (
    <label
      className={`l-ip-language${compact ? " l-ip-language--compact" : ""} ${className}`}
      title={`${t("language")} · ${current?.native}`}
    >
      <span className="ui-hidden">{t("language")}</span>
      {compact && <CosmicIcon name="language" size={18} />}
      <select aria-label={t("language")} value={chosen} onChange={({ target }) => choose(target.value)}>
        <LanguageOptions />
      </select>
      {change.failure && (
        <Failure text={change.failure}>
          <TextButton onClick={() => void beginAnew()}>{t("ip.action.retry")}</TextButton>
        </Failure>
      )}
    </label>
  );
}

/** Each language in its own name. */
export const LanguageOptions = () =>
  uiLanguages.map(({ code, native, dir }) => (
    <option key={code} value={code} lang={code} dir={dir}>
      {native}
    </option>
  ));

/** The language that the reader has chosen shows at once, though a file of texts is still on its way. */
export function useLanguageChoice() {
  const { lang, setLang } = useLanguage();
  const [wanted, setWanted] = useState(lang);
  const newest = useRef<Promise<void>>(undefined);
  const change = useAction(async () => {
    let last: typeof newest.current;
    // Whoever chooses once more meanwhile means the last one.
    while (last !== newest.current) {
      last = newest.current;
      await last?.catch(() => {});
    }
    await last;
  });
  return {
    chosen: change.isBusy ? wanted : lang,
    choose(value: string) {
      setWanted(value);
      newest.current = setLang(value);
      newest.current.catch(() => {}); // `change` tells of it, perhaps later
      void change.run();
    },
    change,
  };
}
