// Everything that the shelf and the reader can do without: it is read when they are on the screen.

import { connectReplica } from "../service/replica-router";
import { endOrders } from "./bonds/bond-appearance";
import { bonds, connectBonds } from "./bonds/bond-chat";
import { connectCompanion } from "./bonds/companion-host";
import { watchLetters } from "./bonds/letters";
import { create, noteSaved } from "./create/create";
import { createWorldImports } from "./create/world-imports";
import { createOffice } from "./office/office";
import type { Area } from "./shell/area";

const { office, connectOffice, startOfficeSchedules, officeBusy, stopOfficeJobs } = createOffice();

export const areas: Area[] = [
  {
    page: { key: "bonds", render: bonds },
    connect(ctx, { redraws, onSaved }) {
      connectBonds(ctx);
      onSaved(connectCompanion(ctx, redraws("bonds")));
    },
    start: watchLetters,
    stop: endOrders,
  },
  {
    page: { key: "office", render: office },
    connect: connectOffice,
    start: startOfficeSchedules,
    isBusy: officeBusy,
    stop: stopOfficeJobs,
  },
  {
    page: { key: "create", render: create },
    connect(ctx, { onSaved }) {
      ctx.importWorld = createWorldImports(ctx);
      onSaved(noteSaved);
    },
  },
  {
    connect: (ctx, { desktop, redraws, texts, onSaved }) =>
      onSaved(connectReplica(ctx, desktop, redraws("worlds", "bonds", "create"), texts.recognise)),
  },
];
