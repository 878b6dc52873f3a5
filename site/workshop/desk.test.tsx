// @vitest-environment happy-dom
import { useState } from "react";
import { MemoryRouter } from "react-router";
import { afterEach, expect, test, vi } from "vitest";
import type { CreativeWork, GenerationJob, PlanStep } from "../../contract/works";
import { OfReader } from "../controls/reader";
import { createScreen } from "../controls/rendering";
import { LanguageProvider } from "../languages/use-language";
import { SessionProvider } from "../requests/session";
import { smallNovel } from "../works/test-work";
import { DeskRoute } from "./desk-frame";
import type { DeskProps } from "./desk-props";

const marks = vi.hoisted(() => new Map<string, unknown>());
vi.mock("../requests/browser-store", async () => (await import("../requests/test-browser-store")).storeIn(() => marks));

const novel = (id: string, titles: string): CreativeWork =>
  smallNovel({
    id,
    title: id,
    summary: "三十年没离开过灯塔的人。",
    content: {
      chapters: [...titles].map(title => ({ title, text: `${title}。` })),
      production: { chapter_briefs: { "0": "写他数灯" } },
    },
  });

/** Keeps the work as the workshop's page does. */
function Page({ of, ...props }: Partial<DeskProps> & { of: CreativeWork }) {
  const [work, setWork] = useState(of);
  const [selected, onSelect] = useState(0);
  if (work.id !== of.id) {
    setWork(of);
    onSelect(0);
  }
  shown = work;
  return (
    <DeskRoute
      work={work}
      selected={selected}
      onSelect={onSelect}
      busy={false}
      locked={false}
      dirty
      capabilities={{ text: true }}
      {...calls}
      onChange={changes => setWork(now => ({ ...now, ...changes }))}
      {...props}
    />
  );
}
let shown: CreativeWork;
const calls = {
  onBack: vi.fn(),
  onSave: vi.fn(),
  onPreview: vi.fn(),
  onGenerate: vi.fn(),
  onJobPreview: vi.fn(),
  onCancelJob: vi.fn(),
};

async function open(of: CreativeWork) {
  const screen = createScreen();
  /** Without a work, its author is elsewhere. */
  const draw = (props: Partial<DeskProps> = {}, work: CreativeWork | null = of) =>
    screen.draw(
      <MemoryRouter>
        <SessionProvider>
          <LanguageProvider>
            <OfReader>{work && <Page of={work} {...props} />}</OfReader>
          </LanguageProvider>
        </SessionProvider>
      </MemoryRouter>,
    );
  await draw();
  return { ...screen, draw };
}

afterEach(() => {
  document.body.replaceChildren();
  vi.clearAllMocks();
});

const one = <Kind extends HTMLElement = HTMLElement>(selector: string) => document.querySelector(selector) as Kind;
const manuscript = () => one<HTMLTextAreaElement>(".lpb-text");
const chapters = () => shown.content.chapters?.map(({ title }) => title || "-").join("");
const button = (name: string) =>
  [...document.querySelectorAll("button")].find(({ textContent }) => textContent === name) as HTMLButtonElement;

function write(field: HTMLTextAreaElement, text: string): void {
  Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, "value")?.set?.call(field, text);
  field.dispatchEvent(new Event("input", { bubbles: true }));
}

const key = (target: EventTarget, name: string, more: KeyboardEventInit = {}) => {
  const event = new KeyboardEvent("keydown", { key: name, bubbles: true, cancelable: true, ...more });
  target.dispatchEvent(event);
  return event.defaultPrevented;
};

test("one writes on while the page is busy, and only a text that is about to be replaced is closed", async () => {
  const { after, draw } = await open(novel("灯塔", "甲乙"));
  expect(manuscript().value).toBe("甲。");
  manuscript().focus();
  await after(() => expect(key(manuscript(), "S", { ctrlKey: true })).toBe(true));
  expect(calls.onSave).toHaveBeenCalledTimes(1);
  await draw({ busy: true });
  await after(() => write(manuscript(), "还在写。"));
  await after(() => key(manuscript(), "s", { metaKey: true }));
  expect(calls.onSave).toHaveBeenCalledTimes(2);
  expect(shown.content.chapters?.[0]?.text).toBe("还在写。");
  await draw({ busy: true, locked: true });
  expect(document.activeElement).toBe(manuscript());
  expect([manuscript().readOnly, button("撤销").disabled]).toEqual([true, true]);
});

test("a chapter that is added has the pen, and undoing leads to where something changes", async () => {
  const { after, press, draw } = await open(novel("灯塔", "甲乙"));
  await press("添加章节");
  expect(chapters()).toBe("甲乙-");
  expect(document.activeElement).toBe(one(".lpb-head"));
  await after(() => key(one(".lpb-rows li:last-child button"), "Home"));
  expect(manuscript().value).toBe("甲。");
  await press("撤销");
  expect(chapters()).toBe("甲乙");
  expect(manuscript().value).toBe("乙。");
  await press("重做");
  expect(chapters()).toBe("甲乙-");
  // What was undone in one work never comes up in another.
  await draw({}, novel("渡口", "丙丁"));
  expect([button("撤销").disabled, manuscript().value]).toEqual([true, "丙。"]);
});

