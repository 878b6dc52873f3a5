import { expect, test } from "vitest";
import type { WorkConfig } from "../../contract/site-config";
import { changeLoreGroup, type FolderOperation } from "./lore-folders";

const config: WorkConfig = {
  world_categories: ["空册"],
  world_book: [
    { name: "退墨", category: "规则" },
    { name: "礁石", category: "地点" },
    { name: "潮汐", category: "规则" },
    { name: "无题" },
  ],
};

const changes: [operation: FolderOperation, from: string, name: string, folders: string, entries: string][] = [
  ["new", "", " 人物 ", "空册 规则 地点 人物", "规则 地点 规则 默认分类"],
  ["rename", "规则", "海规", "空册 海规 地点", "海规 地点 海规 默认分类"],
  ["rename", "规则", "规则", "空册 规则 地点", "规则 地点 规则 默认分类"],
  ["remove", "规则", "", "空册 地点", "默认分类 地点 默认分类 默认分类"],
  ["remove", "空册", "", "规则 地点", "规则 地点 规则 默认分类"],
];
for (const [operation, from, name, folders, entries] of changes)
  test(`${operation} ${from} ${name}`, () => {
    const { world_categories, world_book } = changeLoreGroup(config, operation, from, name);
    expect(world_categories?.join(" ")).toBe(folders);
    expect(world_book?.map(row => row.category || "默认分类").join(" ")).toBe(entries);
  });

const refusals: [operation: FolderOperation, from: string, name: string, sentence: string][] = [
  ["new", "", "  ", "请输入分类名称。"],
  ["new", "", "规则", "已有同名分类。"],
  ["new", "", "默认分类", "已有同名分类。"],
  ["rename", "规则", "地点", "已有同名分类。"],
  ["rename", "默认分类", "杂项", "请选择要修改的自建分类。"],
  ["remove", "已经没有了", "", "请选择要修改的自建分类。"],
];
for (const [operation, from, name, sentence] of refusals)
  test(`${operation} ${from} ${name} is refused`, () =>
    expect(() => changeLoreGroup(config, operation, from, name)).toThrow(sentence));
