import type { Bond, Book, Character, Draft, SiteConfig, StoryNode } from "../../contract/library";
import { isRecord } from "../../contract/loose-values";
import { pictureTypes } from "../../contract/media-path";
import { holdFocus, openDialog, whileResting } from "../../kit/dialogs";
import { failureText, showStatus } from "../../kit/failures";
import { hasLines } from "../../kit/form-fields";
import { icon } from "../../kit/icons";
import { lastChosen } from "../../kit/last-chosen";
import { fill, html, type Markup, runActs } from "../../kit/markup";
import { needPicture } from "../../kit/need-picture";
import type { PageContext } from "../../kit/page-context";
import { systemVoices } from "../../kit/system-voices";
import { redraw } from "../../kit/world-redraw";
import { bookArt, button } from "../../kit/world-ui";
import { countChange } from "../../service/replica-studio-drafts";
import { noteRelease, publishEdition } from "../../service/replica-studio-publish";
import { nextVersion, portableWorld, readAsset } from "../../story/author-model";
import { oversized } from "../../story/author-rules";
import { isCharacterCard } from "../../story/book-kind";
import { importCardConfig, newCard } from "../../story/character-card";
import { withEmbeddedMedia } from "../../story/embedded-media";
import { isSameJson } from "../../story/media-json";
import { packWorld, publicWorld, validateWorld } from "../../story/package-world";
import { aboutPerson } from "../../story/people";
import { fileName } from "../../story/plain-text";
import { followCover, MAX_CONFIG_LENGTH, storySettings } from "../../story/site-config-draft";
import { websiteConfig } from "../../story/site-config-export";
import { openingOf, stamp } from "../../story/world-engine";
import { speech } from "./bond-options";

const AUTOSAVE_MS = 300;
const LONGEST_LINE = 250;

const leadOf = (book: Book): Character => {
  const [lead] = book.characters;
  if (!lead) throw new Error("这张角色卡里没有角色。");
  return lead;
};
const greetingOf = (book: Book): StoryNode => {
  const opening = openingOf(book);
  if (!opening) throw new Error("这张角色卡没有开场。");
  return opening;
};

/** Opens the card made from somebody; without one, it is made first. `shared` goes into a new card. */
export async function openBondCard(ctx: PageContext, bond: Bond, onClose: () => void, shared = ""): Promise<void> {
  const { db, writes } = ctx;
  const known = db.drafts.find(({ id, book }) => id === bond.cardDraftId && isCharacterCard(book));
  if (known) return editCard(ctx, known, onClose);
  const draft = cardOf(bond, shared);
  await writes.turn(async writes => {
    await writes.insert(db.drafts, draft);
    await writes.change(bond, { cardDraftId: draft.id });
  });
  editCard(ctx, draft, onClose);
}

export function cardOf({ character, title, avatar }: Bond, shared: string): Draft {
  const draft = newCard();
  const { book } = draft;
  const description = aboutPerson(character) || `来自《${title}》的人物。`;
  const portrait = avatar || character.avatar;
  Object.assign(book, {
    title: `${character.name} · 角色卡`,
    summary: description,
    ...(portrait && { cover: portrait }),
  });
  book.narration = { ...book.narration, style: description };
  Object.assign(leadOf(book), {
    name: character.name,
    description,
    shared,
    voiceURI: character.voiceURI ?? "",
    ...(portrait && { avatar: portrait }),
  });
  greetingOf(book).text = "「你好，又见面了。」";
  return draft;
}

interface CardField {
  key: string;
  label: string;
  /** A sheet in the hand of whoever writes the card, or in the face in which it will be read. */
  sheet?: "hand" | "book";
  isWide?: boolean;
  read(book: Book): string | undefined;
  write(book: Book, value: string): void;
}

