import { expect, test } from "vitest";
import { readAmount } from "./amounts";

const amounts: [written: string, value: string, format: string, plain?: string | false][] = [
  ["2025", "2025", "0"],
  ["1,234.50", "1234.50", "#,##0.00"],
  ["¥-7,210.5", "-7210.5", '"¥"#,##0.0'],
  ["−￥7", "-7", '"￥"0'],
  ["（1,500）", "-1500", "#,##0;(#,##0)"],
  ["RMB 300", "300", '"RMB "0'],
  ["300 元", "300", '0" 元"'],
  ["2.36亿元", "236000000", '#,##0"元"'],
  ["1.23455万", "12345.5", "#,##0.00"],
  ["+7%", "0.07", "+0%;-0%", "+7%"],
  ["US$1,200", "1200", '"US$"#,##0', false],
  ["99.5美元", "99.5", '0.0"美元"', false],
];
test.each(amounts)("%s can be added up", (written, value, format, plain = value) =>
  expect(readAmount(written)).toEqual({ value, format, plain: plain || undefined }),
);

const others = [
  "007",
  "1234567890123456",
  "12,34",
  "101，102",
  "1e3",
  "(2)",
  "(2024)",
  "（300元）",
  "+8613800138000",
  "(-5)",
  "--5",
  "2025-09-18",
  "010-8888",
  "1.2.3",
  "5 件",
  "-",
  "",
];
test.each(others)("%j stays as it is written", written => expect(readAmount(written)).toBeUndefined());
