/**
 * A browser that translates the page takes each text out of it and puts an element with other words in its place. The page
 * would then fail when it removes its text, and change one that nobody sees. So a text comes back before anything is done
 * with it, and the browser translates it anew.
 */
export function keepTranslatable(page: HTMLElement): void {
  const translations = new WeakMap<Node, ChildNode>();
  const bringBack = (text: Node) => {
    const translation = translations.get(text);
    translations.delete(text);
    translation?.replaceWith(text);
  };
  const rewordings = new MutationObserver(changes => {
    for (const { target } of changes) bringBack(target);
  });
  new MutationObserver(changes => {
    for (const { removedNodes, addedNodes, previousSibling } of changes) {
      const [text] = removedNodes;
      const translation = addedNodes[0] ?? previousSibling;
      if (!(text instanceof Text) || text.isConnected || translation?.nodeName !== "FONT") continue;
      translations.set(text, translation as ChildNode);
      rewordings.observe(text, { characterData: true });
    }
  }).observe(page, { childList: true, subtree: true });

  const methods = Node.prototype as unknown as Record<string, (...nodes: Node[]) => Node>;
  for (const name of ["appendChild", "insertBefore", "removeChild"]) {
    const method = methods[name] as (...nodes: Node[]) => Node;
    methods[name] = function (this: Node, ...nodes) {
      nodes.forEach(bringBack);
      return method.apply(this, nodes);
    };
  }
}
