// @ts-check
/**
 * Two modules that the tests of a project can import. They run inside the interpreter, which knows nothing of the host,
 * so each is the text of a module of its own.
 */

export const testModule = `
const cases = [];
const lines = [];
let room = 8192;
let clipped = false;

const cut = (value, length) => String(value ?? "").slice(0, length);

function log(...values) {
  if (lines.length >= 200 || room <= 0) {
    clipped = true;
    return;
  }
  const line = values.slice(0, 12).map(value => cut(value, 240)).join(" ").slice(0, room);
  lines.push(line);
  room -= line.length + 1;
}

Object.defineProperty(globalThis, "console", {
  value: Object.freeze({ log, info: log, warn: log, error: log, debug: log }),
});

export function test(name, callback) {
  if (cases.length >= 100) throw new Error("最多支持 100 个同步用例");
  if (typeof name !== "string" || typeof callback !== "function") throw new Error("需要 test(name, callback) 同步用例");
  cases.push({ name: name.slice(0, 120), callback });
}
test.skip = name => {
  if (cases.length >= 100) throw new Error("用例过多");
  cases.push({ name: cut(name, 120) });
};
export default test;

function run({ name, callback }) {
  if (!callback) return { name, status: "skipped" };
  try {
    if (typeof callback()?.then === "function") throw new Error("当前执行器仅支持同步回调");
    return { name, status: "passed" };
  } catch (error) {
    return { name, status: "failed", error: cut(error?.message ?? error, 300), stack: cut(error?.stack, 650) };
  }
}

export function runCases() {
  const registered = cases.length;
  if (!registered) throw new Error("文件没有注册可运行的 node:test 用例");
  const rows = cases.slice(0, registered).map(run);
  if (cases.length > registered) throw new Error("不支持嵌套测试");
  return JSON.stringify({ rows, logs: lines, clipped });
}
`;

export const assertModule = `
function check(holds, message, usual) {
  if (!holds) throw new Error(message || usual);
}

const isSame = Object.is;

function isPlain(value) {
  const prototype = Object.getPrototypeOf(value);
  const isRecord = prototype === Object.prototype || prototype === null;
  return (Array.isArray(value) || isRecord) && !Object.getOwnPropertySymbols(value).length;
}

function isDeeplySame(a, b, depth = 0) {
  if (isSame(a, b)) return true;
  if (a === null || b === null || typeof a !== "object" || typeof b !== "object") return false;
  if (depth > 60) throw new Error("深度比较超出限制");
  if (!isPlain(a) || !isPlain(b)) throw new Error("深度比较仅支持普通对象、数组和标量");
  if (Object.getPrototypeOf(a) !== Object.getPrototypeOf(b)) return false;
  if (Array.isArray(a) && a.length !== b.length) return false;
  const keys = Object.keys(a);
  return (
    keys.length === Object.keys(b).length &&
    keys.every(key => Object.hasOwn(b, key) && isDeeplySame(a[key], b[key], depth + 1))
  );
}

const matches = (value, pattern) => {
  pattern.lastIndex = 0;
  return pattern.test(value);
};

export const fail = message => check(false, message === undefined ? "" : String(message), "断言失败");
export const ok = (value, message) => check(value, message, "期望真值");
export const strictEqual = (actual, expected, message) =>
  check(isSame(actual, expected), message, "实际值与期望值不相等");
export const notStrictEqual = (actual, expected, message) =>
  check(!isSame(actual, expected), message, "实际值与期望值相等");
export const deepStrictEqual = (actual, expected, message) =>
  check(isDeeplySame(actual, expected), message, "对象内容不同");
export const notDeepStrictEqual = (actual, expected, message) =>
  check(!isDeeplySame(actual, expected), message, "对象内容相同");
export const match = (value, pattern, message) =>
  check(typeof value === "string" && pattern instanceof RegExp && matches(value, pattern), message, "文本未匹配正则");
export const doesNotMatch = (value, pattern, message) =>
  check(
    typeof value === "string" && pattern instanceof RegExp && !matches(value, pattern),
    message,
    "文本匹配了禁止的正则",
  );

export function throws(callback, pattern, message) {
  if (typeof callback !== "function") throw new Error("throws 需要函数");
  if (pattern !== undefined && !(pattern instanceof RegExp))
    throw new Error("throws 仅支持省略匹配器或使用正则表达式");
  let thrown;
  try {
    callback();
  } catch (error) {
    thrown = { text: String(error) };
  }
  check(thrown, message, "期望抛出异常");
  check(!pattern || matches(thrown.text, pattern), message, "异常信息未匹配正则");
}

export const equal = strictEqual;
export const notEqual = notStrictEqual;
export const deepEqual = deepStrictEqual;
const assert = (value, message) => ok(value, message);
export const strict = assert;
export default Object.assign(assert, {
  fail, ok, strictEqual, equal, notStrictEqual, notEqual, deepStrictEqual, deepEqual, notDeepStrictEqual, match,
  doesNotMatch, throws, strict,
});
`;
