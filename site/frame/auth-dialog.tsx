import { DialogBox } from "../controls/dialog";
import { Translated } from "../controls/translated";
import { authText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { AuthForm, type AuthParts } from "./auth-form";

/** Signing in over a page, which stays as it is. */
export function AuthDialog({ onClose, ...parts }: AuthParts & { onClose(): void }) {
  const { lang } = useLanguage();
  return (
    <DialogBox className="l-auth-panel" aria-label={authText("welcome", lang)} staysOpen onClose={onClose}>
      <Translated>
        <AuthForm {...parts} onDone={onClose} onClose={onClose} />
      </Translated>
    </DialogBox>
  );
}
