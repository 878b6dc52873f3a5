/** Voices that readers have had made before the start, the latest first. Without `by`, the account is gone. */
export interface VoiceContent {
  by?: string;
  kind: "clone" | "design";
  /** How it is to sound; a copied voice needs no words. */
  prompt?: string;
  isCharged?: boolean;
  hoursAgo: number;
  /** Nobody has listened to it yet. */
  isSilent?: boolean;
}

export const voices: VoiceContent[] = [
  {
    by: "xuwanzhou",
    kind: "design",
    prompt: "五十岁上下的男声，声音里有一点海风，句尾不上扬，说数字时比说人名慢",
    isCharged: true,
    hoursAgo: 21,
  },
  { by: "linxiaoman", kind: "clone", hoursAgo: 60 },
  { by: "acheng", kind: "design", prompt: "一条认真的狗，低音，憋着笑", isCharged: true, hoursAgo: 175 },
  { kind: "design", prompt: "年轻女声，语速快，笑的时候换气", isCharged: true, hoursAgo: 940 },
  { by: "hedu", kind: "design", prompt: "雾号，但是会说话", hoursAgo: 1330, isSilent: true },
];
