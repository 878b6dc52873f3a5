// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { claimMarks } from "./own-marks";

test("whoever signs in next in a browser inherits nothing of the one before, who finds it again", () => {
  const ofTheBrowser = { bm_lang: "de", bm_play_side: "1", bm_play_draft_harbour_1: "先去灯塔" };
  const own = {
    bm_play_conv_harbour: "1",
    bm_byok_enable: "1",
    ltxy_voice_max_cost: "90",
    "ltxy-reading-v1:fog": "{}",
  };
  const kept = () =>
    Object.fromEntries(Object.entries(localStorage).filter(([name]) => !/^ltxy-(?:reader$|of:)/.test(name)));
  for (const [name, value] of Object.entries({ ...ofTheBrowser, ...own })) localStorage.setItem(name, value);
  claimMarks("man");
  claimMarks("man");
  expect(kept()).toEqual({ ...ofTheBrowser, ...own });
  claimMarks("zhou");
  expect(kept()).toEqual(ofTheBrowser);
  localStorage.setItem("bm_play_conv_harbour", "2");
  claimMarks("man");
  expect(kept()).toEqual({ ...ofTheBrowser, ...own });
});
