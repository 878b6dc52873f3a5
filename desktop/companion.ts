import { randomUUID } from "node:crypto";
import type { CompanionJob, CompanionProfile } from "../contract/bridge";
import { channels } from "../contract/channels";
import { fieldsOf } from "../contract/loose-values";
import type { ChannelRegistry } from "./channels";
import type { MainWindow } from "./main-window";
import { askForMicrophone } from "./microphone-question";
import { MAX_CLIP_BYTES } from "./models";
import type { AppWindow, ChannelRequest, Platform } from "./platform/types";

const PANEL = "ltxy://app/src/companion.html";

interface CompanionParts {
  ipc: ChannelRegistry;
  platform: Pick<Platform, "handle" | "open" | "ask">;
  /** None once the user has chosen to exit. */
  mainWindow(): AppWindow | null;
  whenPageGoes: MainWindow["whenPageGoes"];
}

/** The work that the main window does for the panel; the panel waits for it. */
interface Job {
  id: string;
  op: string;
  answer(value: unknown): void;
  fail(error: Error): void;
}

type CheckInput = (input: unknown) => void;

const operations = new Map<string, CheckInput>([
  ...["chat", "task", "positions", "taskView", "settings", "voiceOptions", "speak"].map(
    (name): [string, CheckInput] => [name, checkText],
  ),
  ["taskForJob", checkTaskForJob],
  ["transcribe", checkClip],
]);

/** A small window in which one bond's character chats. It holds no data: the main window does all its work. */
export function registerCompanion({ ipc, platform, mainWindow, whenPageGoes }: CompanionParts): void {
  let panel: AppWindow | null = null;
  let profile: CompanionProfile | null = null;
  let job: Job | null = null;
  /** Changes with every closing, so that a panel which is still opening learns of it. */
  let lastOpening = 0;

  /** Only the live panel's own page may ask. */
  const fromPanel =
    (handler: (...args: unknown[]) => unknown) =>
    (request: ChannelRequest, ...args: unknown[]) => {
      const { window, frame } = request;
      if (window !== panel || window.isClosed || !frame.isMain || frame.url !== PANEL)
        throw new Error("助手窗口未就绪。");
      return handler(...args);
    };

  function interrupt(): void {
    if (job) mainWindow()?.tell("companion:abort", job.id);
    letGo();
  }

  /** Nobody waits for the job any more. */
  function letGo(): void {
    const running = job;
    job = null;
    running?.fail(new Error("已结束本次操作。"));
  }

  function forget(window: AppWindow): void {
    if (window !== panel) return;
    // A reply goes on, and stands among the letters when that person's panel opens again.
    if (job?.op === "chat") letGo();
    else interrupt();
    panel = null;
    profile = null;
  }

  function close(): void {
    lastOpening++;
    const window = panel;
    if (!window) return;
    forget(window);
    void window.destroy();
  }

  /** A panel that is still opening asks for it later, and for what it was opened for. */
  function tell(next: CompanionProfile): void {
    if (profile?.id !== next.id) return;
    profile = { ...profile, ...next };
    if (panel && !panel.isClosed) panel.tell("companion:profile", next);
  }

  async function open(next: CompanionProfile): Promise<void> {
    if (panel && !panel.isClosed && profile?.id === next.id) {
      tell(next);
      await panel.show();
      return panel.focus();
    }
    close();
    const opening = lastOpening;
    profile = next;
    const window = await platform.open({
      home: PANEL,
      width: 390,
      height: 550,
      minWidth: 320,
      minHeight: 370,
      title: "澜庭助手",
      onTop: true,
      bridge: channels.panel,
      allowNavigation: (url, isMain) => isMain && url === PANEL,
      allowMicrophone: async () => window === panel && window.url === PANEL && askForMicrophone(platform),
    });
    // Meanwhile another panel was asked for, or the main window's page has gone.
    if (opening !== lastOpening) return window.destroy();
    panel = window;
    window.on("closed", () => forget(window));
    window.on("crashed", () => void window.destroy());
    try {
      await window.load(PANEL);
    } catch (error) {
      if (window === panel) close();
      throw error;
    }
    if (!window.isClosed) await window.show();
  }

  function request(op: unknown, input: unknown): Promise<unknown> {
    const main = mainWindow();
    if (!main || main.isClosed || job || !profile) throw new Error("请稍候再试。");
    const check = typeof op === "string" ? operations.get(op) : undefined;
    if (typeof op !== "string" || !check) throw new Error("未知操作。");
    check(input);
    if (op === "taskView" || op === "settings")
      main
        .show()
        .then(() => main.focus())
        .catch(console.error);
    const message: CompanionJob = { id: randomUUID(), bondId: profile.id, op, input };
    return new Promise((answer, fail) => {
      job = { id: message.id, op, answer, fail };
      main.tell("companion:request", message);
    });
  }

  ipc.handle("companion:open", (_request, next) => open(readProfile(next)));
  ipc.handle("companion:tell", (_request, next) => tell(readProfile(next)));
  ipc.handle("companion:done", (_request, reply) => {
    const { id, value, error } = fieldsOf(reply);
    const running = job;
    // The answer of a stopped job comes late and belongs to nobody.
    if (!running || id !== running.id) return;
    job = null;
    if (error) running.fail(new Error(String(error)));
    else running.answer(value);
  });
  platform.handle(
    "companion:state",
    fromPanel(() => profile),
  );
  platform.handle(
    "companion:request",
    fromPanel((op, input = "") => request(op, input)),
  );
  platform.handle("companion:stop", fromPanel(interrupt));
  whenPageGoes(close);
}

function readProfile(value: unknown): CompanionProfile {
  const profile = value as CompanionProfile | null;
  const isProfile = typeof profile?.id === "string" && profile.id !== "" && typeof profile.name === "string";
  if (!isProfile) throw new Error("请选择一位羁绊角色。");
  return profile;
}

function checkText(input: unknown): void {
  if (typeof input !== "string" || input.length > 32_000) throw new Error("输入内容过长。");
}

function checkClip(input: unknown): void {
  const isClip = input instanceof Uint8Array && input.length > 0 && input.length <= MAX_CLIP_BYTES;
  if (!isClip) throw new Error("语音片段过长或为空。");
}

function checkTaskForJob(input: unknown): void {
  const { jobId, goal } = fieldsOf(input);
  const isPost = typeof jobId === "string" && jobId !== "" && jobId.length <= 100;
  const isGoal = typeof goal === "string" && goal.trim() !== "" && goal.length <= 6000;
  if (!isPost || !isGoal) throw new Error("请选择岗位并填写任务。");
}
