import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Link, useLocation, useNavigate, useNavigationType } from "react-router";
import { LanguagePicker } from "../controls/language-picker";
import { Translated } from "../controls/translated";
import { authText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { readAuthReturn, returnPathFromQuery } from "../requests/return-path";
import { useSession } from "../requests/session";
import { WorldIcon } from "../worlds/world-icon";
import { AuthForm } from "./auth-form";

/** Signing in on a page of its own, which then leads back to where the reader came from. */
export function AuthPage() {
  const { lang } = useLanguage();
  const { user, login, register } = useSession();
  const { search } = useLocation();
  const navigate = useNavigate();
  const [returnPath] = useState(() => returnPathFromQuery(search, readAuthReturn()));
  const query = new URLSearchParams(search);
  // The page from which it was opened is still there, as it was left.
  const isBefore = useNavigationType() === "PUSH" && returnPath === readAuthReturn();
  const goBack = useEffectEvent(() => (isBefore ? navigate(-1) : navigate(returnPath, { replace: true })));
  const page = useRef<HTMLElement>(null);
  useEffect(() => {
    // On a screen that is touched, a field would bring up the keyboard.
    if (matchMedia("(pointer: fine)").matches) page.current?.querySelector<HTMLElement>("form input")?.focus();
  }, []);
  const isSignedIn = !!user;
  useEffect(() => {
    if (isSignedIn) void goBack();
  }, [isSignedIn]);
  return (
    <main id="l-main" className="content" ref={page}>
      <Translated>
        {/* In a mere group, the screen reader Orca would go to the languages in place of the first field. */}
        <section className="l-auth-page">
          <div className="l-auth-way">
            <Link to="/">
              <WorldIcon name="back" />
              {authText("back", lang)}
            </Link>
            <LanguagePicker className="l-auth-locale" compact />
          </div>
          <div className="l-auth-words">
            <h1>{authText("welcome", lang)}</h1>
            <p>{authText("subtitle", lang)}</p>
          </div>
          <AuthForm
            mode={query.get("mode") === "register" ? "register" : "login"}
            referral={query.get("ref") ?? undefined}
            onLogin={login}
            onRegister={register}
            onDone={() => {}}
          />
        </section>
      </Translated>
    </main>
  );
}
