import { expect, test } from "vitest";
import { type KeptDraft, withOlder } from "./kept-drafts";

test("an author who never saves, and brings earlier words back on each visit, leaves each draft known once", () => {
  const drafts: KeptDraft[] = [];
  for (let visit = 0; visit < 20; visit++) {
    // The newest has come back, and the one before it is on offer again.
    const passedOver = withOlder(drafts.slice(0, 2));
    drafts.unshift({ words: { app: {}, config: {} }, key: `${visit}`, keptAt: visit, passedOver });
  }
  expect(drafts[0]?.passedOver).toEqual(drafts.slice(1).map(({ key, keptAt }) => ({ key, keptAt })));
});
