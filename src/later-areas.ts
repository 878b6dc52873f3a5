// Everything that the shelf and the reader can do without: it is read when they are on the screen.

import { bonds } from "./bonds/bond-chat";
import { connectCompanion } from "./bonds/companion-host";
import { watchLetters } from "./bonds/letters";
import { create } from "./create/create";
import { createOffice } from "./office/office";
import { connectReplica } from "./service/replica-router";
import type { Area } from "./shell/area";

export { openBond, openCharacterLibrary } from "./bonds/bond-chat";
export { mountCharacterStudio } from "./bonds/card-studio";
export { importWorld } from "./create/world-files";

const { office, connectOffice, startOfficeSchedules, officeBusy, stopOfficeJobs } = createOffice();

export const areas: Area[] = [
  {
    page: { key: "bonds", render: bonds },
    connect: (ctx, { redraws }) => connectCompanion(ctx, redraws("bonds")),
    start: watchLetters,
  },
  {
    page: { key: "office", render: office },
    connect: connectOffice,
    start: startOfficeSchedules,
    isBusy: officeBusy,
    stop: stopOfficeJobs,
  },
  { page: { key: "create", render: create } },
  {
    connect: (ctx, { desktop, redraws, texts, onSaved }) =>
      onSaved(connectReplica(ctx, desktop, redraws("worlds", "bonds", "create"), texts)),
  },
];
