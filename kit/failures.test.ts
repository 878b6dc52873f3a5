import { expect, test, vi } from "vitest";
import { failureText } from "./failures";

test("a failure is one sentence, also where a value was none that anybody expected", () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  const settings = { usage: 5 } as unknown as { usage: string[] };
  const problem = (() => {
    try {
      return settings.usage.map(String);
    } catch (error) {
      return error;
    }
  })();
  expect(failureText(problem)).toBe("资料中有一处无法识别，操作没有完成。");
  expect(log).toHaveBeenCalledWith(problem);
  log.mockRestore();
  const refused = new Error("Error invoking remote method 'data:save': Error: 模型连接资料无效。");
  expect(failureText(refused)).toBe("模型连接资料无效。");
  expect(failureText(new Error())).toBe("操作失败，请重试。");
  expect(failureText(new Error(), "模型生成失败。")).toBe("模型生成失败。");
});
