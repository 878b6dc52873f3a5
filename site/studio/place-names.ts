import { useHost } from "../requests/host";

/** Readers find a work under other names on a site than in the application, and nothing there is the author's machine. */
const onSite = (text: string): string =>
  text.replaceAll("本机", "").replaceAll("汐屿轮回", "探索").replaceAll("vozi", "汐屿聊天");

/** Gives a sentence of the application as it is true here. */
export function usePlaceNames(): (text: string) => string {
  const { application } = useHost();
  return application ? text => text : onSite;
}
