// @ts-check
// The body of a worker thread: copies the library file, which takes seconds. It is shipped as it stands, because a thread
// starts from a file.
import { closeSync, fsyncSync, openSync } from "node:fs";
import { workerData } from "node:worker_threads";
import { DatabaseSync } from "@photostructure/sqlite";

/** @type {{ from: string; to: string }} */
const { from, to } = workerData;
const source = new DatabaseSync(from, { readOnly: true });
source.prepare("VACUUM INTO ?").run(to);
source.close();
const copy = new DatabaseSync(to);
// What is deleted is overwritten too.
copy.exec("PRAGMA journal_mode = MEMORY; PRAGMA secure_delete = ON; DELETE FROM local_secrets");
copy.close();
const file = openSync(to, "r+");
fsyncSync(file);
closeSync(file);
