import { type Fields, haveDistinctIds, isRecord, isRecords } from "./loose-values";

/**
 * The check that a library record passes before every write. It looks only at what the system relies on to open
 * and draw a library; every other field is stored as it is.
 */

const isText = (value: unknown): value is string => typeof value === "string";
const isId = (value: unknown): value is string => isText(value) && value !== "";
const isTexts = (value: unknown): value is string[] => Array.isArray(value) && value.every(isText);
const isVersion = (value: unknown): value is string | number => isText(value) || Number.isFinite(value);

/** An absent member passes; one that is there, null included, must pass the test. */
const optional = (owner: Fields, name: string, test: (value: unknown) => boolean): boolean =>
  owner[name] === undefined || test(owner[name]);

const areRecordsWith = (value: unknown, test: (record: Fields) => boolean): value is Fields[] =>
  isRecords(value) && value.every(test);

/** Fails with the sentence of the first rule that the record breaks. */
export function validate(data: unknown): void {
  const problem = findProblem(data);
  if (problem) throw new Error(problem);
}

export function findProblem(data: unknown): string | null {
  if (
    !isRecord(data) ||
    !isRecords(data.books) ||
    !isRecords(data.saves) ||
    !isRecords(data.bonds) ||
    !isRecords(data.drafts) ||
    !isRecord(data.settings) ||
    !isRecord(data.office)
  )
    return "资料结构不完整，原资料库未被替换。";
  if (!data.books.every(book => validBook(book))) return "资料库中含有不完整的世界书。";
  if (!data.saves.every(save => validSave(save))) return "资料库中的游玩存档、回合或检查点不完整。";
  if (!data.drafts.every(isDraft)) return "草稿、恢复点或独立测试档结构不完整。";
  if (!data.bonds.every(validBond)) return "羁绊中的角色、初遇记录、记忆或消息不完整。";
  if (!areRecordsWith(data.settings.connections, one => isText(one.id) && isText(one.model) && isText(one.baseUrl)))
    return "模型连接资料无效。";
  if (!optional(data.settings, "routes", isRecord)) return "资料库中的模型设置无效。";
  if (!optional(data.office, "appointments", areAppointments)) return "长期助手的岗位或授权材料无效。";
  const office = data.office;
  if (!["spaces", "tasks", "bots", "plugins", "flows", "schedules"].every(name => optional(office, name, isRecords)))
    return "资料库中的办公资料结构无效。";
  return null;
}

/** The book of a draft is unfinished: its choices and meetings may point at what isn't written yet. */
export function validBook(book: unknown, unfinished = false): boolean {
  if (!isRecord(book) || !isId(book.id) || !isText(book.title) || !isVersion(book.version)) return false;
  const { characters, nodes } = book;
  if (!isRecords(characters) || !isRecords(nodes) || nodes.length === 0) return false;
  if (!haveDistinctIds(nodes) || !haveDistinctIds(characters)) return false;
  const nodeIds = new Set(nodes.map(node => node.id));
  const characterIds = new Set(characters.map(character => character.id));
  const isChoice = (choice: Fields) =>
    isText(choice.label) && isText(choice.to) && (unfinished || nodeIds.has(choice.to));
  const areEncounters = (value: unknown) => isTexts(value) && (unfinished || value.every(id => characterIds.has(id)));
  return (
    characters.every(one => isId(one.id) && isText(one.name) && (!one.aliases || isTexts(one.aliases))) &&
    nodes.every(
      node =>
        isId(node.id) &&
        isText(node.title) &&
        isText(node.text) &&
        areRecordsWith(node.choices, isChoice) &&
        optional(node, "encounters", areEncounters) &&
        optional(node, "media", isTexts),
    ) &&
    optional(book, "assets", value =>
      areRecordsWith(value, one => isId(one.id) && isText(one.name) && isText(one.data) && isText(one.type)),
    ) &&
    optional(book, "tags", isTexts) &&
    optional(book, "opening", isText) &&
    optional(book, "worldEntries", value =>
      areRecordsWith(
        value,
        one => isId(one.id) && isText(one.name) && isText(one.text) && optional(one, "keywords", isTexts),
      ),
    ) &&
    optional(book, "openings", value => areRecordsWith(value, one => isText(one.label) && isText(one.nodeId))) &&
    optional(book, "identityFields", value =>
      areRecordsWith(value, one => isId(one.id) && isText(one.label) && optional(one, "options", isTexts)),
    ) &&
    optional(book, "panels", value =>
      areRecordsWith(
        value,
        one => isText(one.title) && areRecordsWith(one.items, item => isText(item.key) && isText(item.label)),
      ),
    )
  );
}

