import type { OpenedNovel } from "../../contract/novel";
import { browserStore } from "../requests/browser-store";
import { holdName } from "../requests/hold-name";
import { soon } from "../requests/soon";

/** A novel as its writer has it, before it is saved. */
export interface UnsavedEdits {
  novel: OpenedNovel;
  /** By chapter id: the text that the story itself gave it, or that was saved here last. Titles and pictures have theirs. */
  told: Map<string, string>;
  revisions: Map<string, string>;
  own?: Set<string>;
  /** Nothing is unsaved but rewritten texts. */
  isSaved?: boolean;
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

/** Editors of one novel that can be open at the same time and each keep what was written there. */
const PLACES = 4;

interface Place {
  key: string;
  left?: UnsavedEdits;
  leave(): void;
}

/** Those that no open editor has. What one has left stands in its own. */
async function freePlaces(saveId: string): Promise<Place[]> {
  const places: Place[] = [];
  for (let number = 0; number < PLACES; number++) {
    const key = number ? `${saveId}+${number}` : saveId;
    const leave = await holdName(`ltxy-novel:${key}`);
    const left = leave && (await request<UnsavedEdits | undefined>("readonly", store => store.get(key)));
    if (leave) places.push({ key, leave, ...(left && { left }) });
  }
  return places;
}

/** The browser keeps what isn't saved of a novel for the next editor. */
export async function keepEdits(saveId: string): Promise<EditsKeeper> {
  const places = await freePlaces(saveId);
  const place = places.find(({ left }) => left) ?? places[0];
  for (const other of places) if (other !== place) other.leave();
  if (!place) return { keep() {}, end() {}, leave() {} };
  const { key, left, leave } = place;
  let next: UnsavedEdits | null = null;
  const write = async () => {
    writing.cancel();
    const edits = next;
    if (edits) await request("readwrite", store => store.put(edits, key));
    else await request("readwrite", store => store.delete(key));
  };
  // A long novel takes the browser some time, in which nobody could type.
  const writing = soon(REST_MS, write);
  return {
    left,
    keep(edits) {
      next = edits;
      // What was kept before a save would come back over it.
      if (edits && !edits.isSaved) writing.ask();
      else void write();
    },
    end() {
      next = null;
      void write().finally(leave);
    },
    leave() {
      if (writing.isDue()) void write().finally(leave);
      else leave();
    },
  };
}
