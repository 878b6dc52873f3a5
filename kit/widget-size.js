/**
 * Tells the page around a widget that its document stands, and from then on how high that is, within the room that there
 * is. It is sent as text, like what calls it.
 * @param {(action: string, content?: object) => void} send
 */
// biome-ignore lint/correctness/noUnusedVariables: the document hands it to the script that begins it.
function followSize(send) {
  addEventListener("DOMContentLoaded", () => {
    send("ready");
    const page = document.documentElement;
    const sendSize = () => {
      const isCut = page.scrollHeight > page.clientHeight;
      send("size", { height: isCut ? page.scrollHeight : page.getBoundingClientRect().height });
    };
    const sizes = new ResizeObserver(sendSize);
    sizes.observe(page);
    if (document.body) sizes.observe(document.body);
  });
}
