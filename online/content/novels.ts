import type { NovelContent } from "./novel";
import { farAway } from "./novels/far-away";
import { lighthouse } from "./novels/lighthouse";
import { sixtyYears } from "./novels/sixty-years";
import { town } from "./novels/town";

export const novels: NovelContent[] = [sixtyYears, ...lighthouse, ...town, ...farAway];
