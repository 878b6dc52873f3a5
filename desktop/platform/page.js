// Runs in every window before any script of its page. A plain script: the host sends its text, together with that of
// message.js, so it may use nothing else from outside.

import { LONG_TEXT, labelOf, openParcel, putTogether, takeApart } from "./message.js";

/**
 * @typedef {object} PageSetup
 * @property {string} binding Name of the function that leads to the host.
 * @property {string} parcelPath
 * @property {{ bridge: string, requests: Record<string, string>, events: Record<string, string> } | null} bridge
 * @property {boolean} fullscreenKeys
 * @property {boolean} asksBeforeClose
 *
 * @typedef {object} HostMessage An answer has an id, an event a channel.
 * @property {number} [id]
 * @property {boolean} [failed]
 * @property {string} [channel]
 * @property {string} [json]
 * @property {string} [ticket]
 */

/** @param {PageSetup} setup */
export function installPage(setup) {
  const scope = /** @type {Record<string, any>} */ (/** @type {unknown} */ (globalThis));
  /** @type {(message: string) => void} */
  const send = scope[setup.binding];
  delete scope[setup.binding];
  // Frames reach the host through nobody but their top document.
  if (window !== window.top) return;

  const call = connect(setup, send);
  reportWindow(setup, call);
  guardKeys(setup, call);
  guardPage(setup);
  guardMicrophone(call);
}

/**
 * The bridge object of the page. Gives the function that calls a channel.
 * @param {PageSetup} setup
 * @param {(message: string) => void} send
 */
function connect({ binding, parcelPath, bridge }, send) {
  // Taken now, because the page could replace them.
  const { fetch, location } = window;
  /** @type {Map<number, { resolve(value: unknown): void, reject(error: Error): void }>} */
  const waiting = new Map();
  /** @type {Map<string, Set<{ listener(payload: unknown): void }>>} */
  const listeners = new Map();
  const decoder = new TextDecoder("utf-8", { ignoreBOM: true });
  /** @param {Uint8Array} bytes */
  const decode = bytes => decoder.decode(bytes);
  let lastId = 0;
  let queue = Promise.resolve();

  /** @param {string} channel @param {unknown[]} args @returns {Promise<any>} */
  const call = async (channel, args) => {
    const { json, parts } = takeApart(args);
    const isSmall = !parts.length && json.length <= LONG_TEXT;
    const ticket = isSmall ? "" : await sendParcel([json, ...parts]);
    const id = ++lastId;
    return new Promise((resolve, reject) => {
      waiting.set(id, { resolve, reject });
      send(`${id}\n${channel}\n${ticket}\n${location.href}\n${isSmall ? json : ""}`);
    });
  };

  /** @param {(string | Uint8Array)[]} blocks */
  const sendParcel = async blocks => {
    const blobs = blocks.map(block => new Blob([/** @type {BlobPart} */ (block)]));
    const body = new Blob([labelOf(blobs.map(blob => blob.size)), ...blobs]);
    return (await fetch(parcelPath, { method: "POST", body })).text();
  };

  /** @param {HostMessage} message */
  const open = async ({ json, ticket }) => {
    if (json !== undefined) return putTogether(json, [], decode);
    const parcel = await (await fetch(parcelPath + ticket)).arrayBuffer();
    return openParcel(new Uint8Array(parcel), decode);
  };

  /** @param {HostMessage} message */
  const receive = async message => {
    const value = await open(message);
    if (message.channel !== undefined) {
      for (const entry of [...(listeners.get(message.channel) ?? [])]) {
        // A failing listener must not keep the message from the others.
        try {
          entry.listener(value);
        } catch (error) {
          reportError(error);
        }
      }
      return;
    }
    const request = waiting.get(message.id ?? 0);
    waiting.delete(message.id ?? 0);
    if (message.failed) request?.reject(new Error(String(value)));
    else request?.resolve(value);
  };

  // Messages keep their order, though a large one has to be fetched first.
  Object.defineProperty(globalThis, binding, {
    value: (/** @type {HostMessage} */ message) => {
      queue = queue.then(() => receive(message)).catch(reportError);
      return queue;
    },
  });

  if (bridge) {
    /** @type {Record<string, Function>} */
    const members = {};
    for (const [name, channel] of Object.entries(bridge.requests)) {
      members[name] = (/** @type {unknown[]} */ ...args) => call(channel, args);
    }
    for (const [name, channel] of Object.entries(bridge.events)) {
      const entries = new Set();
      listeners.set(channel, entries);
      members[name] = (/** @type {(payload: unknown) => void} */ listener) => {
        const entry = { listener };
        entries.add(entry);
        return () => void entries.delete(entry);
      };
    }
    Object.defineProperty(globalThis, bridge.bridge, { value: Object.freeze(members), enumerable: true });
  }
  return call;
}

