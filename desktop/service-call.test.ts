import { expect, test, vi } from "vitest";
import { exchange, send } from "./service-call";

const trusted = vi.hoisted(() => ["a known one"]);
vi.mock("node:tls", () => ({
  default: {
    getCACertificates: (store: string) => (store === "system" ? ["the scanner's"] : trusted),
    setDefaultCACertificates: (all: string[]) => void trusted.splice(0, trusted.length, ...all),
  },
}));

const headers = { Authorization: "Bearer sk-secret" };
const call = (address: string, request?: typeof fetch) =>
  exchange(5000, signal => send(address, { signal, headers }, String, request));

test("says what to check when a service cannot be reached", async () => {
  // A name with an empty part is unknown at once, however long the network takes to look one up.
  await expect(call("https://nowhere..invalid")).rejects.toThrow("找不到服务地址，请检查基础地址的拼写和网络连接。");
  await expect(call("http://127.0.0.1:9")).rejects.toThrow("请检查地址和");
});

const codes: [code: string, text: string][] = [
  ["ECONNREFUSED", "服务没有接受连接，请检查地址和端口，并确认服务已经启动。"],
  ["DEPTH_ZERO_SELF_SIGNED_CERT", "服务的安全证书无效，请检查基础地址和本机时间。"],
  ["UNABLE_TO_VERIFY_LEAF_SIGNATURE", "服务的安全证书无效，请检查基础地址和本机时间。"],
  ["ERR_SSL_WRONG_VERSION_NUMBER", "无法与服务建立安全连接，请检查地址应以 https 还是 http 开头。"],
  ["UND_ERR_HEADERS_TIMEOUT", "等待服务超时，请检查网络，或稍后重试。"],
  ["ECONNRESET", "与服务的连接中断，请检查地址和网络后重试。"],
];
const failingWith = (code: string) =>
  Promise.reject(new TypeError("fetch failed", { cause: Object.assign(new Error("sk-secret"), { code }) }));
for (const [code, text] of codes)
  test(`explains ${code}`, async () => {
    await expect(call("https://example.com", () => failingWith(code))).rejects.toThrow(new Error(text));
  });

test("a service is asked again when only the system knows the certificate that a virus scanner has put before it", async () => {
  trusted.splice(1);
  const request = () =>
    trusted.includes("the scanner's") ? Promise.resolve(new Response()) : failingWith("SELF_SIGNED_CERT_IN_CHAIN");
  // Several ask at once, and only the first one finds something to load.
  const replies = await Promise.all([1, 2].map(() => call("https://example.com", request)));
  expect(replies.map(({ ok }) => ok)).toEqual([true, true]);
  expect(trusted).toContain("a known one");
});
