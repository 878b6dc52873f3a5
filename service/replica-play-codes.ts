import { cloneTree } from "../contract/clone-tree";
import { compactJson } from "../contract/compact-json";
import { mediumType } from "../contract/guest";
import type { ArchiveItem, Book, Character, Checkpoint, IdentityValue, Save, Turn } from "../contract/library";
import { type Fields, fieldsOf, isFlagValue, isRecord, recordsOf, textOf } from "../contract/loose-values";
import { type ConversationCode, LONGEST_NAME, type TranscriptPreview } from "../contract/play";
import { withEmbeddedMedia } from "../story/embedded-media";
import { parseJsonFile } from "../story/json-file";
import { base64Decoder, encodeBase64 } from "../story/media-bytes";
import { offlineRetelling } from "../story/offline-retell";
import { startOf } from "../story/plain-text";
import { manualMemory } from "../story/replica-memory";
import { actionMeant } from "../story/reply-parts";
import { siteConfig } from "../story/site-story";
import { stamp, uid, withOpeningFilled } from "../story/world-engine";
import { isGenerated, latestTurn } from "../story/world-scene";
import type { Transcript, TranscriptTurn } from "./conversation-txt";
import { readMedia } from "./replica-message-media";
import { localMedia, messageRows, replyText, sentText, statementOf, validBookId, webId } from "./replica-play-data";
import { filledOpening, freshSave, greetingsOf } from "./replica-play-saves";
import type { ServiceContext } from "./service-request";

const MOST_CHARACTERS = 24_000_000;
const MOST_MESSAGES = 30_000;

/** A conversation as a text that makes it again elsewhere. */
export const exportCode = async (save: Save): Promise<string> => (await writeCode(save)).code;

type Media = Pick<ServiceContext, "lengthOf" | "loadMedium">;

/** Pictures and sounds stay behind when the text would be too long. */
export async function writeCode(save: Save, { lengthOf, loadMedium }: Media = {}): Promise<ConversationCode> {
  const msgs = messageRows(save).map(({ query, answer, created_at }) => ({ query, answer, created_at }));
  if (msgs.length === 0) throw new Error("会话为空");
  const { version, identity, identityFields, checkpoints, replicaOpening, replicaMemory } = save;
  const localCharacters = await withEmbeddedMedia(save.localCharacters, loadMedium);
  const encode = (turns: Turn[]): string | undefined => {
    const ltxy = {
      version,
      identity,
      identityFields,
      turns,
      checkpoints,
      replicaOpening,
      localCharacters,
      replicaMemory,
    };
    const json = compactJson({ app: webId(save.book), name: save.name, msgs, ltxy });
    // No sign takes less than a byte, so the encoding is spared where it can't fit.
    if (codeLength(json.length) > MOST_CHARACTERS) return undefined;
    const bytes = new TextEncoder().encode(json);
    if (codeLength(bytes.length) > MOST_CHARACTERS) return undefined;
    return encodeBase64(bytes).replace(/=+$/, "").replaceAll("+", "-").replaceAll("/", "_");
  };
  // With many pictures the text would be larger than a text can be.
  const size = save.turns.flatMap(mediaOf).reduce((sum, url) => sum + (lengthOf?.(url) ?? url.length), 0);
  const whole = size < MOST_CHARACTERS && encode(await withEmbeddedMedia(save.turns, loadMedium));
  if (whole) return { code: whole };
  const code = encode(save.turns.map(withoutMedia));
  if (!code) throw new Error("这段会话太长，存档码放不下。请从较早的回合建立分支，再导出那个分支。");
  return { code, without_media: true };
}

/** How many characters a code of so many bytes has. */
const codeLength = (bytes: number): number => Math.ceil((bytes * 4) / 3);

const mediaOf = ({ replyMedia = [], replicaImages = [] }: Turn): string[] => [
  ...replyMedia.map(item => item.url),
  ...replicaImages,
];

function withoutMedia({ replyMedia: _, replicaImages, ...turn }: Turn): Turn {
  return { ...turn, ...(replicaImages && { replicaImages: replicaImages.filter(url => !mediumType(url)) }) };
}

