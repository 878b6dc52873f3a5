// Runs in every window before any script of its page. A plain script: the host sends its text, together with that of
// message-format.js, so it may use nothing else from outside.

import {
  bytesOf,
  PIECE_LENGTH,
  piecesOf,
  readMessage,
  readSmallMessage,
  SMALL_MESSAGE,
  takeApart,
} from "./message-format.js";

const READING_LENGTH = 1024 * 1024;

/**
 * @typedef {object} PageSetup
 * @property {string} binding Name of the function that leads to the host.
 * @property {string} parcelPath
 * @property {{ bridge: string, requests: Record<string, string>, events: Record<string, string> } | null} bridge
 * @property {string} title For a page that has none.
 * @property {boolean} fullscreenKeys
 * @property {boolean} asksBeforeClose
 *
 * @typedef {object} HostMessage An answer has an id, an event a channel.
 * @property {number} [id]
 * @property {boolean} [failed]
 * @property {string} [channel]
 * @property {string} [json]
 * @property {string} [ticket]
 *
 * @typedef {(name: string, value?: unknown) => Promise<any>} Report Tells the window itself, on channels of its own.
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
  /** @type {Report} */
  const report = (name, value) => call(`#${name}`, [value]).catch(() => {});
  reportWindow(setup, report);
  guardKeys(setup, report);
  guardPage(setup);
  guardMicrophone(report);
}

/**
 * The bridge object of the page. Gives the function that calls a channel.
 * @param {PageSetup} setup
 * @param {(message: string) => void} send
 */
