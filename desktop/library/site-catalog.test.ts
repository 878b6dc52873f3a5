import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import type { Book, Library } from "../../contract/library";
import { REFERENCE } from "../../contract/long-texts";
import { smallBook } from "../../story/fixtures";
import { type Catalog, embedForBackup, mergeCatalog, readCatalog, retainMedia, storySignature } from "./site-catalog";

let appRoot = "";
let dataFolder = "";
beforeEach(() => {
  appRoot = mkdtempSync(join(tmpdir(), "ltxy-app-"));
  dataFolder = mkdtempSync(join(tmpdir(), "ltxy-"));
  mkdirSync(join(appRoot, "assets", "site-media"), { recursive: true });
});
afterEach(() => {
  for (const folder of [appRoot, dataFolder]) rmSync(folder, { recursive: true, force: true });
});

const sha256 = (contents: string | Uint8Array) => createHash("sha256").update(contents).digest("hex");
const bytes = Buffer.from("bytes of a picture ".repeat(300));
const medium = `assets/site-media/${sha256(bytes)}.webp`;
const embedded = `data:image/webp;base64,${bytes.toString("base64")}`;
const copyOf = (path: string) => join(dataFolder, path.replace("assets/", ""));

const catalogOf = (...books: Book[]): Catalog => ({ books, media: [medium], revision: sha256(JSON.stringify(books)) });
const library = (...books: Book[]) => ({ books, settings: { siteCatalogRevision: "before" } }) as unknown as Library;

describe("the catalogue is read", () => {
  const write = (catalog: unknown, edition = "site") => {
    writeFileSync(join(appRoot, "package.json"), JSON.stringify({ ltxyEdition: edition }));
    writeFileSync(join(appRoot, "assets", "site-catalog.json"), JSON.stringify(catalog));
  };
  const sound = catalogOf(smallBook());

  test("where an edition ships one", () => {
    write(sound);
    expect(readCatalog(appRoot)).toEqual(sound);
    write(sound, "originals");
    expect(readCatalog(appRoot)).toEqual({ books: [], media: [], revision: sha256("[]") });
  });

  const broken: [name: string, catalog: unknown][] = [
    ["without books", catalogOf()],
    ["with one id twice", catalogOf(smallBook(), smallBook({ version: "2" }))],
    ["with a medium outside its folder", { ...sound, media: ["assets/../package.json"] }],
    ["with another revision", { ...sound, revision: sha256("[]") }],
  ];
  for (const [name, catalog] of broken)
    test(`and refused ${name}`, () => {
      write(catalog);
      expect(() => readCatalog(appRoot)).toThrow("内置网站作品目录校验失败。");
    });
});

test("missing and damaged copies of media are renewed, and damaged originals refused", async () => {
  const catalog = catalogOf(smallBook());
  const places = { appRoot, dataFolder };
  writeFileSync(join(appRoot, medium), bytes);
  await retainMedia(catalog, places);
  writeFileSync(copyOf(medium), "damaged");
  await retainMedia(catalog, places);
  expect(readFileSync(copyOf(medium))).toEqual(bytes);
  writeFileSync(join(appRoot, medium), "damaged");
  await retainMedia(catalog, places);
  rmSync(copyOf(medium));
  await expect(retainMedia(catalog, places)).rejects.toThrow("安装包中的作品素材校验失败。");
});

describe("a shipped book meets", () => {
  const shipped = smallBook({ version: "1", cover: medium });
  const textOf = (name: string) => (name === "cover" ? embedded : null);
  const site = `1-site.${storySignature(shipped, textOf).slice(0, 12)}`;
  const cases: [name: string, own: Book[], versions: unknown[]][] = [
    ["no book of its own", [], ["1"]],
    ["itself", [shipped], ["1"]],
    ["itself with the cover embedded and members in another order", [reversed({ ...shipped, cover: embedded })], ["1"]],
    ["itself with the cover kept beside it", [{ ...shipped, cover: `${REFERENCE}cover` }], ["1"]],
    ["another version", [{ ...shipped, version: "0.9" }], ["0.9", "1"]],
    ["its edited copy", [{ ...shipped, summary: "改过。" }], ["1", site]],
    ["its edited copy under a number", [{ ...shipped, version: 1, summary: "改过。" }], [1, site]],
    [
      "its edited copy and the edition that came for it",
      [
        { ...shipped, title: "" },
        { ...shipped, version: site },
      ],
      ["1", site],
    ],
  ];
  for (const [name, own, versions] of cases)
    test(name, () => {
      const data = library(...structuredClone(own));
      const catalog = catalogOf(shipped);
      expect(mergeCatalog(data, catalog, textOf)).toBe(true);
      expect(data.books.map(book => book.version)).toEqual(versions);
      expect(data.books.slice(0, own.length)).toEqual(own);
      expect(mergeCatalog(data, catalog, textOf)).toBe(false);
    });

  function reversed(book: Book): Book {
    return Object.fromEntries(Object.entries(book).reverse()) as unknown as Book;
  }
});

test("media go into a backup as they are in the application, else as their copy", async () => {
  const [avatar] = smallBook().characters;
  const book = smallBook({ cover: medium, summary: medium, characters: [{ ...avatar, avatar: medium } as never] });
  const embed = async () => {
    const { value, textOf } = await embedForBackup({ value: book, textOf: () => bytes }, { appRoot, dataFolder });
    const mark = value.cover ?? "";
    expect(value.characters[0]?.avatar).toBe(mark);
    expect(value.summary).toBe(medium);
    return String(textOf(mark.slice(-64)));
  };
  // A save code may name a picture that was never here. It mustn't end all backups.
  expect((await embedForBackup({ value: book, textOf: () => bytes }, { appRoot, dataFolder })).value.cover).toBe(
    medium,
  );
  await retainMedia({ ...catalogOf(), media: [] }, { appRoot, dataFolder });
  writeFileSync(copyOf(medium), bytes);
  expect(await embed()).toBe(embedded);
  writeFileSync(join(appRoot, medium), "damaged");
  await expect(embed()).rejects.toThrow("作品素材校验未通过。");
  writeFileSync(join(appRoot, medium), bytes);
  rmSync(copyOf(medium));
  expect(await embed()).toBe(embedded);
  expect(book.cover).toBe(medium);
});
