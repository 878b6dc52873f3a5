import { prepare } from "./prepare.mjs";

prepare();
await import(new URL("../dist/desktop/main.js", import.meta.url).href);
