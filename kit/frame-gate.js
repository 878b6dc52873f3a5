/**
 * The first script of every document that an author or a model wrote. What such a document says to its parent goes out
 * here, as a text of limited length: the page doesn't read what comes by any other way.
 */
(() => {
  const LONGEST_TEXT = 1_000_000;
  // Whoever changes these later changes nothing here.
  const { stringify } = JSON;
  const { apply } = Reflect;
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
})();