const fields: CardField[] = [
  { key: "title", label: "角色卡名称", read: book => book.title, write: (book, value) => void (book.title = value) },
  {
    key: "name",
    label: "角色姓名",
    read: book => leadOf(book).name,
    write: (book, value) => void (leadOf(book).name = value),
  },
  { key: "author", label: "作者", read: book => book.author, write: (book, value) => void (book.author = value) },
  {
    key: "identity",
    label: "玩家身份",
    read: book => book.playerIdentity,
    write: (book, value) => void (book.playerIdentity = value),
  },
  {
    key: "summary",
    label: "角色简介",
    isWide: true,
    read: book => book.summary,
    write: (book, value) => void (book.summary = value),
  },
  {
    key: "persona",
    label: "角色设定",
    sheet: "hand",
    read: book => leadOf(book).description,
    write(book, value) {
      leadOf(book).description = value;
      // The narrator is told the style.
      book.narration = { ...book.narration, style: value };
    },
  },
  {
    key: "greeting",
    label: "开场白",
    sheet: "book",
    read: book => greetingOf(book).text,
    write: (book, value) => void (greetingOf(book).text = value),
  },
  {
    key: "memory",
    label: "初遇记忆",
    isWide: true,
    read: book => leadOf(book).shared,
    write: (book, value) => void (leadOf(book).shared = value),
  },
  {
    key: "suggestions",
    label: "建议提问（每行一条）",
    sheet: "hand",
    read: book => book.suggestedActions?.join("\n"),
    write(book, value) {
      const lines = value.split("\n").map(line => line.trim());
      book.suggestedActions = lines.filter(Boolean);
    },
  },
];

function fieldMarkup({ key, label, sheet, isWide, read }: CardField, book: Book): Markup {
  const value = read(book) ?? "";
  const input =
    sheet || hasLines(value)
      ? html`<textarea class="ui-sheet ${sheet !== "hand" && "book"}" name="${key}" rows="3" translate="no">${value}</textarea>`
      : html`<input name="${key}" maxlength="${LONGEST_LINE}" value="${value}" translate="no">`;
  return html`<label class="ui-field ${(isWide || sheet) && "all"}"><span>${label}</span>${input}</label>`;
}

