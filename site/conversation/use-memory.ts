import { useRef, useState } from "react";
import { isSameTree } from "../../contract/clone-tree";
import { longestMemory, type MemoryAnswer, type MemoryEdit, type MemoryView } from "../../contract/play";
import { ask } from "../controls/ask";
import { useAction, useTold } from "../controls/use-action";
import { useLoaded } from "../controls/use-loaded";
import { siteApi } from "../requests/site-api";

const PATH = "/conversations/memory";
const texts = ["summary", "world"] as const;
const UNSAVED = "对记忆的修改还没有保存。";

type Wishes = Parameters<typeof useLoaded<MemoryView>>[2];

interface Edit {
  fields: Omit<MemoryEdit, "conversation_id" | "expected_revision">;
  /** The memory on which they rest. */
  before: MemoryView;
}

/** What a conversation remembers, as its reader corrects it. `onSaved` gives what there is to tell. */
export function useMemory(conversation: string, onSaved: (memory: MemoryView) => string, wishes?: Wishes) {
  const read = async () => (await siteApi.get<MemoryAnswer>(PATH, { conversation_id: conversation })).memory;
  const stored = useLoaded(read, conversation || null, wishes);
  const [edit, setEdit] = useState<Edit | null>(null);
  const { value } = stored;

  /** Whether the last save has worked, once that is known. */
  const isSaved = useRef<Promise<boolean>>(undefined);
  const told = useTold();
  const saving = useAction(() => {
    reading.clear();
    const saved = save();
    isSaved.current = saved.then(
      () => true,
      () => false,
    );
    return saved;
  }, told);
  async function save(): Promise<string | undefined> {
    if (!value) return undefined;
    const { fields, before } = edit ?? { fields: {}, before: value };
    for (const name of texts)
      if ((fields[name]?.length ?? 0) > longestMemory[name])
        throw new Error(`记忆最多保存 ${longestMemory[name]} 字，请删去一些再保存。`);
    const body: MemoryEdit = { conversation_id: conversation, ...fields, expected_revision: before.revision };
    const { memory } = await siteApi.post<MemoryAnswer>(PATH, body);
    stored.change(() => memory);
    setEdit(null);
    return onSaved(memory);
  }
  /**
   * The reader's words give way to another text only when the reader says so. Until then, the reason why they couldn't be
   * saved stays.
   */
  const reading = useAction(async () => {
    const now = await read();
    const follow = (edit: Edit | null) => edit && followed(edit, now);
    if (edit && !follow(edit) && !(await ask(UNSAVED, "舍弃修改"))) return;
    setEdit(follow);
    told.clear();
    await stored.reload();
  });

  return {
    memory: value && { ...value, ...edit?.fields },
    isEdited: !!edit,
    async leave(go: () => void): Promise<void> {
      const hasJustSaved = saving.isBusy && (await isSaved.current);
      if (!edit || hasJustSaved || (await ask(UNSAVED, "不保存并关闭"))) go();
    },
    change(fields: Edit["fields"]) {
      if (!value) return;
      const next = { before: value, ...edit, fields: { ...edit?.fields, ...fields } };
      // What was typed back to how it was is no loss, and doesn't cover what is noted later.
      setEdit(isSameTree({ ...next.before, ...next.fields }, next.before) ? null : next);
    },
    saving,
    reading,
    /** For what else can be done beside the memory. */
    told,
    /** Nothing has been written since it was saved. */
    notice: edit ? "" : told.notice,
    failure: told.failure || reading.failure || stored.failure,
  };
}

/** What has been noted meanwhile comes behind the reader's words. Null where it has changed what stood there before. */
function followed({ fields, before }: Edit, now: MemoryView): Edit | null {
  const next = { ...fields };
  for (const name of texts) {
    if (fields[name] === undefined) continue;
    if (!now[name].startsWith(before[name])) return null;
    next[name] = fields[name] + now[name].slice(before[name].length);
  }
  return { fields: next, before: now };
}
