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
import "../kit/scene-list.css";
import "../kit/site-widget.css";
import "./worlds/reader-fullscreen.css";
import "./worlds/ordinary-theme.css";
import "./bonds/bonds.css";
import "./office/office.css";
import "../kit/writing-fields.css";
import "./create/create.css";
import type { DesktopBridge } from "../contract/bridge";
import { seedBooks } from "../story/seed";
import { library } from "./first";
import { boot } from "./shell/shell";
import { connectWorlds, worlds } from "./worlds/worlds";

declare global {
  var desktop: DesktopBridge;
}

void boot({
  desktop: { ...desktop, load: () => library },
  pages: [
    { key: "worlds", label: "汐屿轮回" },
    { key: "bonds", label: "vozi" },
    { key: "office", label: "澜庭办公" },
    { key: "create", label: "创作" },
  ],
  areas: [{ page: { key: "worlds", render: worlds }, connect: connectWorlds }],
  // What the first page can do without is read when that is on the screen.
  laterAreas: async () => (await import("./later-areas")).areas,
  seedBooks,
});
