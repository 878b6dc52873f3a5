// @ts-check
// The body of a worker thread: copies the library file, which takes seconds. It is shipped as it stands, because a thread
// starts from a file.
import { closeSync, fsyncSync, openSync, readSync, writeSync } from "node:fs";
import { workerData } from "node:worker_threads";
import { DatabaseSync } from "@photostructure/sqlite";

/** @type {{ from: string | null; to: string }} Without a source the copy is there, and only the keys go. */
const { from, to } = workerData;
// The copy goes to the disk afterwards.
if (from) {
  const source = new DatabaseSync(from, { readOnly: true });
  source.exec("PRAGMA synchronous = OFF");
  source.prepare("VACUUM INTO ?").run(to);
  source.close();
}
const copy = new DatabaseSync(to);
// What is deleted is overwritten too.
copy.exec(
  "PRAGMA synchronous = OFF; PRAGMA journal_mode = MEMORY; PRAGMA secure_delete = ON; DELETE FROM local_secrets",
);
copy.close();
// Piece by piece, each written through: a save, for which the whole host stands still, has to wait behind what goes there.
const file = openSync(to, "rs+");
const piece = Buffer.alloc(4 * 1024 * 1024);
for (let at = 0, length = 0; (length = readSync(file, piece, 0, piece.length, at)) > 0; at += length)
  writeSync(file, piece, 0, length, at);
fsyncSync(file);
closeSync(file);