function connect({ binding, parcelPath, bridge }, send) {
  /** @type {Map<number, { resolve(value: unknown): void, reject(error: Error): void }>} */
  const waiting = new Map();
  /** @type {Map<string, Set<{ listener(payload: unknown): void }>>} */
  const listeners = new Map();
  const { location } = window;
  const parcels = connectParcels(parcelPath);
  let lastId = 0;
  let queue = Promise.resolve();

  /** @param {string} channel @param {unknown[]} args @returns {Promise<any>} */
  const call = async (channel, args) => {
    const message = takeApart(args);
    const isSmall = !message.parts.length && message.json.length <= SMALL_MESSAGE;
    const ticket = isSmall ? "" : await parcels.send(message);
    const id = ++lastId;
    return new Promise((resolve, reject) => {
      waiting.set(id, { resolve, reject });
      send(`${id}\n${channel}\n${ticket}\n${location.href}\n${isSmall ? message.json : ""}`);
    });
  };

  /** @param {HostMessage} message */
  const open = ({ json, ticket = "" }) => (json === undefined ? parcels.fetch(ticket) : readSmallMessage(json));

  /** @param {HostMessage} message */
  const receive = async message => {
    if (message.channel !== undefined) {
      const payload = await open(message);
      for (const { listener } of [...(listeners.get(message.channel) ?? [])]) {
        // A failing listener must not keep the event from the others.
        try {
          listener(payload);
        } catch (error) {
          reportError(error);
        }
      }
      return;
    }
    const request = waiting.get(message.id ?? 0);
    waiting.delete(message.id ?? 0);
    try {
      const value = await open(message);
      if (message.failed) request?.reject(new Error(String(value)));
      else request?.resolve(value);
    } catch (error) {
      request?.reject(/** @type {Error} */ (error));
    }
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
 * The way of large messages.
 * @param {string} path
 */
function connectParcels(path) {
  // Taken now, because the page could replace them.
  const { fetch, location, TextDecoder, TextEncoder, WebSocketStream } =
    /** @type {typeof globalThis & typeof window & { WebSocketStream: any }} */ (window);

  /** Gives bytes in memory that the next call uses again. */
  const createEncode = () => {
    const encoder = new TextEncoder();
    const memory = new Uint8Array(3 * PIECE_LENGTH);
    return (/** @type {string} */ piece) => memory.subarray(0, encoder.encodeInto(piece, memory).written);
  };
  /** @type {ReturnType<typeof createEncode> | undefined} */
  let measure;
  /** @param {string} text */
  const byteLength = text => {
    measure ??= createEncode();
    let length = 0;
    for (const piece of piecesOf(text)) length += measure(/** @type {string} */ (piece)).length;
    return length;
  };

  return {
    byteLength,
    /** @param {import("./message-format.js").Message} message @returns {Promise<string>} */
    async send(message) {
      const socket = new WebSocketStream(`ws://${location.host}${path}`);
      const { readable, writable } = await socket.opened;
      const writer = writable.getWriter();
      for (const bytes of bytesOf(message, byteLength, createEncode())) await writer.write(bytes);
      return (await readable.getReader().read()).value;
    },
    /** @param {string} ticket */
    async fetch(ticket) {
      const { body } = await fetch(path + ticket);
      if (!body) throw new Error("The message is gone.");
      const decoder = new TextDecoder("utf-16le", { ignoreBOM: true });
      return readMessage(chunksOf(body), bytes => decoder.decode(bytes));
    },
  };
}

/**
 * Reads through one small piece of memory where the browser can.
 * @param {ReadableStream<Uint8Array>} body
 * @returns {() => Promise<Uint8Array | null>}
 */
function chunksOf(body) {
  let memory = new ArrayBuffer(READING_LENGTH);
  try {
    const reader = body.getReader({ mode: "byob" });
    return async () => {
      const { done, value } = await reader.read(new Uint8Array(memory));
      if (done) return null;
      memory = value.buffer;
      return value;
    };
  } catch {
    const reader = body.getReader();
    return async () => (await reader.read()).value ?? null;
  }
}

/** @param {PageSetup} setup @param {Report} report */
function reportWindow({ title }, report) {
  addEventListener("DOMContentLoaded", () => {
    if (title) document.title ||= title;
  });
  matchMedia("(display-mode: fullscreen)").addEventListener("change", event => report("fullscreen", event.matches));
  addEventListener("focus", () => report("focused"));
  /** @type {number | undefined} */
  let timer;
  addEventListener("resize", () => {
    clearTimeout(timer);
    timer = window.setTimeout(() => report("resized"), 250);
  });
}

/**
 * F11 and Escape for the window; the browser's own shortcuts (new window, print, reload, zoom, developer tools, task manager) do nothing.
 * @param {PageSetup} setup
 * @param {Report} report
 */
function guardKeys({ fullscreenKeys }, report) {
  const fullscreen = matchMedia("(display-mode: fullscreen)");
  // On a Mac the control key edits texts, and Command+H and Command+W hide and close the windows of every program.
  const isMac = navigator.platform.startsWith("Mac");
  const command = isMac ? "metaKey" : "ctrlKey";
  const browserKeys = isMac ? /^[ntopsujdir+=0-]$/i : /^[ntwopsuhjdir+=0-]$/i;
  addEventListener(
    "keydown",
    event => {
      const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
      const isPlain = !ctrlKey && !metaKey && !altKey && !shiftKey && !event.isComposing;
      const isBrowsers = event[command] && (browserKeys.test(key) || (shiftKey && key === "C"));
      if (fullscreenKeys && isPlain && (key === "F11" || (key === "Escape" && fullscreen.matches))) {
        event.preventDefault();
        event.stopImmediatePropagation();
        if (!event.repeat) report("fullscreenKey", key);
      } else if (isBrowsers || /^F(1|3|5|6|7|11|12)$/.test(key) || (shiftKey && key === "Escape")) {
        event.preventDefault();
      }
    },
    true,
  );
}

/**
 * What a browser does with a page, and an application's window doesn't.
 * @param {PageSetup} setup
 */
function guardPage({ asksBeforeClose }) {
  // A dropped file would replace the page. The page's own listeners come first, and a file field takes its file itself.
  for (const type of /** @type {const} */ (["dragover", "drop"])) {
    addEventListener(type, event => {
      const [target] = event.composedPath();
      const isFileField = target instanceof HTMLInputElement && target.type === "file";
      if (event.defaultPrevented || isFileField || !event.dataTransfer?.types.includes("Files")) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = "none";
    });
  }
  // The browser's menu stays where it offers copying and pasting.
  addEventListener("contextmenu", event => {
    const target = event.composedPath()[0];
    const isEditable = target instanceof HTMLElement && (target.isContentEditable || target.matches("input, textarea"));
    if (!isEditable && getSelection()?.isCollapsed !== false) event.preventDefault();
  });
  // Zooming with the wheel. Without the key nothing listens, or scrolling would wait for the page.
  const keepZoom = (/** @type {WheelEvent} */ event) => event.preventDefault();
  addEventListener("keydown", event => {
    if (event.key === "Control") addEventListener("wheel", keepZoom, { passive: false });
  });
  for (const type of ["keyup", "blur"]) addEventListener(type, () => removeEventListener("wheel", keepZoom));
  if (asksBeforeClose) addEventListener("beforeunload", event => event.isTrusted && event.preventDefault());
}

/**
 * Recording asks the host first, which lends the permission until no recording runs.
 * @param {Report} report
 */
function guardMicrophone(report) {
  if (!navigator.mediaDevices) return;
  const capture = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  /** @type {MediaStream[]} */
  let streams = [];
  let pending = 0;
  // Taking the permission back would end a running recording.
  const giveBack = () => {
    streams = streams.filter(stream => stream.getTracks().some(track => track.readyState === "live"));
    if (streams.length || pending) setTimeout(giveBack, 1000);
    else report("microphone", null);
  };
  MediaDevices.prototype.getUserMedia = async constraints => {
    pending++;
    try {
      const kinds = ["audio", "video"].filter(kind => constraints?.[/** @type {"audio"} */ (kind)]);
      if (!(await report("microphone", kinds))) throw new DOMException("Permission denied", "NotAllowedError");
      const stream = await capture(constraints);
      streams.push(stream);
      return stream;
    } finally {
      pending--;
      giveBack();
    }
  };
}
