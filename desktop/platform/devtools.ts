import { spawn } from "node:child_process";
import { EventEmitter } from "node:events";
import type { Readable, Writable } from "node:stream";
import type { Commands, EvaluateOptions, Events, TargetInfo } from "./protocol";

/** One conversation with the browser: with the browser itself, a page, or the extension's worker. */
export interface Session {
  send<Name extends keyof Commands>(name: Name, params?: Commands[Name]["params"]): Promise<Commands[Name]["result"]>;
  /** Gives the remover. */
  on<Name extends keyof Events>(event: Name, listener: (params: Events[Name]) => void): () => void;
  /** The value of a script expression; waits for it when it is a promise. */
  evaluate(expression: string, options?: EvaluateOptions): Promise<unknown>;
  /** The page has closed, or the browser has ended. */
  onEnded(listener: () => void): void;
}

export interface Devtools extends Session {
  /** The browser's process; none when it couldn't be started. */
  pid?: number;
  attach(targetId: string): Promise<Session>;
  /** Waits for a page or worker, perhaps only for a while; gives its id. */
  findTarget(matches: (target: TargetInfo) => boolean, timeoutMs?: number): Promise<string>;
  /** Settles with the exit code when the browser's process has ended; with null when it was killed or never started. */
  exited: Promise<number | null>;
  kill(): void;
}

interface Answer {
  id?: number;
  error?: { message: string };
  result?: object;
  method?: string;
  params?: object;
  sessionId?: string;
}

interface Waiting {
  name: string;
  sessionId?: string;
  resolve(result: object): void;
  reject(error: Error): void;
}

/** Starts the browser and speaks to it over its control pipe: fd 3 takes commands, fd 4 gives answers and events. */
export function startDevtools(browser: string, flags: string[]): Devtools {
  const waiting = new Map<number, Waiting>();
  const sessions = new Map<string, EventEmitter>();
  const root = new EventEmitter();
  let lastId = 0;
  let isOver = false;

  const child = spawn(browser, ["--remote-debugging-pipe", ...flags], {
    // On Linux the language of the browser's own texts, and the ground of a window without a page, come from here.
    env: { ...process.env, ...findLocale(), LANGUAGE: "zh_CN", GTK_THEME: "Adwaita:dark" },
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
  });
  const exited = new Promise<number | null>(resolve => {
    child.on("exit", resolve).on("error", () => resolve(null));
  });
  child.on("error", end);
  const commands = child.stdio[3] as Writable;
  commands.on("error", () => {}); // the other pipe tells that the browser has gone
  readMessages(child.stdio[4] as Readable, text => receive(JSON.parse(text)), end);

  function receive({ id, error, result, method, params, sessionId }: Answer): void {
    if (id !== undefined) {
      const command = waiting.get(id);
      waiting.delete(id);
      if (error) command?.reject(new Error(`${command.name}: ${error.message}`));
      else command?.resolve(result ?? {});
    } else if (method && params) {
      if (method === "Target.attachedToTarget") sessions.set(readSessionId(params), new EventEmitter());
      if (method === "Target.detachedFromTarget") endSession(readSessionId(params));
      (sessionId ? sessions.get(sessionId) : root)?.emit(method, params);
    }
  }

  function endSession(id: string): void {
    const session = sessions.get(id);
    sessions.delete(id);
    rejectWaiting(command => command.sessionId === id, "窗口已经关闭。");
    session?.emit("ended", {});
  }

  function rejectWaiting(concerns: (command: Waiting) => boolean, message: string): void {
    for (const [id, command] of waiting) {
      if (!concerns(command)) continue;
      waiting.delete(id);
      command.reject(new Error(message));
    }
  }

  function end(): void {
    if (isOver) return;
    isOver = true;
    rejectWaiting(() => true, "浏览器已经结束。");
    for (const id of [...sessions.keys()]) endSession(id);
    root.emit("ended", {});
  }

  function createSession(events: EventEmitter, sessionId?: string): Session {
    const send: Session["send"] = (name, params = {}) =>
      new Promise((resolve, reject) => {
        if (isOver) return reject(new Error("浏览器已经结束。"));
        const id = ++lastId;
        waiting.set(id, { name, sessionId, resolve, reject });
        commands.write(`${JSON.stringify({ id, method: name, params, sessionId })}\0`);
      });
    return {
      send,
      on(event, listener) {
        events.on(event, listener);
        return () => void events.off(event, listener);
      },
      onEnded: listener => void events.on("ended", listener),
      async evaluate(expression, options) {
        const shape = { expression, awaitPromise: true, returnByValue: true, ...options };
        const { result, exceptionDetails } = await send("Runtime.evaluate", shape);
        if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
        return result.value;
      },
    };
  }

  const browserSession = createSession(root);
  return {
    ...browserSession,
    pid: child.pid,
    exited,
    kill: () => void child.kill("SIGKILL"),
    async attach(targetId) {
      const { sessionId } = await browserSession.send("Target.attachToTarget", { targetId, flatten: true });
      const events = sessions.get(sessionId);
      if (!events) throw new Error("窗口已经关闭。");
      return createSession(events, sessionId);
    },
    findTarget: (matches, timeoutMs) =>
      new Promise((resolve, reject) => {
        const look = (target: TargetInfo) => {
          if (!matches(target)) return;
          stop();
          resolve(target.targetId);
        };
        const listeners = (["Target.targetCreated", "Target.targetInfoChanged"] as const).map(event =>
          browserSession.on(event, ({ targetInfo }) => look(targetInfo)),
        );
        const fail = () => {
          stop();
          reject(new Error("窗口没有打开。"));
        };
        const timer = timeoutMs && setTimeout(fail, timeoutMs);
        root.on("ended", fail);
        const stop = () => {
          clearTimeout(timer);
          root.off("ended", fail);
          for (const remove of listeners) remove();
        };
        browserSession.send("Target.getTargets").then(({ targetInfos }) => targetInfos.forEach(look), fail);
      }),
  };
}

/** Where no locale is set, the sandboxed pages of a browser whose folder has a Chinese name crash one after another. */
function findLocale(): { LC_ALL?: string } {
  const { LC_ALL, LC_CTYPE, LANG } = process.env;
  return /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || "") ? {} : { LC_ALL: "C.UTF-8" };
}

const readSessionId = (params: object) => (params as { sessionId: string }).sessionId;

/** Messages are divided by zero bytes. */
function readMessages(pipe: Readable, receive: (text: string) => void, end: () => void): void {
  let parts: Buffer[] = [];
  pipe.on("close", end).on("data", (chunk: Buffer) => {
    let from = 0;
    for (let at = chunk.indexOf(0); at >= 0; at = chunk.indexOf(0, from)) {
      receive(Buffer.concat([...parts, chunk.subarray(from, at)]).toString());
      parts = [];
      from = at + 1;
    }
    if (from < chunk.length) parts.push(chunk.subarray(from));
  });
}