/**
 * @typedef {(channel: string, args: unknown[]) => Promise<any>} Call
 * Channels that begin with "#" belong to the window itself.
 */

/** @param {PageSetup} _setup @param {Call} call */
function reportWindow(_setup, call) {
  matchMedia("(display-mode: fullscreen)").addEventListener("change", event => call("#fullscreen", [event.matches]));
  /** @type {number | undefined} */
  let timer;
  addEventListener("resize", () => {
    clearTimeout(timer);
    timer = window.setTimeout(() => call("#resized", []), 250);
  });
}

/**
 * F11 and Escape for the window; the browser's own shortcuts (new window, print, reload, zoom, developer tools) do nothing.
 * @param {PageSetup} setup
 * @param {Call} call
 */
function guardKeys({ fullscreenKeys }, call) {
  const fullscreen = matchMedia("(display-mode: fullscreen)");
  addEventListener(
    "keydown",
    event => {
      const hasCommand = event.ctrlKey || event.metaKey;
      const isPlain = !hasCommand && !event.altKey && !event.shiftKey && !event.isComposing;
      if (fullscreenKeys && isPlain && (event.key === "F11" || (event.key === "Escape" && fullscreen.matches))) {
        event.preventDefault();
        event.stopImmediatePropagation();
        if (!event.repeat) call("#fullscreenKey", [event.key]);
      } else if ((hasCommand && /^[ntwopsuhjdir+=0-]$/i.test(event.key)) || /^F(1|3|5|6|7|11|12)$/.test(event.key)) {
        event.preventDefault();
      }
    },
    true,
  );
}

/** @param {PageSetup} setup */
function guardPage({ asksBeforeClose }) {
  // The page's own listeners come first; a file field takes its file itself.
  for (const type of ["dragover", "drop"]) {
    addEventListener(type, event => {
      const isFileField = event.composedPath()[0] instanceof HTMLInputElement;
      if (!isFileField) event.preventDefault();
    });
  }
  if (asksBeforeClose) addEventListener("beforeunload", event => event.preventDefault());
}

/**
 * Recording asks the host first, which lends the permission until no recording runs.
 * @param {Call} call
 */
function guardMicrophone(call) {
  if (!navigator.mediaDevices) return;
  const capture = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  /** @type {MediaStream[]} */
  let streams = [];
  let pending = 0;
  // Taking the permission back would end a running recording.
  const giveBack = () => {
    streams = streams.filter(stream => stream.getTracks().some(track => track.readyState === "live"));
    if (streams.length || pending) setTimeout(giveBack, 1000);
    else call("#microphone", [null]);
  };
  MediaDevices.prototype.getUserMedia = async constraints => {
    pending++;
    try {
      const kinds = ["audio", "video"].filter(kind => constraints?.[/** @type {"audio"} */ (kind)]);
      if (!(await call("#microphone", [kinds]))) throw new DOMException("Permission denied", "NotAllowedError");
      const stream = await capture(constraints);
      streams.push(stream);
      return stream;
    } finally {
      pending--;
      giveBack();
    }
  };
}
