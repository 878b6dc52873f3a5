// A script of its own, so that the page asks for its world before the rest of the application has been read.
import { everyPage, readTypefaces } from "../../kit/read-typefaces";
import { beginAnew } from "../conversation/conversations";
import { readPlace, readWords } from "../conversation/play-place";
import { createPlay } from "../conversation/play-state";
import { followAppearance } from "./appearance";
import { enterWindow } from "./guest-window";

const LONGEST_WAIT_MS = 150;

enterWindow();
void followAppearance();
const typefaces = readTypefaces({
  ...everyPage,
  '500 1em "UI Hand Marks"': "，",
  '500 1em "LXGW WenKai"': "→a",
  '1em "UI Signs"': "⚙✕",
});

const [, world] = /^\/play\/([^/]+)$/.exec(location.pathname) ?? [];
const query = new URLSearchParams(location.search);
/** The visit to the world that the window was opened for. */
export const early = world ? createPlay(readPlace(decodeURIComponent(world), query)) : undefined;

/** Drawing twice would take longer than waiting for what usually comes at once. */
export const arrival = Promise.race([
  Promise.all([early && beginAnew(early, readWords(query)), typefaces]),
  new Promise(done => setTimeout(done, LONGEST_WAIT_MS)),
]);
