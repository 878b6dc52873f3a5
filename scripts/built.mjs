import { buildSiteWhenStale, prepare } from "./prepare.mjs";

/** Real windows show what was built, so that a single test that is run by itself looks at today's sources too. */
export default async function build() {
  await prepare({ withTools: true });
  await buildSiteWhenStale();
}