/** Makes a new save of a code. The same edition of the book gets every turn as it was, another one their texts. */
export function importCode(book: Book, code: unknown): Save {
  if (typeof code !== "string" || code.length > MOST_CHARACTERS) throw new Error("存档码无效或过大");
  const { app, name, msgs, ltxy } = decode(code);
  const isFitting = Array.isArray(msgs) && msgs.length > 0 && msgs.length <= MOST_MESSAGES;
  if (!isFitting || !validBookId(book, textOf(app))) throw new Error("存档所属作品或消息内容不匹配。");
  // A conversation that has travelled before says so once.
  const original = textOf(name).replace(/(?: · 读档)+$/, "");
  const save = freshSave(book, `${startOf(original || "读档", LONGEST_NAME)}${COPY}`);
  const isSameEdition = isRecord(ltxy) && textOf(ltxy.version) === String(book.version);
  if (isSameEdition && Array.isArray(ltxy.turns) && ltxy.turns.length > 0) restore(save, ltxy, ltxy.turns);
  else {
    rebuild(save, msgs);
    dropChoices(latestTurn(save), isRecord(ltxy) ? recordsOf(ltxy.turns).at(-1)?.text : undefined);
  }
  save.replicaIntro = true;
  return save;
}

/** Under the last reply stand the choices of the other edition, and this one adds its own. */
function dropChoices(turn: Turn, told: unknown): void {
  if (isText(told) && told && turn.text.startsWith(`${told}\n\n1. `)) turn.text = told;
}

const INVALID = "存档码无效";

function decode(code: string): Fields {
  try {
    const text = plainBase64(code);
    let end = text.length;
    while (text[end - 1] === "=") end--;
    const bytes = base64Decoder()(text.slice(0, end).padEnd(Math.ceil(end / 4) * 4, "="));
    return fieldsOf(parseJsonFile(new TextDecoder().decode(bytes), INVALID));
  } catch (cause) {
    throw new Error(INVALID, { cause });
  }
}

const [DASH = 0, PLUS = 0, LOW_LINE = 0, SLASH = 0] = Array.from("-+_/", sign => sign.charCodeAt(0));

/** Without blanks, in the usual letters. Replacing them in the text takes seconds where millions of them stand apart. */
function plainBase64(code: string): string {
  const letters = new Uint8Array(code.length);
  let length = 0;
  for (let place = 0; place < code.length; place++) {
    const letter = code.charCodeAt(place);
    if (letter === 32 || (letter > 8 && letter < 14) || (letter > 127 && /\s/.test(code.charAt(place)))) continue;
    // What is beyond these letters is no code, and mustn't become one by being cut to a byte.
    letters[length++] = letter === DASH ? PLUS : letter === LOW_LINE ? SLASH : Math.min(letter, 255);
  }
  return new TextDecoder("latin1").decode(letters.subarray(0, length));
}

function restore(save: Save, saved: Fields, turns: unknown[]): void {
  const opening = save.turns;
  save.turns = turns.map(readTurn).map((turn, at, all) => {
    if (isShownAction(save.book, turn)) return turn;
    return { ...turn, action: actionMeant(turn.replicaQuery ?? "", all[at - 1]?.text ?? "") };
  });
  const chapters = new Map(save.book.nodes.map(({ id, title }) => [id, title]));
  const turnIds = new Set(save.turns.map(({ id }) => id));
  if (turnIds.size < turns.length) throw new Error(INCOMPLETE);
  for (const turn of save.turns) {
    if (!chapters.has(turn.nodeId)) throw new Error(INCOMPLETE);
    turn.title = chapters.get(turn.nodeId) ?? "";
  }
  save.identity = textOf(saved.identity) || "旅人";
  save.identityFields = recordsOf(saved.identityFields).flatMap(({ id, label, value }): IdentityValue[] =>
    isText(label) && isText(value) ? [{ ...(isText(id) && { id }), label, value }] : [],
  );
  if (isText(saved.replicaOpening)) save.replicaOpening = saved.replicaOpening;
  else delete save.replicaOpening;
  const own = booksOwnTexts({ ...save, turns: opening });
  const [first] = save.turns;
  // What stands behind the opening that the player sees only the model would read.
  if (first && !first.replicaHideAnswer && save.replicaOpening !== undefined && !own.has(first.text)) {
    first.text = save.replicaOpening || statementOf(save);
    save.turns = withOpeningFilled(save);
  }
  // Nobody knows who wrote the rest, so the page says that a model did.
  for (const turn of save.turns) if (!own.has(turn.text) && !isGenerated(turn)) turn.replicaRefreshStatus = "generated";
  save.checkpoints = recordsOf(saved.checkpoints).flatMap(({ id, turnId, name }): Checkpoint[] =>
    isId(id) && isText(turnId) && turnIds.has(turnId) && isText(name) ? [{ id, turnId, name }] : [],
  );
  const portraits = new Set(save.book.characters.map(({ avatar }) => avatar));
  save.localCharacters = recordsOf(saved.localCharacters).flatMap(given => readCharacter(given, portraits));
  if (isRecord(saved.replicaMemory)) save.replicaMemory = manualMemory(save, saved.replicaMemory);
}