function editCard(ctx: PageContext, draft: Draft, onClose: () => void): void {
  /** Another window can put its own book into the draft. */
  let { book } = draft;
  const tools = [
    button("site", "导出网站配置", "", "text"),
    button("world", "导出世界书", "", "text"),
    button("publish", "发布到角色卡库", "", "primary"),
  ];
  const box = openDialog(html`
    <dialog class="l-dialog bd-card" aria-labelledby="card-title" tabindex="-1">
      <header>
        <h2 id="card-title">制作角色卡</h2>
        <button type="button" class="l-close" data-close aria-label="关闭">${icon("x", 18)}</button>
      </header>
      <div class="dlg-body">
        <div class="bd-fields">${fields.map(field => fieldMarkup(field, book))}</div>
        <div class="bd-cardface">
          <div class="bd-face"></div>
          <label class="wr-btn small">头像与封面<input type="file" class="ui-hidden" accept="${pictureTypes.join()}"></label>
          <label class="ui-field"><span>朗读音色</span><select name="voice" translate="no"></select></label>
          ${button("try", "试听开场白", "", "small")}
        </div>
      </div>
      <footer><p class="l-muted" role="status"></p>${tools}</footer>
    </dialog>`);
  const status = box.querySelector("[role=status]") as HTMLElement;
  const face = box.querySelector(".bd-face") as HTMLElement;
  const voices = box.querySelector("select") as HTMLSelectElement;
  const say = (text: string, isFailure?: boolean) => showStatus(status, text, isFailure);
  let changes = 0;
  let timer: number | undefined;
  /** The studio's record, in which the changes since the last save have been counted. */
  let counted: Draft["replicaStudio"];

  const showFace = () =>
    fill(face, html`${bookArt(book)}<h3 class="bd-slip" translate="no"><span>${leadOf(book).name}</span></h3>`);

  /** Only the save that began after the last change may call the draft saved. */
  async function save(): Promise<void> {
    clearTimeout(timer);
    const saved = changes;
    counted = undefined;
    try {
      needDraft();
      await ctx.save(ctx.db.drafts);
      if (saved === changes) say("草稿已保存");
    } catch (error) {
      say(failureText(error), true);
    }
  }

  function needDraft(): void {
    if (!ctx.db.drafts.includes(draft)) throw new Error("作品不存在或已删除。");
  }

  /** What stands in the other fields gives way to what another window has stored. */
  function meetNewBook(typed?: string): void {
    if (draft.book === book) return;
    book = draft.book;
    for (const { key, read } of fields) {
      const input = box.querySelector<HTMLInputElement>(`[name=${key}]`);
      if (input && key !== typed) input.value = read(book) ?? "";
    }
    listVoices();
    showFace();
  }

  /** `settings` are those of the studio that say the same as what has changed. */
  function changed(settings: SiteConfig = {}): void {
    const { siteConfig } = book;
    // A configuration that has been read is known by its identity.
    if (isRecord(siteConfig))
      book.siteConfig = {
        ...siteConfig,
        ...storySettings(book),
        pre_prompt: leadOf(book).description,
        ...settings,
      };
    changes++;
    draft.updatedAt = stamp();
    noteRelease(ctx.db, draft);
    counted = countChange(draft, counted);
    say("正在保存…");
    clearTimeout(timer);
    timer = window.setTimeout(() => void save(), AUTOSAVE_MS);
  }

  async function choosePicture(input: HTMLInputElement): Promise<void> {
    const [file] = input.files ?? [];
    if (!file) return;
    input.value = "";
    try {
      if (!file.type.startsWith("image/")) throw new Error("请选择头像图片。");
      const asset = await lastChosen(`${draft.id}.cover`, needPicture(file).then(readAsset), () => draft.book.cover);
      if (!asset) return;
      const { data } = asset;
      meetNewBook();
      const { cover } = book;
      book.cover = data;
      followCover(book, cover);
      leadOf(book).avatar = data;
      showFace();
      changed({ char_avatar: data });
    } catch (error) {
      say(failureText(error), true);
    }
  }

  /** A tool saves the draft first, and says how it went. */
  async function use(work: () => Promise<string>): Promise<void> {
    const giveBack = holdFocus();
    const buttons = [...box.querySelectorAll<HTMLButtonElement>("[data-act]")];
    for (const one of buttons) one.disabled = true;
    clearTimeout(timer);
    changes++;
    try {
      needDraft();
      meetNewBook();
      await ctx.save(ctx.db.drafts);
      say(await work());
    } catch (error) {
      say(failureText(error), true);
    } finally {
      for (const one of buttons) one.disabled = false;
      giveBack();
    }
  }

  runActs(ctx, box, {
    try(_id, button) {
      const { text } = greetingOf(book);
      try {
        if (!text.trim()) throw new Error("先填写开场白。");
        speech(ctx, button, text, leadOf(book).voiceURI);
      } catch (error) {
        say(failureText(error), true);
      }
    },
    site: () => use(() => exportConfig(ctx, draft, book)),
    world: () => use(() => exportWorld(ctx, book)),
    publish: () => use(() => publish(ctx, draft, book)),
  });

  box.addEventListener("input", ({ target }) => {
    const { name, value } = target as HTMLInputElement;
    const field = fields.find(({ key }) => key === name);
    if (!field) return;
    meetNewBook(name);
    field.write(book, value);
    if (name === "name") showFace();
    changed();
  });
  box.addEventListener("change", ({ target }) => {
    if (target === voices) {
      const { value } = voices;
      meetNewBook();
      voices.value = value;
      leadOf(book).voiceURI = voices.value;
      changed({ char_voice_id: voices.value });
    } else if ((target as HTMLInputElement).type === "file") void choosePicture(target as HTMLInputElement);
  });
  const listVoices = () => fill(voices, voiceOptions(leadOf(book).voiceURI));
  const listening = new AbortController();
  addEventListener("focus", () => meetNewBook(), { signal: listening.signal });
  globalThis.speechSynthesis?.addEventListener("voiceschanged", listVoices, { signal: listening.signal });
  box.addEventListener("close", () => {
    listening.abort();
    void save();
    onClose();
  });
  listVoices();
  showFace();
}

async function exportWorld({ api, db }: PageContext, book: Book): Promise<string> {
  const text = await packWorld(await portableWorld(edition(db.books, book).world));
  const isSaved = await api.saveText({ name: `${fileName(book.title)}.ltworld`, text, extensions: ["ltworld"] });
  return isSaved ? "角色世界书已导出" : "";
}

