import {
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { listen } from "../requests/listen";
import { remember } from "../requests/page-memory";
import { initialUiLanguage, LANGUAGE, normalizeUiLanguage, type UiLanguage, uiDirection } from "./languages";
import { isLoaded, loadLanguage, type TextValues, translateUi } from "./site-texts";

interface Language {
  /** One of the codes of `uiLanguages`. */
  lang: string;
  /** In which its lines run. */
  dir: "ltr" | "rtl";
  /** Fails when the texts of the language can't be read. The page then stays as it is, and the next one has another try. */
  setLang(value: string): Promise<void>;
  /** A text of the site dictionary. */
  t(key: string, values?: TextValues | string, fallback?: string): string;
}

/** Guest windows of the application have no provider, and stay Chinese. */
const LanguageContext = createContext<Language>({ lang: "zh", dir: "ltr", setLang: async () => {}, t: key => key });

export const useLanguage = (): Language => useContext(LanguageContext);

/** The reader's language is there from the first picture when `loadLanguage(initialUiLanguage())` has ended before it. */
export function LanguageProvider({ children }: { children: ReactNode }) {
  const [lang, show] = useState<UiLanguage>(() => (isLoaded(initialUiLanguage()) ? initialUiLanguage() : "zh-Hans"));
  const newest = useRef(lang);

  const setLang = useCallback(async (value: unknown) => {
    const code = normalizeUiLanguage(value);
    newest.current = code;
    remember(LANGUAGE, code);
    await loadLanguage(code);
    // Another one may have been chosen meanwhile.
    if (newest.current !== code) return;
    // Some texts are looked up in the page's language while they are drawn.
    declareLanguage(code);
    show(code);
  }, []);

  useLayoutEffect(() => declareLanguage(lang), [lang]);

  useEffect(() => {
    remember(LANGUAGE, initialUiLanguage());
    const followOtherPages = ({ key, newValue, storageArea }: StorageEvent) => {
      if (key !== LANGUAGE || storageArea === sessionStorage) return;
      // Where it can't be read, this page keeps its language.
      setLang(newValue).catch(console.warn);
    };
    return listen({ storage: followOtherPages });
  }, [setLang]);

  const language = useMemo(
    () => ({
      lang,
      dir: uiDirection(lang),
      setLang,
      t: (key: string, values?: TextValues | string, fallback?: string) => translateUi(lang, key, values, fallback),
    }),
    [lang, setLang],
  );
  return <LanguageContext value={language}>{children}</LanguageContext>;
}

function declareLanguage(lang: UiLanguage): void {
  const page = document.documentElement;
  page.lang = lang;
  page.dir = uiDirection(lang);
  page.dataset.uiLanguage = lang;
}
