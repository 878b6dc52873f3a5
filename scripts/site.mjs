// Builds the browser edition and starts the service behind it.
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { buildSiteWhenStale, checkNode, installPackages, root } from "./prepare.mjs";

checkNode();
await installPackages(false);
await buildSiteWhenStale();
const { main } = await import(pathToFileURL(join(root, ".cache", "online", "main.js")).href);
await main(root, process.argv.slice(2));
