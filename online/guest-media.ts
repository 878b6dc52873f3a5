import { readDataAddress } from "../contract/data-address";
import { nameOfStoredMedium, storedMediumPath } from "../contract/guest";
import { isLongText, replaceTexts } from "../contract/long-texts";

/** The long texts that the host has stored, each by its lasting name. */
export interface StoredTexts {
  nameOf(text: string): string | undefined;
  textOf(name: string): string | undefined;
}

/** How the pictures and sounds of the library cross to one guest window and back. */
export interface GuestMedia {
  /**
   * Puts a path in place of each data address that the host can serve, so that nothing large crosses. What isn't stored
   * yet stays whole.
   */
  send<Value>(value: Value): { value: Value; media: string[] };
  /** Puts the data addresses back into what the page has sent. */
  receive<Value>(value: Value): Value;
}

/** `mayCross` tells which texts the host may have. */
export function createGuestMedia(texts: StoredTexts, mayCross: (text: string) => boolean = isLongText): GuestMedia {
  /** A page may still send what the library has dropped meanwhile. */
  const given = new Map<string, string>();
  return {
    send(value) {
      const media = new Set<string>();
      const sent = replaceTexts(value, text => {
        const name = mayCross(text) && texts.nameOf(text);
        const path = name && storedMediumPath(name, readDataAddress(text)?.type ?? "");
        if (!name || !path) return text;
        given.set(name, text);
        media.add(name);
        return path;
      });
      return { value: sent, media: [...media] };
    },
    receive: value =>
      replaceTexts(value, text => {
        const name = nameOfStoredMedium(text);
        if (!name) return text;
        const medium = given.get(name) ?? texts.textOf(name);
        if (!medium) throw new Error("一幅图片或一段声音已经不在资料库中，请重新添加。");
        return medium;
      }),
  };
}
