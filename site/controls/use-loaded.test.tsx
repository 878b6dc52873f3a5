// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { LostAnswer } from "../requests/site-api";
import { Arriving } from "./arriving";
import { createScreen, type Later, later } from "./rendering";
import { type Loaded, useLoaded } from "./use-loaded";

interface ListParts {
  owner: string | null;
  page?: number;
  keptAs?: string;
  everyMs?: number;
  ask(request: string): Promise<string>;
  onDraw(list: Loaded<string>): void;
}

function List({ owner, page = 1, everyMs, keptAs, ask, onDraw }: ListParts) {
  const list = useLoaded<string>(before => ask([owner, page, before].filter(Boolean).join(" ")), owner, {
    part: page,
    everyMs,
    keptAs,
  });
  onDraw(list);
  return <Arriving of={list}>{text => text}</Arriving>;
}

/** A list of somebody's, whose every request the test answers by hand. */
function openList({ everyMs, keptAs }: Pick<ListParts, "everyMs" | "keptAs"> = {}) {
  const asked: string[] = [];
  const answers: Later<string>[] = [];
  const screen = createScreen();
  let list!: Loaded<string>;
  const parts = {
    everyMs,
    keptAs,
    ask(request: string) {
      const answer = later<string>();
      asked.push(request);
      answers.push(answer);
      return answer.promise;
    },
    onDraw(drawn: Loaded<string>) {
      list = drawn;
    },
  };
  return {
    asked,
    text: screen.text,
    after: screen.after,
    press: screen.press,
    list: () => list,
    show: (owner: string | null, page?: number) => screen.draw(<List {...parts} owner={owner} page={page} />),
    leave: () => screen.draw(null),
    come: (at: number, text: string) => screen.after(() => answers[at]?.come(text)),
    fail: (at: number) => screen.after(() => answers[at]?.fail(new LostAnswer("/x", null))),
  };
}

const BROKEN = "网络连接中断，请恢复连接后重试。重试";

test("another person's list is gone at once, and a late answer for it is dropped", async () => {
  const page = openList();
  await page.show("阿满");
  expect(page.text()).toBe("加载中…");
  await page.come(0, "灯");
  await page.show("林苇");
  expect(page.text()).toBe("加载中…");
  await page.show("闻舟");
  await page.come(2, "船");
  await page.come(1, "雾");
  expect(page.text()).toBe("船");
  await page.show(null);
  expect([page.text(), page.asked.length]).toEqual(["", 3]);
});

test("a next page, a reload and a failure keep the old rows", async () => {
  const page = openList();
  await page.show("阿满", 1);
  await page.come(0, "一");
  await page.show("阿满", 2);
  expect([page.text(), page.list().isLoading]).toEqual(["一", true]);
  await page.fail(1);
  expect(page.text()).toBe(`${BROKEN}一`);
  await page.press("重试");
  await page.come(2, "二");
  expect(page.text()).toBe("二");

  // After an action, or when the reader comes back, nobody waits for it.
  await page.after(() => void page.list().reload());
  await page.fail(3);
  expect(page.text()).toBe("二");
  await page.after(() => dispatchEvent(new Event("focus")));
  await page.come(4, "二、三");
  expect(page.text()).toBe("二、三");
  expect(page.asked).toEqual(["阿满 1", "阿满 2 一", "阿满 2 一", "阿满 2 二", "阿满 2 二"]);
});

test("a page that the browser had put away is brought up to date on the way back", async () => {
  const page = openList();
  await page.show("阿满");
  await page.come(0, "一");
  await page.after(() => dispatchEvent(Object.assign(new Event("pageshow"), { persisted: true })));
  await page.come(1, "二");
  expect(page.text()).toBe("二");
});

test("what the reader waits for is told of, whichever request it was", async () => {
  const page = openList();
  await page.show("阿满", 1);
  await page.come(0, "一");
  await page.show("阿满", 2);
  await page.after(() => void page.list().reload());
  await page.fail(2);
  await page.come(1, "旧");
  expect(page.text()).toBe(`${BROKEN}一`);
});

test("a change shows at once, and isn't undone by an older answer", async () => {
  const page = openList();
  await page.show("阿满");
  await page.come(0, "一");
  await page.after(() => void page.list().reload());
  const { change } = page.list();
  await page.after(() => change(text => `${text}、二`));
  await page.come(1, "一");
  expect(page.text()).toBe("一、二");
  await page.come(2, "一、二、三");
  await page.show("林苇");
  await page.come(3, "雾");
  await page.after(() => change(text => `${text}、二`));
  expect(page.text()).toBe("雾");
});

test("nothing is asked once the page has gone", async () => {
  const page = openList();
  await page.show("阿满");
  const { reload } = page.list();
  await page.leave();
  await page.after(reload);
  await page.after(() => dispatchEvent(new Event("focus")));
  expect(page.asked).toHaveLength(1);
});

test("whoever comes back finds what was there, and then what is new", async () => {
  const page = openList({ keptAs: "list" });
  await page.show("阿满", 2);
  await page.come(0, "二");
  await page.leave();
  await page.show("阿满", 2);
  expect([page.text(), page.list().isLoading]).toEqual(["二", false]);
  await page.come(1, "二、三");
  expect(page.text()).toBe("二、三");
  await page.leave();
  await page.show("阿满", 1);
  expect([page.text(), page.list().isLoading]).toEqual(["二、三", true]);
});

test("a list that is asked for again and again waits for a slow answer", async () => {
  vi.useFakeTimers();
  const page = openList({ everyMs: 3000 });
  const pass = (ms: number) => page.after(() => vi.advanceTimersByTime(ms));
  await page.show("阿满");
  await pass(9000);
  expect(page.asked).toHaveLength(1);
  await page.come(0, "早");
  await pass(3000);
  await page.come(1, "早，阿满");
  expect(page.text()).toBe("早，阿满");

  // Nobody looks at it for a while.
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  await pass(9000);
  expect(page.asked).toHaveLength(2);
  hidden.mockRestore();
  await page.after(() => document.dispatchEvent(new Event("visibilitychange")));
  expect(page.asked).toHaveLength(3);

  // While the machine sleeps, no timer runs.
  await page.come(2, "晚安");
  vi.setSystemTime(Date.now() + 3000);
  await page.after(() => document.dispatchEvent(new Event("visibilitychange")));
  expect(page.asked).toHaveLength(4);
  vi.useRealTimers();
});
