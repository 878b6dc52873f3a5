import { useState } from "react";
import type { SiteCharacter } from "../../contract/online";
import { chatVoices, normalizeSpeechModel } from "../../contract/speech";
import type { ByokSelection } from "../controls/byok";
import { useLoaded } from "../controls/use-loaded";
import type { SpeechRequest } from "../conversation/speech";
import { recall, remember } from "../requests/page-memory";
import { siteApi } from "../requests/site-api";

const MODEL = "bm_xiyu_tts_model";
const VOICE = "bm_xiyu_voice_id";
const READING = "bm_xiyu_voice";

/** How characters are heard. Each choice is kept at once. */
export interface VoiceChoice {
  model: string;
  /** Empty, each character has its own. */
  voice: string;
  /** New replies are read aloud. */
  isReading: boolean;
  setModel(model: string): void;
  setVoice(voice: string): void;
  setReading(isOn: boolean): void;
}

export function useVoiceChoice(): VoiceChoice {
  const [choice, setChoice] = useState(() => ({
    model: normalizeSpeechModel(recall(MODEL)),
    voice: recall(VOICE) ?? "",
    isReading: recall(READING) === "1",
  }));
  return {
    ...choice,
    setModel(model) {
      remember(MODEL, model);
      setChoice({ ...choice, model });
    },
    setVoice(voice) {
      remember(VOICE, voice);
      setChoice({ ...choice, voice });
    },
    setReading(isReading) {
      remember(READING, isReading ? "1" : "0");
      setChoice({ ...choice, isReading });
    },
  };
}

/** Gives the points that a speech model asks for one unit of text, once they are known. */
export function useSpeechPrice(): ((model: string) => number) | undefined {
  const { value } = useLoaded(
    () => siteApi.get<{ models: { model: string; price: number }[] }>("/voice/models"),
    "speech",
  );
  return value && (id => value.models.find(({ model }) => model === id)?.price ?? (id.includes("hd") ? 8 : 5));
}

export const effectiveVoiceId = (chosen: string, { char_voice_id }: Pick<SiteCharacter, "char_voice_id">): string =>
  chosen || char_voice_id || chatVoices[0].id;

export const speechFields = (
  { model, voice }: Pick<VoiceChoice, "model" | "voice">,
  character: SiteCharacter,
  own: ByokSelection["eff"],
): Omit<SpeechRequest, "text"> => ({
  voice_id: effectiveVoiceId(voice, character),
  model,
  ...(own && { provider: "byok", byok_id: own.id }),
});