async function exportConfig({ api }: PageContext, draft: Draft, { title }: Book): Promise<string> {
  const text = JSON.stringify(await withEmbeddedMedia(cardConfig(draft)), null, 2);
  const isSaved = await api.saveText({ name: `${fileName(title)}.json`, text, extensions: ["json"] });
  if (!isSaved) return "";
  return text.length > MAX_CONFIG_LENGTH
    ? "已导出，但配置超过 32 MiB，导入时会被拒绝。请换用较小的图片，或导出世界书。"
    : "网站角色卡配置已导出";
}

async function publish(ctx: PageContext, draft: Draft, book: Book): Promise<string> {
  const { world, isOnShelf } = edition(ctx.db.books, book);
  await publishEdition(ctx, draft, world);
  book.version = world.version;
  await ctx.save(draft, "book");
  return isOnShelf ? "这个版本已在角色卡库中。" : "已发布到vozi → 角色卡库。";
}

function voiceOptions(chosen = ""): Markup {
  const options: [uri: string, label: string][] = [["", "系统默认"]];
  for (const { voiceURI, name, lang } of systemVoices()) options.push([voiceURI, `${name} · ${lang}`]);
  // A card from another machine may name a voice that isn't here.
  if (!options.some(([uri]) => uri === chosen)) options.push([chosen, chosen]);
  return html`${options.map(
    ([uri, label]) => html`<option value="${uri}" ${uri === chosen && "selected"}>${label}</option>`,
  )}`;
}

/** The card as others get it: the edition on the shelf that is the same, or a new one under a free version. */
export function edition(books: Book[], card: Book): { world: Book; isOnShelf: boolean } {
  const lead = leadOf(card);
  if (![lead.name, lead.description, greetingOf(card).text].every(text => text?.trim()))
    throw new Error("请填写角色姓名、角色设定和开场白。");
  const world = publicWorld(card);
  const editions = books.filter(({ id }) => id === card.id);
  const same = editions.find(one => isSameJson(publicWorld(one), world));
  if (same) return { world: same, isOnShelf: true };
  const taken = new Set(editions.map(({ version }) => String(version)));
  while (taken.has(String(world.version))) world.version = nextVersion(world.version);
  const [error] = [...oversized(world), ...validateWorld(world).errors];
  if (error) throw new Error(error);
  return { world, isOnShelf: false };
}

/** The card as the web studio writes one. */
export function cardConfig(draft: Draft): object {
  const lead = leadOf(draft.book);
  const file = websiteConfig(draft);
  file.config.char_voice_id ??= lead.voiceURI;
  return {
    ...file,
    mode: "chat",
    char_card: true,
    char_name: lead.name,
    char_avatar: lead.avatar || file.cover,
    initial_memory: lead.shared ?? "",
  };
}

/** The part of the authors' page where cards are made. That page calls this whenever it draws itself. */
export function mountCharacterStudio(ctx: PageContext, host: HTMLElement): void {
  const { db, writes } = ctx;
  const isThere = host.hasChildNodes();
  const draw = () =>
    redraw(
      host,
      html`<section class="bd-studio">
        <div class="ui-section"><h2>角色卡创作</h2></div>
        <p class="l-muted">设定人物、问候语与音色，发布到vozi的角色卡库。</p>
        <div class="ui-actions">${button("import-card", "导入角色卡配置", "", "text")}${button("new-card", "制作角色卡", "", "small")}</div>
        <div class="l-list">${db.drafts
          .filter(({ book }) => isCharacterCard(book))
          .map(
            ({ id, book }) =>
              html`<button type="button" class="l-choice" data-key="${id}" data-act="edit-card" data-id="${id}"><span><span translate="no">${book.title}</span> · <span>编辑角色卡</span></span>${icon("arrow-right", 16)}</button>`,
          )}</div>
      </section>`,
    );
  const edit = (draft: Draft) => editCard(ctx, draft, draw);
  const add = async (draft: Draft) => edit(await writes.insert(db.drafts, draft));
  draw();
  if (isThere) return;
  runActs(ctx, host, {
    "edit-card"(id) {
      const draft = db.drafts.find(one => one.id === id);
      if (draft) edit(draft);
    },
    "new-card": (_id, target) => whileResting(target as HTMLButtonElement, () => add(newCard())),
    async "import-card"() {
      const file = await ctx.api.openText({ extensions: ["json"] });
      if (file) await add(importCardConfig(file.text));
    },
  });
}