function booksOwnTexts(begun: Save): Set<string | null> {
  const { book, turns } = begun;
  const passages = book.nodes.flatMap(node => [node.text, offlineRetelling(book, node, node.text)]);
  // The story may have begun in another scene than this new copy.
  const beginnings = [...book.nodes.map(node => node.text), ...greetingsOf(book)];
  const openings = [...turns, ...beginnings.map(text => ({ ...latestTurn(begun), text }))];
  return new Set([
    ...passages,
    ...openings.flatMap(turn => withOpeningFilled({ ...begun, turns: [turn] })).map(({ text }) => text),
    ...openings.map(({ text }) => filledOpening(begun, text)),
  ]);
}

/** The player's own words, or what the book puts in their place: a choice, or what a command stands for. */
const isShownAction = (book: Book, { action, replicaQuery }: Turn): boolean =>
  replicaQuery === undefined ||
  action === replicaQuery ||
  book.nodes.some(node => node.choices?.some(({ label }) => label === action)) ||
  !!siteConfig(book)?.quick_commands?.some(({ content }) => content === action);

const INCOMPLETE = "存档回合不完整。";

const isText = (value: unknown): value is string => typeof value === "string";
/** Half a sign can stand in no address, and every message has one. */
const isId = (value: unknown): value is string => isText(value) && value !== "" && value.isWellFormed();

const kinds: readonly Turn["kind"][] = ["story", "model", "handwritten", "manual", "import", "pending"];
const statuses = ["generated", "same_result", "authored_variant", "authored_restored", "authored_unchanged"] as const;
const textNames = [
  "replicaQuery",
  "replicaIdentity",
  "replicaModel",
  "replicaRequest",
  "replicaRefreshRequest",
] as const;
const markNames = [
  "truncated",
  "replicaEditedQuery",
  "replicaEditedAnswer",
  "replicaHideQuery",
  "replicaHideAnswer",
  "replicaExactTranscript",
] as const;

/** One wrong member would break the conversation for good, so only what is known and well formed comes in. */
function readTurn(value: unknown): Turn {
  const given = fieldsOf(value);
  const { id, nodeId, title, action, text, flags, encounters, createdAt } = given;
  const areTexts = [nodeId, title, action, text, createdAt].every(isText);
  if (!isId(id) || !areTexts || !isRecord(flags) || !Array.isArray(encounters) || !encounters.every(isText))
    throw new Error(INCOMPLETE);
  const turn: Turn = {
    id,
    nodeId: textOf(nodeId),
    title: textOf(title),
    action: textOf(action),
    text: textOf(text),
    flags: Object.fromEntries(Object.entries(flags).filter(([, flag]) => isFlagValue(flag))) as Turn["flags"],
    encounters,
    kind: kinds.find(kind => kind === given.kind) ?? "import",
    createdAt: textOf(createdAt),
  };
  for (const name of textNames) if (isText(given[name])) turn[name] = given[name];
  for (const name of markNames) if (typeof given[name] === "boolean") turn[name] = given[name];
  // The model would read what the player can't see.
  if (turn.replicaHideQuery) turn.action = turn.replicaQuery = "";
  if (turn.replicaHideAnswer) turn.text = "";
  const status = statuses.find(one => one === given.replicaRefreshStatus);
  if (status) turn.replicaRefreshStatus = status;
  if (given.relationshipTracking === false) turn.relationshipTracking = false;
  if (isRecord(given.replicaInputs))
    turn.replicaInputs = Object.fromEntries(
      Object.entries(given.replicaInputs).filter((input): input is [string, string] => isText(input[1])),
    );
  if (Array.isArray(given.replicaImages))
    turn.replicaImages = given.replicaImages.map(localMedia).filter(Boolean).slice(0, 4);
  if (given.replicaHits)
    turn.replicaHits = recordsOf(given.replicaHits).map(({ name, content }) => ({
      name: textOf(name),
      content: textOf(content),
    }));
  if (given.relationshipEvents)
    turn.relationshipEvents = recordsOf(given.relationshipEvents).map(event => ({
      source: textOf(event.source),
      target: textOf(event.target),
      label: textOf(event.label),
      evidence: textOf(event.evidence),
      storyTime: textOf(event.storyTime),
    }));
  if (given.replyMedia) turn.replyMedia = readMedia(given.replyMedia);
  return turn;
}

const characterNames = ["description", "shared", "identity", "hidden", "voiceURI"] as const;

/** A person whose portrait comes with the code, or is one of the book's. */
function readCharacter(given: Fields, portraits: ReadonlySet<unknown>): Character[] {
  const { id, name, avatar, aliases } = given;
  if (!isId(id) || !isText(name)) return [];
  const character: Character = { id, name };
  for (const member of characterNames) if (isText(given[member])) character[member] = given[member];
  const isThere = portraits.has(avatar) || localMedia(avatar).startsWith("data:");
  if (isText(avatar) && isThere) character.avatar = avatar;
  if (Array.isArray(aliases)) character.aliases = aliases.filter(isText);
  return [character];
}

