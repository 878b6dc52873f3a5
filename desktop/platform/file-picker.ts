import type { Session } from "./devtools";

/** The browser's own dialog for opening a file, for systems that have none. Gives the path, or null when cancelled. */
export async function pickFile(page: Session, extensions: string[]): Promise<string | null> {
  const accept = extensions.map(extension => `.${extension}`).join();
  const { result } = await page.send("Runtime.evaluate", {
    expression: `new Promise(done => {
      const input = Object.assign(document.createElement("input"), { type: "file", accept: ${JSON.stringify(accept)} });
      input.addEventListener("change", () => done(input.files[0]));
      input.addEventListener("cancel", () => done(null));
      input.click();
    })`,
    awaitPromise: true,
    userGesture: true,
  });
  return result.objectId ? (await page.send("DOM.getFileInfo", { objectId: result.objectId })).path : null;
}
