import { expect, test } from "vitest";
import { editorWith } from "./test-editor";
import { takeFile } from "./work-media";

test("a file with which the work couldn't be saved any more is refused when it is added", async () => {
  const medium = (mb: number) => `data:image/png;base64,${"A".repeat(mb * 1024 * 1024)}`;
  const take = (...images: string[]) => {
    const editor = editorWith({ cg_images: images.map(image => ({ image })) });
    return takeFile(editor, { name: "cover", read: ({ app }) => app.cover }, new File([], "a.png"), async () =>
      medium(4),
    ).then(address => [!!address, editor.state.error]);
  };
  expect(await take(medium(20), medium(19))).toEqual([true, ""]);
  const [isTaken, error] = await take(medium(20), medium(21));
  expect(isTaken).toBe(false);
  expect(error).toContain("无法保存");
  // What the library has already crosses as a path.
  expect(await take(...Array(20).fill("/assets/stored/a.png"))).toEqual([true, ""]);
});
