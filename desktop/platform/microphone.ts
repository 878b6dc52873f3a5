import type { Session } from "./devtools";

/** A page's permission to record sound, which the host lends for one recording at a time. */
interface Microphone {
  /** The kinds of media that a page at this origin wants to record; null when it has ended all recordings. */
  answer(kinds: unknown, origin: string): Promise<boolean>;
  takeBack(): Promise<void>;
}

export function createMicrophone(browser: Session, isAllowed?: () => Promise<boolean>): Microphone {
  let lentTo = "";

  async function setPermission(setting: "granted" | "prompt", origin: string): Promise<void> {
    await browser.send("Browser.setPermission", { permission: { name: "microphone" }, setting, origin });
  }

  async function takeBack(): Promise<void> {
    const origin = lentTo;
    lentTo = "";
    if (origin) await setPermission("prompt", origin);
  }

  return {
    takeBack,
    async answer(kinds, origin) {
      if (kinds === null) {
        await takeBack();
        return false;
      }
      const isSound = Array.isArray(kinds) && kinds.length === 1 && kinds[0] === "audio";
      if (!isSound || !(await isAllowed?.())) return false;
      lentTo = origin;
      await setPermission("granted", origin);
      return true;
    },
  };
}
