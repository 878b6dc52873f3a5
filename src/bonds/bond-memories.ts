import type { Bond, BondMemory, BondMessage, Library } from "../../contract/library";
import { isMereAnswer } from "../../story/bond-memory";
import { holdsPassage, withoutMiddle } from "../../story/plain-text";
import { stamp, uid } from "../../story/world-engine";

/** What the user and somebody share. Each function gives the members of the bond that change. */
type Change = Partial<Pick<Bond, "memories" | "messages">>;

const promises = ["下次", "下回", "约好了", "说定了", "答应你", "以后请记得", "我们约定"];

export const isPromise = ({ role, text, excluded }: BondMessage): boolean =>
  role === "user" && !excluded && promises.some(words => text.includes(words));

export const memoryOf = (bond: Bond, messageId: string): BondMemory | undefined =>
  bond.memories.find(memory => memory.messageId === messageId);

export function addMemory(bond: Bond, memory: Omit<BondMemory, "id">): Change {
  if (!memory.text) throw new Error("请填写记忆内容");
  return { memories: [...bond.memories, { id: uid(), ...memory }] };
}

/** The words that a memory was kept from, or the scene, no longer hold, so the model isn't told them either. */
export function correctMemory(bond: Bond, id: string, text: string): Change {
  if (!text) throw new Error("请填写记忆内容");
  const { messageId, turnId } = find(bond, id);
  return {
    // A scene keeps its place among what came before and after it.
    ...withMemory(bond, id, { text, corrected: true, ...(!turnId && { at: stamp() }) }),
    ...(messageId && withMessage(bond, messageId, true)),
  };
}

/** Pinned memories come first. The model is told scenes in the order in which they were played. */
export function togglePin(bond: Bond, id: string): Change {
  const { memories = [] } = withMemory(bond, id, { pinned: !find(bond, id).pinned });
  return { memories: [...memories.filter(({ pinned }) => pinned), ...memories.filter(({ pinned }) => !pinned)] };
}

/** What is no longer cited goes out with the message that it stands for, and both come back. */
export function toggleCitation(bond: Bond, id: string): Change {
  const { excluded, messageId, corrected = false } = find(bond, id);
  return {
    ...withMemory(bond, id, { excluded: !excluded }),
    ...(messageId && withMessage(bond, messageId, !excluded || corrected)),
  };
}

export function removeMemory(bond: Bond, id: string, withItsMessage: boolean): Change {
  const { messageId } = find(bond, id);
  const memories = bond.memories.filter(memory => memory.id !== id);
  if (!messageId) return { memories };
  if (!withItsMessage) return { memories, ...withMessage(bond, messageId, true) };
  const answer = bond.messages[1 + bond.messages.findIndex(({ id }) => id === messageId)];
  const { messages } = withMessage(bond, answer && isMereAnswer(bond, answer) ? answer.id : undefined, true);
  return { memories, messages: messages.filter(message => message.id !== messageId) };
}

/** Earlier versions didn't say when a scene was played, and what was agreed before it would hold over it. */
export function dateScenes({ bonds, saves }: Pick<Library, "bonds" | "saves">): void {
  for (const { saveId, memories } of bonds) {
    const undated = memories.filter(({ scene, at }) => scene && !at);
    const save = undated.length > 0 && saves.find(({ id }) => id === saveId);
    const times = new Map(save ? save.turns.map(({ id, createdAt }) => [id, createdAt]) : []);
    for (const memory of undated) memory.at = times.get(memory.turnId ?? "");
  }
}

/** Keeps a message as a memory. Nothing changes when another dialog has done so meanwhile. */
export function keepMessage(bond: Bond, message: BondMessage, text: string): Change {
  if (!text) throw new Error("请填写记忆内容");
  if (memoryOf(bond, message.id)) return {};
  const source = isPromise(message) ? "聊天约定 · 玩家确认" : "聊天消息";
  return addMemory(bond, { text, source, messageId: message.id });
}

export function keepTrait(bond: Bond, quote: string, trait: string): Change {
  const { excerpt = "", turnId } = bond.origin;
  if (!quote || !trait || !holdsPassage(excerpt, quote)) throw new Error("请引用上方原文，并填写你观察到的特点。");
  return addMemory(bond, { text: trait, source: "人物线索 · 玩家确认", turnId, excerpt: quote });
}

const LONGEST_SHARED = 4000;

/** What goes into a card that others will read. Where whole scenes are too long for it, each keeps how it begins and ends. */
export function sharedText(memories: BondMemory[]): string {
  const told = new Map<BondMemory, string>();
  let left = LONGEST_SHARED;
  for (const [at, memory] of memories.toSorted((one, other) => one.text.length - other.text.length).entries()) {
    const share = Math.floor(left / (memories.length - at)) - 1;
    const short = withoutMiddle(memory.text, share, Math.floor((share - 1) / 2));
    told.set(memory, short);
    left -= short.length + 1;
  }
  return memories.map(memory => told.get(memory)).join("\n");
}

function find(bond: Bond, id: string): BondMemory {
  const memory = bond.memories.find(one => one.id === id);
  if (!memory) throw new Error("这条记忆已经删除。");
  return memory;
}

const withMemory = (bond: Bond, id: string, fields: Partial<BondMemory>): Change => ({
  memories: bond.memories.map(memory => (memory.id === id ? { ...memory, ...fields } : memory)),
});

const withMessage = (bond: Bond, id: string | undefined, excluded: boolean): { messages: BondMessage[] } => ({
  messages: bond.messages.map(message => (message.id === id ? { ...message, excluded } : message)),
});

/** An author's few words for one meeting of the first world, each with the sentence on which its answer rests. */
const reunionLines: [question: string, answer: string, evidence: string][] = [
  [
    "还记得我们怎么认识的吗？",
    "记得。那晚浪急，船快漂走了，是你替我拽住的。绳子上你的手印，到现在还比别处白一点。",
    "北堤浪急，你替摆渡人闻舟拽住了快要漂走的小艇。",
  ],
  [
    "你那时说，第五班船什么时候走？",
    "不看钟。白礁的灯亮了，我才解缆。今晚也一样，你要是看见灯，就往北堤来。",
    "他说：「第五班船不看钟，白礁的灯亮了才走。」",
  ],
];

/** The lines that still hold for what the two went through. */
export function availableReunion({ bookId, character, memories, origin }: Bond): [question: string, answer: string][] {
  if (bookId !== "mist-harbor" || character.id !== "wen" || character.name !== "闻舟") return [];
  const remembers = memories.some(
    ({ turnId, source, excluded }) => turnId === origin.turnId && source === "相遇" && !excluded,
  );
  if (!remembers) return [];
  return reunionLines
    .filter(([, , evidence]) => origin.excerpt?.includes(evidence))
    .map(([question, answer]) => [question, answer]);
}
