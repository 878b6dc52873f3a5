import { expect, test } from "vitest";
import { commandOf } from "./save-key";

const keys: [key: string, code: string, changes: Partial<KeyboardEvent>, command: string | false][] = [
  ["k", "KeyK", { ctrlKey: true }, "k"],
  ["K", "KeyK", { metaKey: true }, "k"],
  ["л", "KeyK", { ctrlKey: true }, "k"],
  ["t", "KeyK", { ctrlKey: true }, "t"],
  ["k", "KeyK", { ctrlKey: false, metaKey: false }, false],
  ["k", "KeyK", { ctrlKey: true, altKey: true }, false],
];
test.each(keys)("%s on %s with %o is the command %s", (key, code, changes, command) =>
  expect(commandOf({ key, code, ...changes } as KeyboardEvent)).toBe(command),
);
