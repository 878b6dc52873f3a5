import type { CallEntry, ModelUse } from "../../contract/administration";
import type { Fields } from "../../contract/loose-values";
import { calls as content } from "../content/calls";
import { models } from "../content/models";
import { type ModelRecords, unitOf } from "../libraries/models";
import type { LedgerRecords, ModelCall } from "../readers/ledger";
import { nameOf, type PeopleRecords } from "../readers/people";
import type { Table, UserCall } from "../requests/call";
import { pageOf } from "../requests/fields";
import type { WorkRecords } from "../works/work-records";
import { findBegun, type WorldRecords } from "../worlds/worlds";

type Records = ModelRecords & LedgerRecords & PeopleRecords & WorldRecords & WorkRecords;

/** What the site's models were asked, and what that cost. */
export const modelUse: Table<Records> = { administrators: { "GET /admin/api-stats": use } };

const DAY_SECONDS = 86_400;
const CALLS_PAGE = 20;

const kinds: Record<ModelCall["kind"], string> = { text: "文本", speech: "语音", image: "生图", transcription: "听写" };

function use({ site }: UserCall<Records>, { page }: Fields): ModelUse {
  const { calls } = site.ledger;
  const now = new Date();
  const since = (seconds: number) => calls.filter(({ created_at }) => created_at >= seconds);
  const today = sumOf(since(new Date(now).setHours(0, 0, 0, 0) / 1000));
  const latest = since(now.getTime() / 1000 - DAY_SECONDS);
  // Twenty-four whole hours with this one, or yesterday's would stand in the same bar.
  const byHour = since(new Date(now).setMinutes(0, 0, 0) / 1000 - 23 * 3600);
  const recent = latest.toReversed().sort((a, b) => b.created_at - a.created_at);
  return {
    today: { c: today.c, p: today.p, pt: today.pt, ct: today.ct },
    all: costOf(calls),
    hourly: grouped(byHour, one => new Date(one.created_at * 1000).getHours()).map(([h, those]) => ({
      h,
      ...costOf(those),
    })),
    byModel: grouped(latest, one => JSON.stringify([one.model, one.provider])).map(([, those]) => {
      const { c, p, pt, ct } = sumOf(those);
      const [{ model = "", provider = "" } = {}] = those;
      return { model, provider, c, p, t: pt + ct };
    }),
    byType: grouped(latest, one => one.kind).map(([kind, those]) => ({ k: kinds[kind], ...costOf(those) })),
    byApp: grouped(
      latest.filter(one => one.app_id),
      one => one.app_id,
    ).map(([app_id, those]) => ({ app_id, name: titleOf(site, app_id), ...costOf(those) })),
    recent: pageOf(recent, { page }, CALLS_PAGE).map(one => entryOf(site, one)),
    recentTotal: recent.length,
  };
}

const sumOf = (calls: ModelCall[]) =>
  calls.reduce(
    (sum, { points_cost, prompt_tokens, completion_tokens }) => ({
      c: sum.c + 1,
      p: sum.p + points_cost,
      pt: sum.pt + prompt_tokens,
      ct: sum.ct + completion_tokens,
    }),
    { c: 0, p: 0, pt: 0, ct: 0 },
  );

function costOf(calls: ModelCall[]): { c: number; p: number } {
  const { c, p } = sumOf(calls);
  return { c, p };
}

/** The dearest first. */
function grouped<Key>(calls: ModelCall[], keyOf: (call: ModelCall) => Key): [Key, ModelCall[]][] {
  const groups = new Map<Key, ModelCall[]>();
  for (const call of calls) {
    const known = groups.get(keyOf(call));
    if (known) known.push(call);
    else groups.set(keyOf(call), [call]);
  }
  return [...groups].sort(([, a], [, b]) => sumOf(b).p - sumOf(a).p || b.length - a.length);
}

/** What an author hasn't published is known by its id alone. */
const titleOf = (site: Records, id: string): string =>
  findBegun(site, id)?.book.title ??
  [...site.works.revisions.values()].findLast(one => one.work_id === id)?.title ??
  "";

const entryOf = (site: Records, call: ModelCall): CallEntry => ({
  id: call.id,
  created_at: call.created_at,
  user_name: nameOf(site.people, call.user_id),
  app_name: titleOf(site, call.app_id),
  app_id: call.app_id,
  model: call.model,
  prompt_tokens: call.prompt_tokens,
  completion_tokens: call.completion_tokens,
  points_cost: call.points_cost,
});

/** What was asked before the start, oldest first, at the prices of the start. */
export const earlierCalls = (startedAt: number): ModelCall[] =>
  content
    .map(([hoursAgo, user_id, app_id, model, input, output], place): ModelCall => {
      const { provider = "", price = 0 } = models.find(one => one.model === model) ?? {};
      const isText = unitOf(provider) === "tokens";
      const cost = isText ? Math.ceil((input * price) / 1000) + Math.ceil((output * price) / 1000) : output * price;
      return {
        id: `call-${place + 1}`,
        created_at: startedAt - Math.round(hoursAgo * 3600),
        user_id,
        app_id,
        model,
        provider,
        kind: isText ? "text" : provider === "image" ? "image" : "speech",
        prompt_tokens: isText ? input : 0,
        completion_tokens: isText ? output : 0,
        units: isText ? 0 : output,
        points_cost: cost,
      };
    })
    .reverse();
