import { prepare } from "./prepare.mjs";

await prepare();
// The package manager starts scripts in the project's folder; files among the arguments lie where the user is.
if (process.env.INIT_CWD) process.chdir(process.env.INIT_CWD);
await import(new URL("../dist/desktop/main.js", import.meta.url).href);
