import type { OpenedNovel } from "../../contract/novel";
import { browserStore } from "../requests/browser-store";
import { holdName } from "../requests/hold-name";
import { soon } from "../requests/soon";

/** A novel as its writer has it, before it is saved. */
export interface UnsavedEdits {
  novel: OpenedNovel;
  told: Map<string, string>;
  revisions: Map<string, string>;
}

export interface EditsKeeper {
  /** What an editor has left whose window or application has ended. */
  left?: UnsavedEdits;
  /** Keeps them as they are once typing rests, or has gone on for long. Without any, there is nothing to keep. */
  keep(edits: UnsavedEdits | null): void;
  /** The writer has saved or given up everything. */
  end(): void;
  /** Nothing has been shown yet. */
  leave(): void;
}

const REST_MS = 1000;
const request = browserStore("ltxy-novel", "edits");

/** The browser keeps what isn't saved of a novel for the next editor. Of two at the same time the first one has that place. */
export async function keepEdits(saveId: string): Promise<EditsKeeper> {
  const leave = await holdName(`ltxy-novel:${saveId}`);
  if (!leave) return { keep() {}, end() {}, leave() {} };
  let next: UnsavedEdits | null = null;
  const write = async () => {
    writing.cancel();
    const edits = next;
    if (edits) await request("readwrite", store => store.put(edits, saveId));
    else await request("readwrite", store => store.delete(saveId));
  };
  // A long novel takes the browser some time, in which nobody could type.
  const writing = soon(REST_MS, write);
  return {
    left: await request<UnsavedEdits | undefined>("readonly", store => store.get(saveId)),
    keep(edits) {
      next = edits;
      if (edits) writing.ask();
      else void write();
    },
    end() {
      next = null;
      void write().finally(leave);
    },
    leave,
  };
}
