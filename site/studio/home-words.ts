import { useHost } from "../requests/host";

/** Readers find a work under other names on a site than in the application, and nothing there is the author's machine. */
const onSite = (text: string): string =>
  text.replaceAll("本机", "").replaceAll("汐屿轮回", "探索").replaceAll("vozi", "汐屿聊天");

/** Only a site counts points. */
const atHome = (text: string): string => text.replace(/，(?:不消耗|长对话更省)积分|不消耗积分、/g, "");

/** Gives a sentence of the studio as it is true here. */
export function useHomeWords(): (text: string) => string {
  return useHost().application ? atHome : onSite;
}
