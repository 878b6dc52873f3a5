/**
 * The first script of every document that an author or a model wrote. What such a document says to its parent goes out
 * here, as a text of limited length: the page doesn't read what comes by any other way.
 */
(() => {
  const LONGEST_TEXT = 1_000_000;
  // Whoever changes these later changes nothing here.
  const { stringify } = JSON;
  const { apply, deleteProperty } = Reflect;
  const { postMessage: send } = MessagePort.prototype;
  const { port1, port2 } = new MessageChannel();
  const page = parent;
  page.postMessage(null, "*", [port2]);
  const postMessage = (/** @type {unknown} */ message) => {
    const text = stringify(message);
    if (text && text.length <= LONGEST_TEXT) apply(send, port1, [text]);
  };
  // Everything else is as it was: the browser refuses it.
  const get = (/** @type {object} */ _target, /** @type {string} */ name) =>
    name === "postMessage" ? postMessage : /** @type {any} */ (page)[name];
  Object.defineProperty(window, "parent", { value: new Proxy({ postMessage }, { get }) });

  // No content policy holds back a call to somewhere else. A frame within this document would have the means anew.
  for (const name of ["RTCPeerConnection", "webkitRTCPeerConnection"]) deleteProperty(window, name);
  const Observer = MutationObserver;
  const { observe } = Observer.prototype;
  const { attachShadow, remove } = Element.prototype;
  const keepFramesOut = (
    /** @type {Document | ShadowRoot} */ root,
    /** @type {typeof document.querySelectorAll} */ querySelectorAll,
  ) => {
    const observer = new Observer(() => {
      const frames = apply(querySelectorAll, root, ["iframe, frame"]);
      for (let at = 0; frames[at]; at++) apply(remove, frames[at], []);
    });
    apply(observe, observer, [root, { childList: true, subtree: true }]);
  };
  const inShadow = DocumentFragment.prototype.querySelectorAll;
  keepFramesOut(document, document.querySelectorAll);
  Element.prototype.attachShadow = function (options) {
    const root = apply(attachShadow, this, [{ ...options, clonable: false }]);
    keepFramesOut(root, inShadow);
    return root;
  };
  // Into a shadow root that the parser has made nobody can look. So it makes none.
  for (const owner of [Document, Element.prototype, ShadowRoot.prototype])
    for (const name of Object.getOwnPropertyNames(owner)) if (name.endsWith("HTMLUnsafe")) deleteProperty(owner, name);
  const { writeln } = Document.prototype;
  const { join } = Array.prototype;
  const { includes, toLowerCase } = String.prototype;
  Document.prototype.write = Document.prototype.writeln = function (...texts) {
    const text = apply(join, texts, [""]);
    if (apply(includes, apply(toLowerCase, text, []), ["shadowrootmode"]))
      throw new Error("组件不能写入 shadowrootmode。");
    // Behind the end of a line no word goes on.
    apply(writeln, this, [text]);
  };
})();
