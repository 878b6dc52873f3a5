import { toast } from "../../kit/dialogs";
import { tellOfCutPaste } from "../../kit/pasted-text";
import { translateUi } from "../languages/site-texts";
import { pageLanguage } from "./ask";

/** Each entry calls this once. */
export const sayWhatWasCut = (): void =>
  tellOfCutPaste(
    sentence => toast(sentence, "error"),
    most => translateUi(pageLanguage(), "field.full", { most }),
  );
