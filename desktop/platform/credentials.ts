import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import { runTool } from "./system-tool";
import type { Credentials } from "./types";

/** The system may ask the user to unlock the keyring. */
const UNLOCK_TIME_MS = 60_000;

const NONCE_LENGTH = 12;
const TAG_LENGTH = 16;

/**
 * AES-256-GCM under a random key that only the operating system's keyring holds. The keyring is opened at first need,
 * because that can take seconds.
 */
export function openCredentials(service: string): Credentials {
  let key: Promise<Buffer | null> | null = null;

  async function findKey(): Promise<Buffer | null> {
    const found = await (key ??= readKey(service));
    // Another try later may succeed: the user may have unlocked the keyring meanwhile.
    if (!found) key = null;
    return found;
  }

  async function requireKey(): Promise<Buffer> {
    const found = await findKey();
    if (!found) throw new Error("系统密钥环不可用，密钥无法读取或保存。");
    return found;
  }

  return {
    isAvailable: async () => (await findKey()) !== null,
    async encrypt(text) {
      const nonce = randomBytes(NONCE_LENGTH);
      const cipher = createCipheriv("aes-256-gcm", await requireKey(), nonce);
      const content = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), content]);
    },
    async decrypt(bytes) {
      const decipher = createDecipheriv("aes-256-gcm", await requireKey(), bytes.subarray(0, NONCE_LENGTH));
      try {
        decipher.setAuthTag(bytes.subarray(NONCE_LENGTH, NONCE_LENGTH + TAG_LENGTH));
        return decipher.update(bytes.subarray(NONCE_LENGTH + TAG_LENGTH), undefined, "utf8") + decipher.final("utf8");
      } catch (cause) {
        throw new Error("保存的密钥无法解读，请重新填写。", { cause });
      }
    },
  };
}

async function readKey(service: string): Promise<Buffer | null> {
  const limit = () => AbortSignal.timeout(UNLOCK_TIME_MS);
  try {
    const { AsyncEntry } = await import("@napi-rs/keyring");
    // Without this option a Linux machine without a keyring service gets the kernel's, which forgets everything at a restart.
    const inKeyring = { linux: { store: "secret-service" } } as const;
    const open = async () => new AsyncEntry(service, "master-key", inKeyring);
    const entry = await open().catch(() => openInWallet(open));
    if (!(await entry.getPassword(limit()))) {
      const store = () => entry.setPassword(randomBytes(32).toString("base64"), limit());
      await store().catch(async error => {
        if (!String(error).includes("no result found")) throw error;
        // Whoever logs in without a password may have no keyring yet. One that is named gets made, and the desktop asks for its password.
        const named = AsyncEntry.withTarget("login", service, "new-keyring", inKeyring);
        await named.setPassword("");
        await store();
        await named.deleteCredential();
      });
    }
    const key = Buffer.from((await entry.getPassword(limit())) ?? "", "base64");
    return key.length === 32 ? key : null;
  } catch {
    return null;
  }
}

/** KDE's wallet is a keyring only while it runs, and a login without a password doesn't start it. */
async function openInWallet<Entry>(open: () => Promise<Entry>): Promise<Entry> {
  for (const wallet of ["org.kde.kwalletd6", "org.kde.kwalletd5"]) {
    const started = await runTool("dbus-send", [...START_SERVICE, `string:${wallet}`, "uint32:0"]);
    // It can be asked a moment after it has started.
    for (let tries = 0; started?.code === 0 && tries < 40; tries++) {
      const entry = await open().catch(() => pause(50));
      if (entry) return entry;
    }
  }
  return open();
}

const START_SERVICE = [
  "--session",
  "--print-reply",
  "--dest=org.freedesktop.DBus",
  "/",
  "org.freedesktop.DBus.StartServiceByName",
];
