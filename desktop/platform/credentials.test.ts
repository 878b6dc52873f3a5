import { describe, expect, test } from "vitest";
import { openCredentials } from "./credentials";
import { bareComputer } from "./fixtures";

bareComputer();

describe.skipIf(process.platform !== "linux")("on Linux", () => {
  test("without a keyring nothing is encrypted", async () => {
    const credentials = openCredentials("test");
    expect(await credentials.isAvailable()).toBe(false);
    await expect(credentials.encrypt("key")).rejects.toThrow("密钥环");
  });
});
