import { prepare } from "./prepare.mjs";

prepare();
await import("../dist/desktop/main.js");
