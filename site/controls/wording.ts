import { createContext } from "react";
import { describeRequestError } from "../requests/site-api";

/** What waiting and failing are called. Pages in another language hand down their own. */
export interface Wording {
  loading: string;
  retry: string;
  /** On a button while it works. */
  busy: string;
  describe(error: unknown): string;
}

export const WordingContext = createContext<Wording>({
  loading: "加载中…",
  retry: "重试",
  busy: "正在处理…",
  describe: describeRequestError,
});
