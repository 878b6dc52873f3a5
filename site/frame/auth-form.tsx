import { useState } from "react";
import { onceKnown, speak } from "../../kit/speak";
import { CosmicIcon, CosmicMark } from "../controls/cosmic-icon";
import { openLegalDocument } from "../controls/legal";
import { Button, Choices, Form, TextButton, Tick } from "../controls/pieces";
import { openSupport } from "../controls/support";
import { useAction } from "../controls/use-action";
import { authText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import type { Session } from "../requests/session";
import "./auth.css";

export interface AuthParts {
  onLogin: Session["login"];
  onRegister: Session["register"];
}

interface FormParts extends AuthParts {
  mode?: "login" | "register";
  onDone(): void;
  /** Absent where there is no page behind the form. */
  onClose?(): void;
  /** Who has invited the reader. */
  referral?: string;
}

/** Signing in, or making an account. Drawn within `Translated`. */
export function AuthForm({ mode = "login", onLogin, onRegister, onDone, onClose, referral }: FormParts) {
  const { t } = useLanguage();
  const text = useText();
  const [isNew, setNew] = useState(mode === "register");
  const [account, setAccount] = useState("");
  const [password, setPassword] = useState("");
  const [name, setName] = useState("");
  const [hasAgreed, setAgreed] = useState(false);
  /** Sent without the consent that an account needs. */
  const [isEarly, setEarly] = useState(false);

  const enter = useAction(async () => {
    const user = isNew
      ? await onRegister(account.trim(), password, name.trim(), referral || undefined, hasAgreed)
      : await onLogin(account.trim(), password);
    // The page begins anew for its reader, which would cut short what is read out.
    onceKnown(() => speak(`${text("signin")} · ${user.name}`));
    onDone();
  });
  const failure = isEarly && !hasAgreed ? text("ageerror") : enter.failure;

  function submit(): void {
    enter.clear();
    setEarly(isNew && !hasAgreed);
    if (!isNew || hasAgreed) void enter.run();
  }

  function choose(isNew: boolean): void {
    enter.clear();
    setEarly(false);
    setNew(isNew);
  }

  return (
    <Form className="l-auth dlg-body" onSend={submit}>
      <header>
        <CosmicMark size={40} />
        <h2>{t("appName")}</h2>
        <p className="l-muted">{text("resume")}</p>
      </header>
      <div className="wr-tabs" role="group" aria-label={t("login")}>
        <Choices
          of={[
            [false, text("signin")],
            [true, text("signup")],
          ]}
          chosen={isNew}
          disabled={enter.isBusy}
          onChoose={choose}
        />
      </div>
      {isNew && (
        <label className="ui-field">
          {text("nickname")}
          <input
            autoComplete="nickname"
            required
            minLength={2}
            maxLength={20}
            value={name}
            onChange={({ target }) => setName(target.value)}
          />
          <small>{text("namehint")}</small>
        </label>
      )}
      <label className="ui-field">
        {text(isNew ? "email" : "account")}
        <input
          type={isNew ? "email" : "text"}
          autoComplete={isNew ? "email" : "username"}
          autoCapitalize="none"
          spellCheck={false}
          dir="ltr"
          required
          value={account}
          onChange={({ target }) => setAccount(target.value)}
        />
      </label>
      <PasswordField isNew={isNew} value={password} onChange={setPassword} />
      {isNew && (
        <Tick isOn={hasAgreed} onChange={setAgreed}>
          {text("age")}
        </Tick>
      )}
      {failure && (
        <p className="ui-error" role="alert">
          {failure}
        </p>
      )}
      <Button type="submit" className="primary" disabled={enter.isBusy}>
        {text(enter.isBusy ? "working" : isNew ? "signup" : "signin")}
      </Button>
      {/* Another way in begins with its help closed. */}
      <Forgotten key={String(isNew)} onClose={onClose} />
      <footer>
        <TextButton onClick={() => openLegalDocument("agreement")}>{text("terms")}</TextButton>
        <TextButton onClick={() => openLegalDocument("privacy")}>{text("privacy")}</TextButton>
        {onClose && (
          <TextButton disabled={enter.isBusy} onClick={onClose}>
            {text("browse")}
          </TextButton>
        )}
      </footer>
    </Form>
  );
}

interface PasswordParts {
  isNew: boolean;
  value: string;
  onChange(password: string): void;
}

function PasswordField({ isNew, value, onChange }: PasswordParts) {
  const text = useText();
  const [isShown, setShown] = useState(false);
  return (
    <label className="ui-field">
      {text("password")}
      <span className="l-secret" dir="ltr">
        <input
          type={isShown ? "text" : "password"}
          // Else the button beside it would belong to its name.
          aria-label={text("password")}
          aria-description={isNew ? text("passwordhint") : undefined}
          autoComplete={isNew ? "new-password" : "current-password"}
          autoCapitalize="none"
          spellCheck={false}
          required
          minLength={isNew ? 8 : undefined}
          value={value}
          onChange={({ target }) => onChange(target.value)}
        />
        <button type="button" aria-label={text(isShown ? "hide" : "show")} onClick={() => setShown(!isShown)}>
          <CosmicIcon name={isShown ? "hide" : "show"} size={18} />
        </button>
      </span>
      {isNew && <small>{text("passwordhint")}</small>}
    </label>
  );
}

/** Says what helps whoever doesn't know the password any more. */
function Forgotten({ onClose }: Pick<FormParts, "onClose">) {
  const text = useText();
  const [needsHelp, setNeedsHelp] = useState(false);
  return (
    <>
      <TextButton className="l-forgot" aria-expanded={needsHelp} onClick={() => setNeedsHelp(!needsHelp)}>
        {text("forgot")}
      </TextButton>
      {needsHelp && (
        <p className="l-info">
          {text("recovery")}
          <TextButton
            onClick={() => {
              onClose?.();
              openSupport({ tab: "contact", topic: "account" });
            }}
          >
            {text("contact")}
          </TextButton>
        </p>
      )}
    </>
  );
}

function useText(): (key: Parameters<typeof authText>[0]) => string {
  const { lang } = useLanguage();
  return key => authText(key, lang);
}