test("whoever looks at something else goes on where they were in their chapter, wherever it stands by then", async () => {
  const { press } = await open(novel("灯塔", "甲乙"));
  one(".lpb-page").scrollTop = 300;
  manuscript().setSelectionRange(1, 1);
  await press("故事大纲");
  await press("章节写作");
  expect([one(".lpb-page").scrollTop, manuscript().selectionStart]).toEqual([300, 1]);
  await press("后移");
  expect([chapters(), manuscript().value, one(".lpb-page").scrollTop]).toEqual(["乙甲", "甲。", 300]);
});

test("a card that is only pressed changes nothing, and one that is pulled does once", async () => {
  const { after, press } = await open(novel("灯塔", "甲乙"));
  await press("画布视图");
  const surface = one(".lpb-surface");
  surface.setPointerCapture = () => {};
  const before = shown;
  const pointer = (type: string, clientX: number, clientY: number, target: HTMLElement = surface) =>
    after(() =>
      target.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerId: 1, button: 0, clientX, clientY })),
    );
  const card = one(".lpb-card:last-of-type");
  await pointer("pointerdown", 10, 10, card);
  await pointer("pointerup", 10, 10);
  expect(shown).toBe(before);
  expect(card.getAttribute("aria-current")).toBe("true");
  await pointer("pointerdown", 10, 10, card);
  await pointer("pointermove", 85, 10);
  await pointer("pointermove", -9000, 85);
  expect(shown).toBe(before);
  await pointer("pointerup", -9000, 85);
  expect(shown.content.production?.positions).toEqual({ "1": { x: -2000, y: 190 } });
  await after(() => key(card, "ArrowDown", { shiftKey: true }));
  expect(shown.content.production?.positions).toEqual({ "1": { x: -2000, y: 240 } });
});

test("a wish to models stays with its work also when they were asked, and whoever comes back sees it", async () => {
  const { after, press, draw } = await open(novel("礁石", "甲"));
  const wish = () => one<HTMLTextAreaElement>("[aria-label=导演指令]");
  await press("AI 助手");
  await after(() => write(wish(), "慢一点"));
  await press("AI 起草当前章节");
  expect([...marks.values()]).toEqual([expect.objectContaining({ directorInstruction: "慢一点" })]);
  await draw({}, novel("渡口", "丙"));
  expect(wish()).toBeNull();
  await draw();
  expect(wish().value).toBe("慢一点");
  await after(() => write(wish(), ""));
  await draw({}, novel("渡口", "丙"));
  await draw();
  expect(wish()).toBeNull();
});

test("a model that was chosen writes for the next work, too", async () => {
  const capabilities = { text: true, model_options: { text: [{ model: "tide-long", label: "" }] } };
  const { after, press, draw } = await open(novel("礁石", "甲"));
  await draw({ capabilities });
  await press("AI 助手");
  await after(() => {
    const models = one<HTMLSelectElement>(".lpb-panel select");
    models.value = "tide-long";
    models.dispatchEvent(new Event("change", { bubbles: true }));
  });
  await draw({}, null);
  await draw({ capabilities }, novel("渡口", "丙"));
  await press("AI 起草当前章节");
  expect(calls.onGenerate.mock.lastCall?.[3]).toBe("tide-long");
});

test("models are asked with the wish or the chapter's goal, and for nothing more while a result waits", async () => {
  const work = novel("灯塔", "甲");
  const step = { title: "起草", instruction: "对白短。", index: 0, action: "draft", completed: false } as const;
  const storyboard = { ...step, title: "分镜", action: "storyboard" } as unknown as PlanStep;
  work.content.production = { ...work.content.production, plan: { summary: "先写灯。", steps: [storyboard, step] } };
  const { after, press, draw, text } = await open(work);
  await press("AI 起草当前章节");
  await press("AI 助手");
  expect(text()).toContain("1. 起草");
  expect(text()).not.toContain("分镜");
  await press("执行这一步 · 先报价");
  await press("生成章节大纲");
  await after(() => write(one<HTMLTextAreaElement>(".lpb-panel textarea"), "慢一点"));
  await press("AI 起草当前章节");
  expect(calls.onGenerate.mock.calls).toEqual([
    ["draft", 0, "写他数灯", undefined],
    ["draft", 0, "对白短。", undefined],
    ["outline", 0, work.summary, undefined],
    ["draft", 0, "慢一点", undefined],
  ]);
  const job = { id: "j", action: "draft", status: "running", version: 3, progress: 40, applied_at: null, error: "" };
  await draw({ jobs: [job as GenerationJob] });
  expect([button("AI 起草当前章节").disabled, one("[role=progressbar]").getAttribute("aria-valuenow")]).toEqual([
    true,
    "40",
  ]);
  await draw({ jobs: [{ ...job, status: "succeeded" } as GenerationJob] });
  expect(button("AI 起草当前章节").disabled).toBe(true);
  await press("暂存候选，继续制作");
  expect(button("AI 起草当前章节").disabled).toBe(false);
});
