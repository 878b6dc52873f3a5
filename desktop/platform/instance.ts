import { createHash } from "node:crypto";
import { lstatSync, mkdirSync, rmdirSync, rmSync, statSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { setTimeout as pause } from "node:timers/promises";

/** False when this instance is about to end: the second start then waits for that and runs in its place. */
type SecondStart = (args: string[], folder: string) => boolean;

const TRIES = 500;
/** A guard that is older belongs to a process that has crashed. */
const GUARD_TIME_MS = 10_000;
/** More than any system lets a command line hold. */
const LONGEST_MESSAGE = 4 * 1024 * 1024;
/** The answer of an instance whose end is worth waiting for. */
const ENDING = "ending";

/**
 * One running instance per data folder. The listening socket is the lock; a second start hands its arguments and its
 * working folder over, and gets null.
 */
export async function takeInstanceLock(
  dataFolder: string,
  args: string[],
  onSecondStart: SecondStart,
): Promise<Server | null> {
  const address = lockAddress(dataFolder);
  const guard = address.startsWith("\\\\") ? null : `${address}.guard`;
  for (let tries = 0; tries < TRIES; tries++, await pause(30)) {
    if (await handOver(address, args)) return null;
    if (!guard) {
      const server = await listen(address, onSecondStart);
      if (server) return server;
      continue;
    }
    // Only the holder of the guard binds the socket: a crashed instance leaves its socket file, and one that is bound but
    // does not listen yet looks just like it.
    if (!takeGuard(guard)) continue;
    try {
      if (await handOver(address, args)) return null;
      rmSync(address, { force: true });
      const server = await listen(address, onSecondStart);
      if (server) return server;
    } finally {
      rmdirSync(guard);
    }
  }
  throw new Error("无法确认程序是否已在运行，请稍后再试。");
}

/**
 * A socket path may have 103 bytes, so it can't stand in the data folder. What the environment names as a place for sockets
 * and temporary files isn't the same in every terminal, and a second start may come from another one.
 */
function lockAddress(dataFolder: string): string {
  const name = createHash("sha256").update(resolve(dataFolder)).digest("hex").slice(0, 16);
  if (process.platform === "win32") return `\\\\.\\pipe\\ltxy-${name}`;
  const user = process.getuid?.();
  const session = `/run/user/${user}`;
  // Containers make it for what they share there, and leave it to root.
  let place = statSync(session, { throwIfNoEntry: false })?.uid === user ? session : "/tmp";
  // macOS removes temporary files after three days, a socket that somebody listens on among them. Beside the data folder,
  // a home with a long path would leave the socket no room.
  if (process.platform === "darwin") place = join(homedir(), "Library");
  const folder = join(place, `ltxy-${user}`);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const info = lstatSync(folder);
  if (!info.isDirectory() || info.uid !== user || info.mode & 0o077)
    throw new Error(`文件夹 ${folder} 属于别人，程序不能启动。`);
  return join(folder, name);
}

function takeGuard(guard: string): boolean {
  try {
    mkdirSync(guard);
    return true;
  } catch {
    const age = Date.now() - (statSync(guard, { throwIfNoEntry: false })?.mtimeMs ?? Date.now());
    if (age > GUARD_TIME_MS) rmSync(guard, { recursive: true, force: true });
    return false;
  }
}

/** One that says nothing for so long hangs. It still holds the library. */
const LONGEST_SILENCE_MS = 60_000;

/** True when a running instance has taken the arguments; false when there is none, or none any more. */
function handOver(address: string, args: string[]): Promise<boolean> {
  return new Promise(done => {
    let isTaken = false;
    const client = connect(address, () => {
      // A busy instance answers later, and one that is about to end may be the busiest.
      client.setTimeout(LONGEST_SILENCE_MS);
      client.write(`${JSON.stringify({ args, folder: process.cwd() })}\n`);
    });
    client.setTimeout(5000, () => {
      isTaken = !client.connecting;
      client.destroy();
    });
    client.on("data", answer => {
      isTaken = String(answer) !== ENDING;
      if (isTaken) client.end();
      else client.setTimeout(0);
    });
    client.on("error", () => {});
    client.on("close", () => done(isTaken));
  });
}

/** Null for what no start of this application has written: every program of the user can reach the socket. */
function readStart(text: string): { args: string[]; folder: string } | null {
  try {
    const { args, folder } = JSON.parse(text);
    const isStart = Array.isArray(args) && args.every(arg => typeof arg === "string") && typeof folder === "string";
    return isStart ? { args, folder } : null;
  } catch {
    return null;
  }
}

/** Null when another process holds the address. */
function listen(address: string, onSecondStart: SecondStart): Promise<Server | null> {
  return new Promise((done, fail) => {
    const server = createServer(client => {
      let text = "";
      client.on("error", () => {});
      client.setEncoding("utf8").on("data", part => {
        text += part;
        const isTooLong = text.length > LONGEST_MESSAGE;
        if (!isTooLong && !text.endsWith("\n")) return;
        const start = isTooLong ? null : readStart(text);
        if (!start) client.destroy();
        else if (onSecondStart(start.args, start.folder)) client.end("ok");
        else client.write(ENDING);
      });
    });
    server.on("error", (error: NodeJS.ErrnoException) => (error.code === "EADDRINUSE" ? done(null) : fail(error)));
    server.listen(address, () => done(server));
  });
}
