import { benchBackup } from "./backup";
import { benchBonds } from "./bonds";
import { benchDesk } from "./desk";
import { benchExplore } from "./explore";
import type { Figure } from "./figure";
import { benchGuestWindows } from "./guest-windows";
import { benchKill } from "./kill";
import { benchLanguages } from "./languages";
import { benchLargeLibrary } from "./large-library";
import { benchModelRelay } from "./model-relay";
import { benchOffice } from "./office";
import { benchPages } from "./pages";
import { benchPlay } from "./play";
import { benchSite } from "./site";
import { benchStart } from "./start";
import { benchStoryPrompt } from "./story-prompt";
import { benchStudio } from "./studio";
import { benchWorks } from "./works";

const benches: Record<string, () => Promise<Figure[]>> = {
  start: benchStart,
  library: benchLargeLibrary,
  pages: benchPages,
  guests: benchGuestWindows,
  backup: benchBackup,
  kill: benchKill,
  model: benchModelRelay,
  prompt: benchStoryPrompt,
  play: benchPlay,
  office: benchOffice,
  bonds: benchBonds,
  studio: benchStudio,
  site: benchSite,
  explore: benchExplore,
  works: benchWorks,
  desk: benchDesk,
  languages: benchLanguages,
};

export async function run(wanted: string[]): Promise<void> {
  for (const [name, bench] of Object.entries(benches)) {
    if (wanted.length > 0 && !wanted.includes(name)) continue;
    for (const { name: what, unit, ours, bare } of await bench())
      console.log(`${what.padEnd(44)} ${round(ours)} ${unit}, bare ${round(bare)} ${unit}, ×${round(ours / bare)}`);
  }
}

const round = (value: number): string => (value >= 100 ? value.toFixed(0) : value.toPrecision(3));
