import "../assets/interface.css";
import "./shell/shell.css";
import "./worlds/worlds.css";
import "./worlds/shelf-showcase.css";
import "./worlds/shelf-catalogue.css";
import "./worlds/world-detail.css";
import "./worlds/compare-saves.css";
import "./worlds/world-reader.css";
import "./worlds/action-panels.css";
import "./worlds/reader-people.css";
import "./worlds/reader-history.css";
import "./worlds/reader-dialogs.css";
import "./worlds/world-options.css";
import "./kit/site-widget.css";
import "./worlds/reader-fullscreen.css";
import "./worlds/ordinary-theme.css";
import "./bonds/bonds.css";
import "./office/office.css";
import "./kit/writing-desk.css";
import "./create/create.css";
import type { DesktopBridge } from "../contract/bridge";
import { bonds, openBond, openCharacterLibrary } from "./bonds/bond-chat";
import { mountCharacterStudio } from "./bonds/card-studio";
import { connectCompanion } from "./bonds/companion-host";
import { watchLetters } from "./bonds/letters";
import { create } from "./create/create";
import { importWorld } from "./create/world-files";
import { createOffice } from "./office/office";
import { connectReplica } from "./service/replica-router";
import type { Area } from "./shell/area";
import { boot } from "./shell/shell";
import { seedBooks } from "./story/seed";
import { startDialog } from "./worlds/world-options";
import { renderReader } from "./worlds/world-reader";
import { showImportedWorld, worlds } from "./worlds/worlds";

declare global {
  var desktop: DesktopBridge;
}

const { office, connectOffice, startOfficeSchedules, officeBusy, stopOfficeJobs } = createOffice();

const areas: Area[] = [
  { page: { key: "worlds", label: "汐屿轮回", render: worlds } },
  {
    page: { key: "bonds", label: "vozi", render: bonds },
    connect: (ctx, { redraws }) => connectCompanion(ctx, redraws("bonds")),
    start: watchLetters,
  },
  {
    page: { key: "office", label: "澜庭办公", render: office },
    connect: connectOffice,
    start: startOfficeSchedules,
    isBusy: officeBusy,
    stop: stopOfficeJobs,
  },
  { page: { key: "create", label: "创作", render: create } },
  { connect: (ctx, { desktop, redraws, texts }) => connectReplica(ctx, desktop, redraws("worlds", "create"), texts) },
];

void boot({
  desktop,
  areas,
  seedBooks,
  importWorld,
  showImportedWorld,
  startPlaythrough: startDialog,
  showReader: renderReader,
  openCharacterLibrary,
  openBond,
  mountCharacterStudio,
});
