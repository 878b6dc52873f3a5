// @vitest-environment happy-dom
import { MemoryRouter } from "react-router";
import { expect, test, vi } from "vitest";
import { pressOnce } from "../../kit/press-once";
import { LostAnswer, RequestFailure } from "../requests/site-api";
import { ActionButton } from "./action-button";
import { Outcome } from "./outcome";
import { createScreen, type Later, later } from "./rendering";
import { useAction, useTold } from "./use-action";
import { useWriting } from "./use-writing";

test("a button works once at a time, and says why it failed until it is pressed again", async () => {
  const screen = createScreen();
  const works = [later<void>(), later<void>(), later<void>()];
  let pressed = 0;
  await screen.draw(<ActionButton action={() => works[pressed++]?.promise ?? Promise.resolve()}>收藏</ActionButton>);
  await screen.press("收藏");
  await screen.after(() => document.querySelector("button")?.click());
  expect([pressed, screen.text()]).toEqual([1, "正在处理…"]);
  await screen.after(() => works[0]?.fail(new RequestFailure("积分不足。", 400)));
  expect(screen.text()).toBe("收藏积分不足。");
  await screen.press("收藏");
  expect(screen.text()).toBe("正在处理…");
  await screen.after(() => works[1]?.come());
  expect(screen.text()).toBe("收藏");
});

test("a double click begins something once, however soon it is done", async () => {
  pressOnce();
  const screen = createScreen();
  const exchange = vi.fn(async () => {});
  await screen.draw(<ActionButton action={exchange}>兑换</ActionButton>);
  for (const detail of [1, 2, 1])
    await screen.after(() => {
      for (const type of ["mousedown", "click"])
        document.querySelector("button")?.dispatchEvent(new MouseEvent(type, { bubbles: true, detail }));
    });
  expect(exchange).toHaveBeenCalledTimes(2);
});

function Rows({ work }: { work(name: string): Promise<string> }) {
  const remove = useAction(work);
  return (
    <>
      <Outcome of={remove} />
      {["灯", "船"].map(name => (
        <button type="button" key={name} onClick={() => void remove.run(name)}>
          {name}
        </button>
      ))}
    </>
  );
}

test("the buttons of a list share one action and one place for what came of it", async () => {
  const screen = createScreen();
  const done: [string, Later<string>][] = [];
  await screen.draw(
    <Rows
      work={name => {
        const answer = later<string>();
        done.push([name, answer]);
        return answer.promise;
      }}
    />,
  );
  // Both presses come before the page is drawn again.
  await screen.after(() => {
    for (const button of document.querySelectorAll("button")) button.click();
  });
  await screen.after(() => done[0]?.[1].come("已删除「灯」。"));
  expect([done.map(([name]) => name), screen.text()]).toEqual([["灯"], "已删除「灯」。灯船"]);
  await screen.press("船");
  await screen.after(() => done[1]?.[1].fail(new DOMException("The user aborted a request.", "AbortError")));
  expect(screen.text()).toBe("已取消灯船");
});

function Together({ works }: { works: Record<string, Promise<string>[]> }) {
  const told = useTold();
  const save = useAction(async () => works.存?.shift(), told);
  const remove = useAction(async () => works.删?.shift(), told);
  return (
    <>
      <Outcome of={told} />
      <ActionButton action={save}>存</ActionButton>
      <ActionButton action={remove}>删</ActionButton>
    </>
  );
}

test("actions that stand together tell what has come since one of them was last begun", async () => {
  const screen = createScreen();
  const [save, remove] = [later<string>(), later<string>()];
  await screen.draw(<Together works={{ 存: [Promise.resolve("已保存"), save.promise], 删: [remove.promise] }} />);
  await screen.press("存");
  expect(screen.text()).toBe("已保存存删");
  await screen.press("存");
  await screen.press("删");
  await screen.after(() => save.fail(new RequestFailure("不能保存。", 400)));
  await screen.after(() => remove.come("已删除"));
  expect(screen.text()).toBe("已删除不能保存。存删");
});

function Painting({ paint }: { paint(): Promise<string> }) {
  const told = useTold("painting");
  const action = useAction(paint, told);
  return (
    <>
      <Outcome of={told} />
      <ActionButton action={action}>画</ActionButton>
    </>
  );
}

