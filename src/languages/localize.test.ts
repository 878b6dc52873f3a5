// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test } from "vitest";
import { createLocalizer, type Localizer } from "./localize";

let page: Localizer;
beforeEach(() => {
  page = createLocalizer();
});
afterEach(() => page.localize("zh"));

/** Whatever the observer does about the last change is done afterwards. */
const settled = () => new Promise(done => setTimeout(done));

const texts: [name: string, before: string, english: string][] = [
  ["a control, with its blanks", "<button>  保存 </button>", "<button>  Save </button>"],
  [
    "text inside of a control",
    "<label><span>设置</span><input></label>",
    "<label><span>Settings</span><input></label>",
  ],
  ["text of a page", "<p>设置</p>", "<p>设置</p>"],
  ["a note", '<p class="s-note">设置</p>', '<p class="s-note">Settings</p>'],
  [
    "a path of classes",
    '<div class="la-page-head"><p>设置</p></div>',
    '<div class="la-page-head"><p>Settings</p></div>',
  ],
  ["a longer text", "<button>保存《设置》</button>", "<button>保存《设置》</button>"],
  ["a name", '<h2 translate="no">设置</h2>', '<h2 translate="no">设置</h2>'],
  [
    "a control among names",
    '<li translate="no" title="设置"><button title="设置">设置</button></li>',
    '<li translate="no" title="设置"><button title="设置">设置</button></li>',
  ],
  ["a story", '<div class="wr-prose"><h2>设置</h2></div>', '<div class="wr-prose"><h2>设置</h2></div>'],
  ["an editor", '<button contenteditable="true">设置</button>', '<button contenteditable="true">设置</button>'],
  ["a typed text", "<label><textarea>设置</textarea></label>", "<label><textarea>设置</textarea></label>"],
  ["attributes anywhere", '<i title="设置" aria-label="快速前往"></i>', '<i title="Settings" aria-label="Go to"></i>'],
  ["an attribute with a blank", '<input placeholder=" 设置">', '<input placeholder=" 设置">'],
  ["another attribute", '<input value="设置">', '<input value="设置">'],
  ["a label of the settings", "<label>书架范围</label>", "<label>Shelf collection</label>"],
  ["a label that only Eastern languages have", "<label>保存偏好</label>", "<label>保存偏好</label>"],
  [
    "the label that the tables leave out",
    "<button>系统的减少动态效果设置也会自动生效。</button>",
    "<button>System reduced-motion preferences are also respected.</button>",
  ],
];

test.each(texts)("English: %s", async (_name, before, english) => {
  document.body.innerHTML = before;
  await page.localize("en");
  expect(document.body.innerHTML).toBe(english);
  await page.localize("zh");
  expect(document.body.innerHTML).toBe(before);
});

test("every language starts from the Chinese text", async () => {
  document.body.innerHTML = '<button title="设置">设置</button>';
  const shown = [];
  for (const language of ["en", "fr", "de", "ja", "ko", "zh"]) {
    await page.localize(language);
    shown.push([document.body.textContent, document.querySelector("button")?.title, page.displayLabel("设置")]);
  }
  // A language that nobody has written shows the English labels.
  const words = ["Settings", "Paramètres", "Einstellungen", "設定", "Settings", "设置"];
  expect(shown).toEqual(words.map(word => [word, word, word]));
});

test("what the page adds or changes is translated, and nothing else is looked at again", async () => {
  document.body.innerHTML = '<button>保存</button><i title="关闭"></i><div class="wr-prose"></div>';
  await page.localize("en");
  const [button, mark, story] = document.body.children as unknown as [HTMLElement, HTMLElement, HTMLElement];
  mark.title = "设置";

  (button.firstChild as Text).data = "取消";
  button.insertAdjacentHTML("afterend", '<nav title="设置">设置</nav>');
  story.append("设置", document.createElement("button"));
  story.querySelector("button")?.append("设置");
  await settled();
  expect(button.textContent).toBe("Cancel");
  expect(document.querySelector("nav")?.outerHTML).toBe('<nav title="Settings">Settings</nav>');
  expect(story.textContent).toBe("设置设置");
  expect(mark.title).toBe("设置");

  (button.firstChild as Text).data = "第 3 回合";
  await page.localize("zh");
  expect(document.body.textContent).toBe("第 3 回合设置设置设置");
  button.append("保存");
  await settled();
  expect(button.textContent).toBe("第 3 回合保存");
});

test("the last of several quick choices wins", async () => {
  document.body.innerHTML = "<button>设置</button>";
  await Promise.all([page.localize("fr"), page.localize("de")]);
  expect(document.body.textContent).toBe("Einstellungen");
  const slow = page.localize("ja");
  void page.localize("zh");
  expect(document.body.textContent).toBe("设置");
  await slow;
  expect(document.body.textContent).toBe("设置");
});