/** Tells the turns again from the messages, all of them where the new save begins. */
function rebuild(save: Save, msgs: unknown[]): void {
  save.replicaOpening = "";
  let waiting = "";
  for (const message of msgs) {
    const { query, answer, created_at }: Fields = isRecord(message) ? message : { query: 0 };
    if (![query, answer].every(side => side === undefined || side === null || isText(side)))
      throw new Error("存档消息无效");
    const time = new Date(Number(created_at ?? Number.NaN) * 1000);
    const createdAt = Number.isNaN(time.getTime()) ? save.createdAt : time.toISOString();
    if (query) {
      if (waiting) appendImportedTurn(save, waiting, "", createdAt);
      waiting = textOf(query);
    }
    if (!answer) continue;
    appendImportedTurn(save, waiting, textOf(answer), createdAt);
    waiting = "";
  }
  if (waiting) appendImportedTurn(save, waiting, "", new Date(0).toISOString());
}

function appendImportedTurn(save: Save, action: string, text: string, createdAt: string, isExact = false): void {
  const [opening, ...imported] = save.turns;
  if (!opening) return;
  // It may have brought a beginning of its own, and another one may have been drawn for the save.
  if (imported.length === 0) opening.text = action && filledOpening(save, opening.text);
  save.turns.push({
    ...cloneTree(opening),
    id: uid(),
    text,
    action,
    kind: "import",
    encounters: [],
    createdAt,
    ...(isExact && { replicaExactTranscript: true }),
  });
}

/** What the player wrote and read, turn by turn. */
export const transcriptTurns = (save: Save): TranscriptTurn[] =>
  save.turns
    .map((turn, index) => ({
      query: turn.replicaHideQuery ? "" : sentText(turn),
      answer: turn.replicaHideAnswer ? "" : replyText(save, index),
    }))
    .filter(({ query, answer }) => query || answer);

export function importTranscript(book: Book, name: string, turns: TranscriptTurn[]): Save {
  const save = freshSave(book, name);
  save.replicaOpening = "";
  save.replicaIntro = true;
  for (const { query, answer } of turns) appendImportedTurn(save, query, answer, save.createdAt, true);
  return save;
}

const COPY = " · 读档";

/** A new save of an archived conversation, with all that it had. */
export function restoreArchive(book: Book, { title, snapshot, messages }: ArchiveItem): Save {
  if (!snapshot) return importTranscript(book, title + COPY, pairMessages(recordsOf(messages)));
  const now = stamp();
  const save = {
    ...cloneTree(snapshot),
    id: uid(),
    name: title + COPY,
    createdAt: now,
    updatedAt: now,
    archived: false,
  };
  delete save.replicaDeleted;
  delete save.replicaTxtImport;
  delete save.replicaArchiveImport;
  return save;
}

function pairMessages(messages: Fields[]): TranscriptTurn[] {
  const turns: TranscriptTurn[] = [];
  for (const message of messages) {
    const [query, answer] = [textOf(message.query), textOf(message.answer)];
    if (query) turns.push({ query, answer: "" });
    const last = turns.at(-1);
    if (answer && last && !last.answer) last.answer = answer;
    else if (answer) turns.push({ query: "", answer });
  }
  if (turns.length === 0) throw new Error("旧存档没有可恢复的消息。");
  return turns;
}

/** What a text would bring in. Nothing is stored. */
export function previewTranscript({ turns, incomplete }: Transcript): TranscriptPreview {
  const { query = "", answer = "" } = turns[0] ?? {};
  return {
    count: turns.length,
    partial: incomplete.length,
    warnings: incomplete.slice(0, 8),
    first: { query: startOf(query, 180), answer: startOf(answer, 180) },
  };
}

export function importTxt(book: Book, { turns, incomplete }: Transcript, data: Fields): Save {
  if (incomplete.length > 0 && data.confirm_partial !== true) throw new Error("存在不完整回合，请先预览并确认。");
  const name = isText(data.name) ? data.name.trim() : "";
  if (!name || name.length > LONGEST_NAME) throw new Error(`请填写不超过 ${LONGEST_NAME} 字的新会话名称。`);
  const save = importTranscript(book, name, turns);
  if (data.request_id !== undefined) save.replicaTxtImport = readRequestId(data.request_id, "导入请求标识无效。");
  return save;
}

export function readRequestId(id: unknown, refusal: string): string {
  if (!isText(id) || !/^[\w-]{1,80}$/.test(id)) throw new Error(refusal);
  return id;
}