test("what has come of an action while it wasn't on the page is told when it is there again", async () => {
  const screen = createScreen();
  const painting = later<string>();
  const drawn = <Painting paint={() => painting.promise} />;
  await screen.draw(drawn);
  await screen.press("画");
  await screen.draw(null);
  await screen.after(() => painting.fail(new RequestFailure("积分不足。", 400)));
  await screen.draw(drawn);
  expect(screen.text()).toBe("积分不足。画");
});

interface SentComment {
  text: string;
  images: string[];
  request_id: string;
}

function Comment({ send }: { send(fields: SentComment): Promise<unknown> }) {
  const { fields, write, sending } = useWriting({ text: "", images: [] as string[] }, send);
  return (
    <>
      <input value={fields.text} onInput={event => write({ text: event.currentTarget.value })} />
      <ActionButton action={sending}>发表</ActionButton>
      <Outcome of={sending} />
      <button type="button" onClick={() => write({ text: fields.text ? `${fields.text}！` : "好看", images: ["灯"] })}>
        写
      </button>
      <button type="button" onClick={() => void sending.run()}>
        说
      </button>
      <output>{JSON.stringify(fields)}</output>
    </>
  );
}

test("what was sent leaves the field, and comes back before later words when it couldn't be sent", async () => {
  const screen = createScreen();
  const answers: Later<void>[] = [];
  const sent: string[] = [];
  await screen.draw(
    <MemoryRouter initialEntries={["/app/1?q=a"]}>
      <Comment
        send={({ text }) => {
          sent.push(text);
          answers.push(later());
          return (answers.at(-1) as Later<void>).promise;
        }}
      />
    </MemoryRouter>,
  );
  const written = () => JSON.parse(document.querySelector("output")?.textContent ?? "");
  await screen.press("写");
  await screen.press("发表");
  expect(written()).toEqual({ text: "", images: [] });
  await screen.press("写");
  await screen.after(() => answers[0]?.fail(new RequestFailure("请先登录。", 401)));
  expect(written()).toEqual({ text: "好看\n好看", images: ["灯", "灯"] });
  expect(document.querySelector("a")?.getAttribute("href")).toBe("/auth?mode=login&returnTo=%2Fapp%2F1%3Fq%3Da");

  await screen.press("发表");
  await screen.press("写");
  await screen.after(() => answers[1]?.come());
  expect([written().text, sent]).toEqual(["好看", ["好看", "好看\n好看"]]);
});

test("what is said while something else is on its way comes after it, and back when that fails", async () => {
  const screen = createScreen();
  const answers: Later<void>[] = [];
  const sent: string[] = [];
  await screen.draw(
    <Comment
      send={({ text }) => {
        sent.push(text);
        answers.push(later());
        return (answers.at(-1) as Later<void>).promise;
      }}
    />,
  );
  const written = () => JSON.parse([...document.querySelectorAll("output")].at(-1)?.textContent ?? "").text;
  const say = async (times = 1) => {
    for (let time = 0; time < times; time++) await screen.press("写");
    await screen.press("说");
  };
  await say();
  await screen.press("说");
  await say(2);
  expect([written(), sent]).toEqual(["", ["好看"]]);
  await screen.after(() => answers[0]?.come());
  expect(sent).toEqual(["好看", "好看！"]);
  await say(3);
  await screen.press("写");
  // Not into the word that is just being composed.
  dispatchEvent(new Event("compositionstart"));
  await screen.after(() => answers[1]?.fail(new RequestFailure("请稍后再试。", 429)));
  expect(written()).toBe("好看");
  await screen.after(async () => {
    dispatchEvent(new Event("compositionend"));
    await new Promise(done => setTimeout(done));
  });
  expect([written(), sent.length]).toEqual(["好看！\n好看！！\n好看", 2]);
});

test("what comes back keeps its id as long as it is as it was, and what is said anew has another", async () => {
  const screen = createScreen();
  const ids: string[] = [];
  const answers = [false, false, true, true, false, true];
  await screen.draw(
    <Comment
      send={async ({ request_id }) => {
        ids.push(request_id);
        if (!answers[ids.length - 1]) throw new LostAnswer("", undefined);
      }}
    />,
  );
  const write = (text: string) => screen.write(text, "input");
  await write("早");
  await screen.press("说");
  await write("早！");
  await write("早");
  await screen.press("说");
  await screen.press("说");
  await write("早");
  await screen.press("说");
  await write("在吗");
  await screen.press("说");
  await write("在吗？");
  await screen.press("说");
  const [first] = ids;
  expect(ids.map(id => id === first)).toEqual([true, true, true, false, false, false]);
  expect(new Set(ids).size).toBe(4);
});