export function validSave(save: unknown, unfinished = false): boolean {
  if (!isRecord(save) || !isId(save.id) || !isText(save.name) || !validBook(save.book, unfinished)) return false;
  const book = save.book as Fields;
  const { turns, checkpoints } = save;
  if (save.bookId !== book.id || !isVersion(save.version) || String(save.version) !== String(book.version))
    return false;
  if (!isRecords(turns) || turns.length === 0 || !haveDistinctIds(turns) || !isRecords(checkpoints)) return false;
  const nodeIds = new Set((book.nodes as Fields[]).map(node => node.id));
  const turnIds = new Set(turns.map(turn => turn.id));
  return (
    isText(save.updatedAt) &&
    isText(save.createdAt) &&
    turns.every(
      turn =>
        isId(turn.id) &&
        nodeIds.has(turn.nodeId) &&
        isText(turn.title) &&
        isText(turn.text) &&
        isText(turn.action) &&
        isRecord(turn.flags) &&
        isTexts(turn.encounters),
    ) &&
    checkpoints.every(one => isId(one.id) && turnIds.has(one.turnId) && isText(one.name)) &&
    optional(save, "localCharacters", value => areRecordsWith(value, one => isId(one.id) && isText(one.name))) &&
    optional(save, "identityFields", areIdentityValues)
  );
}

export function validBond(bond: unknown): boolean {
  return (
    isRecord(bond) &&
    isId(bond.id) &&
    isId(bond.saveId) &&
    isId(bond.bookId) &&
    isRecord(bond.character) &&
    isId(bond.character.id) &&
    isText(bond.character.name) &&
    isRecord(bond.origin) &&
    isId(bond.origin.turnId) &&
    isText(bond.origin.title) &&
    isText(bond.origin.encounter) &&
    isText(bond.title) &&
    isText(bond.saveName) &&
    isText(bond.updatedAt) &&
    areRecordsWith(
      bond.messages,
      one => isId(one.id) && (one.role === "user" || one.role === "assistant") && isText(one.text),
    ) &&
    areRecordsWith(bond.memories, one => isId(one.id) && isText(one.text)) &&
    optional(bond, "identityFields", areIdentityValues)
  );
}

const areIdentityValues = (value: unknown): boolean =>
  areRecordsWith(value, one => isText(one.label) && isText(one.value));

const isDraft = (draft: Fields): boolean =>
  isId(draft.id) &&
  validBook(draft.book, true) &&
  draft.id === (draft.book as Fields).id &&
  optional(draft, "checkpoint", book => validBook(book, true)) &&
  optional(draft, "testSession", save => validSave(save, true));

/** Long-term posts of companions in the office, with the sources they may read. */
function areAppointments(value: unknown): boolean {
  const isAppointment = (one: Fields) =>
    isId(one.id) &&
    isId(one.bondId) &&
    isId(one.name) &&
    isId(one.role) &&
    isText(one.workspaceId) &&
    isText(one.preference) &&
    isText(one.connectionId) &&
    isTexts(one.plugins) &&
    Number.isSafeInteger(one.revision) &&
    (one.revision as number) >= 1 &&
    areRecordsWith(one.sources, isSource) &&
    (one.sources as Fields[]).length <= 10;
  if (!areRecordsWith(value, isAppointment)) return false;
  const posts = new Set(value.map(one => JSON.stringify([one.bondId, one.workspaceId])));
  return haveDistinctIds(value) && posts.size === value.length;
}

const isSource = (source: Fields): boolean =>
  isId(source.name) &&
  (source.file === true
    ? isId(source.path) && optional(source, "token", isId)
    : isText(source.text) && source.text.length <= 120_000);
