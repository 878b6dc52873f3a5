import { expect, test } from "vitest";
import { filterRealmWorlds } from "./realm-worlds";

test("the map shows published worlds with a name, each once", () => {
  const list = [
    { id: "a", name: "雾港来信", char_card: 0, source_type: "interactive", status: "published" },
    { id: "b", name: "借月楼", char_card: "0", status: "" },
    { id: "a", name: "雾港旧信" },
    { id: "c", name: "沈既白", char_card: 1 },
    { id: "d", name: "沈既白", char_card: "1" },
    { id: "e", name: "沈既白", source_type: "character" },
    { id: "f", name: "草稿", status: "draft" },
    { id: "g", name: "  " },
    { name: "没有编号" },
    null,
  ];
  expect(filterRealmWorlds(list).map(world => world.name)).toEqual(["雾港来信", "借月楼"]);
  const many = Array.from({ length: 70 }, (_, at) => ({ id: String(at), name: "世界" }));
  expect(filterRealmWorlds(many)).toHaveLength(60);
});
