// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { createScreen, type Later, later } from "../controls/rendering";
import { SessionProvider } from "../requests/session";
import { RoomTalk } from "./room-talk";

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test("pictures of messages that came back together go out, however many they are", async () => {
  const sent: { content: string; images: string[] }[] = [];
  const answers: Later<Response>[] = [];
  let pictures = 0;
  vi.stubGlobal("createImageBitmap", async () => ({ close() {} }));
  vi.stubGlobal("fetch", async (path: string, { body }: { body?: string } = {}) => {
    if (path.includes("/upload")) return Response.json({ code: 0, data: { url: `${++pictures}.png` } });
    if (!body) return Response.json({ code: 0, data: { items: [] } });
    sent.push(JSON.parse(body));
    answers.push(later());
    return answers.at(-1)?.promise;
  });
  const screen = createScreen();
  await screen.draw(
    <SessionProvider>
      <RoomTalk id="1" title="灯塔" onChoose={() => {}} />
    </SessionProvider>,
  );
  const shown = () => document.querySelectorAll(".l-attached img").length;
  const write = async (text: string, count: number) => {
    const field = document.querySelector("textarea") as HTMLTextAreaElement;
    await screen.after(() => {
      Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, "value")?.set?.call(field, text);
      field.dispatchEvent(new Event("input", { bubbles: true }));
    });
    const picker = document.querySelector("input") as HTMLInputElement;
    for (let picture = 1; picture <= count; picture++) {
      Object.defineProperty(picker, "files", {
        value: [new File(["潮"], "a.png", { type: "image/png" })],
        configurable: true,
      });
      await screen.after(() => picker.dispatchEvent(new Event("change", { bubbles: true })));
      while (shown() < picture) await screen.after(() => new Promise(done => setTimeout(done)));
    }
  };
  await write("看", 3);
  await screen.press("发送");
  await write("海", 2);
  await screen.after(() => answers[0]?.come(Response.json({ code: 503, msg: "稍后再试。" }, { status: 503 })));
  expect(shown()).toBe(5);
  await screen.press("发送");
  await screen.after(() => answers[1]?.come(Response.json({ code: 0, data: {} })));
  expect(sent.at(-1)).toMatchObject({ content: "看\n海", images: ["1.png", "2.png", "3.png", "4.png"] });
  expect(shown()).toBe(1);
  // One that was chosen by mistake doesn't go out with the next message.
  await screen.after(() => document.querySelector<HTMLElement>(".l-attached button")?.click());
  expect(shown()).toBe(0);
});

test("what was said yesterday has its day, also in a room that stayed open", async () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 1, 23, 50) });
  const said = {
    id: "7",
    user_id: "wen",
    user_name: "闻舟",
    content: "晚安",
    images: [],
    created_at: Date.now() / 1000,
  };
  vi.stubGlobal("fetch", async (path: string) =>
    Response.json({ code: 0, data: { items: path.endsWith("after_id=0") ? [said] : [] } }),
  );
  const screen = createScreen();
  await screen.draw(
    <SessionProvider>
      <RoomTalk id="1" title="灯塔" onChoose={() => {}} />
    </SessionProvider>,
  );
  const time = () => document.querySelector("time")?.textContent;
  expect(time()).toBe("23:50");
  await screen.after(() => vi.advanceTimersByTimeAsync(11 * 60_000));
  expect(time()).toBe("3月1日 23:50");
});

test("what was dictated waits for the word that is being composed", async () => {
  let hear = (_text: string) => {};
  class Recognition {
    onresult?: (event: object) => void;
    start() {
      hear = transcript => this.onresult?.({ resultIndex: 0, results: [{ isFinal: true, 0: { transcript } }] });
    }
    stop() {}
  }
  vi.stubGlobal("SpeechRecognition", Recognition);
  vi.stubGlobal("fetch", async () => Response.json({ code: 0, data: { items: [] } }));
  const screen = createScreen();
  await screen.draw(
    <SessionProvider>
      <RoomTalk id="dictated" title="灯塔" onChoose={() => {}} />
    </SessionProvider>,
  );
  await screen.after(() => document.querySelector<HTMLElement>("[aria-label=语音输入]")?.click());
  const field = document.querySelector("textarea") as HTMLTextAreaElement;
  const compose = (type: string, text: string) =>
    screen.after(() => {
      Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, "value")?.set?.call(field, text);
      field.dispatchEvent(new CompositionEvent(type, { bubbles: true }));
      field.dispatchEvent(new Event("input", { bubbles: true }));
    });
  await compose("compositionstart", "ni");
  await screen.after(() => hear("听见了"));
  expect(field.value).toBe("ni");
  await compose("compositionend", "你");
  await screen.after(() => new Promise(done => setTimeout(done)));
  expect(field.value).toBe("你听见了");
});
