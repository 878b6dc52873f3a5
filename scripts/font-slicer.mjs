// Cuts slices out of one typeface, in a thread of its own.
import { writeFile } from "node:fs/promises";
import { workerData } from "node:worker_threads";
import subsetFont from "subset-font";

/** @type {{ font: Uint8Array, slices: { file: string, text: string }[], format: "sfnt" | "woff2" }} */
const { font, slices, format } = workerData;
for (const { file, text } of slices)
  await writeFile(file, await subsetFont(Buffer.from(font.buffer), text, { targetFormat: format }));
