import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { fileURLToPath } from "node:url";
import { runTool } from "./system-tool";
import type { Credentials } from "./types";

/** The system may ask for the keyring's password, and who has no keyring yet thinks of one first. */
const QUESTION_TIME_MS = 5 * 60_000;

const KEY_LENGTH = 32;
const NONCE_LENGTH = 12;
const TAG_LENGTH = 16;

/**
 * AES-256-GCM under a random key that only the operating system's keyring holds. The keyring is opened at first need,
 * because that can take seconds.
 */
export function openCredentials(service: string): Credentials {
  let key: Promise<Buffer> | null = null;

  function findKey(): Promise<Buffer> {
    key ??= readKey(service).catch(error => {
      // The next try asks again.
      key = null;
      throw error;
    });
    return key;
  }

  return {
    async encrypt(text) {
      const nonce = randomBytes(NONCE_LENGTH);
      const cipher = createCipheriv("aes-256-gcm", await findKey(), nonce);
      const content = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), content]);
    },
    async decrypt(bytes) {
      const decipher = createDecipheriv("aes-256-gcm", await findKey(), bytes.subarray(0, NONCE_LENGTH));
      try {
        decipher.setAuthTag(bytes.subarray(NONCE_LENGTH, NONCE_LENGTH + TAG_LENGTH));
        return decipher.update(bytes.subarray(NONCE_LENGTH + TAG_LENGTH), undefined, "utf8") + decipher.final("utf8");
      } catch (cause) {
        throw new Error("保存的密钥无法解读，请重新填写。", { cause });
      }
    },
  };
}

async function readKey(service: string): Promise<Buffer> {
  const signal = AbortSignal.timeout(QUESTION_TIME_MS);
  const program = fileURLToPath(new URL("./keyring.js", import.meta.url));
  const answer = await runTool(process.execPath, [program, service], { signal }).catch(() => null);
  const key = Buffer.from(answer?.output ?? "", "base64");
  if (key.length === KEY_LENGTH) return key;
  const isClosed = signal.aborted || answer?.code === 2;
  throw new Error(isClosed ? "系统的钥匙串没有打开。请再试一次，并在系统询问时填写它的密码。" : "系统凭据加密不可用。");
}
