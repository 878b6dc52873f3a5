// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { useLanguage } from "../languages/use-language";
import { useLanguageChoice } from "./language-picker";
import { createScreen, type Later, later } from "./rendering";

vi.mock("../languages/use-language");

function Picker() {
  const { chosen, choose, change } = useLanguageChoice();
  return (
    <>
      {chosen}
      {change.failure}
      {["de", "fr"].map(lang => (
        <button key={lang} type="button" onClick={() => choose(lang)}>
          {lang}
        </button>
      ))}
    </>
  );
}

test("of two languages that are chosen quickly only the last one counts, and its failure is told", async () => {
  const asked: Later<void>[] = [];
  const setLang = () => {
    asked.push(later());
    return (asked.at(-1) as Later<void>).promise;
  };
  vi.mocked(useLanguage).mockReturnValue({ lang: "zh", dir: "ltr", setLang, t: key => key });
  const screen = createScreen();
  await screen.draw(<Picker />);
  await screen.press("de");
  await screen.press("fr");
  await screen.after(() => asked[0]?.fail(new Error("德语不可用。")));
  expect(screen.text()).toBe("frdefr");
  await screen.after(() => asked[1]?.fail(new Error("法语不可用。")));
  expect(screen.text()).toBe("zh法语不可用。defr");
  await screen.press("de");
  await screen.press("fr");
  // The last one may be the first to fail.
  await screen.after(() => asked[3]?.fail(new Error("法语不可用。")));
  await new Promise(done => setTimeout(done));
  await screen.after(() => asked[2]?.come());
  expect(screen.text()).toBe("zh法语不可用。defr");
});
