import { useHost } from "../requests/host";

/** Readers find a work under other names on a site than in the application. Nothing there is the author's machine, nor a shelf. */
const onSite = (text: string): string =>
  text
    .replace(/本机|，可从角色卡书架开启会话|(?: · 世界)?书架| · 角色卡库/g, "")
    .replaceAll("汐屿轮回", "探索")
    .replaceAll("vozi", "汐屿聊天");

/** Gives a sentence of the studio as it is true here. */
export function useHomeWords(): (text: string) => string {
  return useHost().application ? text => text : onSite;
}
