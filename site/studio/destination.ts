import { useHost } from "../requests/host";
import { useWork } from "./editor-context";

/** How the studio speaks of where a work goes. */
interface Destination {
  /** Above the work. */
  note: string;
  /** Before it is published. */
  outcome: string;
  booking: string;
  button: string;
  progress: string;
}

/** The application publishes onto its own shelf. On the site a work goes through its review to all readers. */
export function useDestination(): Destination {
  const isCard = useWork(({ app }) => !!app.char_card);
  const place = isCard ? "vozi" : "汐屿轮回";
  if (useHost().application)
    return {
      note: isCard ? "角色卡将保存在本机vozi的角色卡书架。" : "发布后，可在本机汐屿轮回书架中打开这部作品。",
      outcome: isCard
        ? "发布后，这张角色卡将出现在本机vozi的角色卡书架。"
        : "发布后，这部作品将出现在本机汐屿轮回的书架。",
      booking: "定时发布（到点自动上架）",
      button: "发布到本机",
      progress: "正在发布到本机…",
    };
  return {
    note: `发布后先经审核，通过后读者可在${place}中打开。`,
    outcome: `发布后先经审核，通过后出现在${place}，所有读者都能打开。之后的修改要再次发布，读者才会看到。`,
    booking: "定时发布（到点自动提交审核）",
    button: "发布",
    progress: "正在提交审核…",
  };
}
