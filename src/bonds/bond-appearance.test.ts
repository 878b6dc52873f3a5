// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import type { Bond } from "../../contract/library";
import { FIGURE_GONE } from "../../contract/model-address";
import type { PageContext } from "../../kit/page-context";
import { meshDialog } from "./bond-appearance";

afterEach(() => document.querySelector("dialog")?.close());

/** Both jobs would be paid for. */
const answers: [what: string, failure: string, isOffered: boolean][] = [
  ["whose job the service has forgotten", FIGURE_GONE, true],
  ["whose service can't say how it stands", "Meshy 请求失败（HTTP 500）。请检查密钥、额度和网络。", false],
];
test.each(answers)("of a figure %s another can be ordered: %s %s", async (_what, failure, isOffered) => {
  const character = { id: "wen", name: "闻舟" };
  const bond = { id: "b", character, meshTask: { task: "1", status: "PENDING", progress: 0 } } as unknown as Bond;
  const bondMesh = async () => {
    throw new Error(`Error invoking remote method 'model:bondMesh': Error: ${failure}`);
  };
  meshDialog({ db: { bonds: [bond], settings: {} }, api: { bondMesh } } as unknown as PageContext, bond);
  await vi.waitFor(() => expect(document.querySelector("dialog [role=status]")?.textContent).toBe(failure));
  expect(document.querySelector<HTMLButtonElement>("[data-step=create]")?.disabled).toBe(!isOffered);
});
