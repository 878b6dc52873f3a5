import { randomUUID } from "node:crypto";
import {
  type BanDays,
  banDays,
  type KeptTicket,
  type KeptUser,
  type KeptVoice,
  type SiteStats,
} from "../../contract/administration";
import { type Fields, isWhole, textOf } from "../../contract/loose-values";
import { ServiceRefusal } from "../../service/service-request";
import { decideRealName, type RealNameRecords, realNameCases } from "../account/real-names";
import { seaSound } from "../content/sea-sound";
import { voices } from "../content/voices";
import { type LibraryRecords, libraryOf } from "../libraries/libraries";
import { bookPoints } from "../readers/ledger";
import { notify } from "../readers/notices";
import { ban, findPerson, isBanned, levelOf, nameOf, type User } from "../readers/people";
import { alreadyHandled, existing, type Table, type UserCall } from "../requests/call";
import { pageOf, readOptional, readWords, searchFor } from "../requests/fields";
import type { WordRecords } from "../requests/forced-words";
import { addressOf } from "../requests/media";
import { type LookRecords, lookOf, saveLook } from "./site-look";

type Records = LookRecords & LibraryRecords & RealNameRecords & WordRecords;

/** What the site's keepers do with accounts, with what readers write to them, and with what everybody sees. */
export const administration: Table<Records> = {
  administrators: {
    "GET /admin/stats": ({ site }) => statsOf(site),

    "GET /admin/users": ({ site }, fields) => {
      const isFound = searchFor(fields.keywords);
      const found = [...site.people.users.values()]
        .filter(({ name, email }) => isFound([name, email]))
        // Whoever registers meanwhile stands on the last page and moves nobody.
        .sort((a, b) => a.created_at - b.created_at || (a.id < b.id ? -1 : 1));
      return { items: pageOf(found, fields, 10).map(userEntry), total: found.length };
    },
    "POST /admin/users/points": givePoints,
    "POST /admin/ban-user": ({ site, user }, { user_id, days = 0 }) => {
      const found = banDays.find(one => one === days);
      if (found === undefined) throw new Error("请选择封禁时长。");
      const person = findPerson(site.people, user_id);
      // A shorter ban would end the one that another keeper has just given.
      if (isBanned(person)) throw new ServiceRefusal(`「${person.name}」已经被封禁。`, 409);
      ban(user, person, found);
      return { label: banLabels[found] };
    },
    "GET /admin/realname": ({ site }) => ({ items: realNameCases(site) }),
    "POST /admin/realname": ({ site }, fields) => decideRealName(site, fields),

    "GET /admin/feedback": ({ site }, { status }) => ({
      items: site.tickets
        .filter(ticket => !status || ticket.status === status)
        .map(({ user_id, ...ticket }): KeptTicket => {
          return { ...ticket, user_name: nameOf(site.people, user_id) };
        }),
    }),
    "POST /admin/feedback": answerTicket,
    "POST /admin/announcements": ({ site }, fields) => {
      const title = readWords(fields.title, 100);
      const content = readOptional(fields.content);
      // Browsers remember by its id that their reader knows it.
      const id = randomUUID();
      site.announcements.unshift({ id, title, content, is_important: fields.is_important === true });
    },
    // Nothing is sold here, so nobody ever reaches a limit.
    "POST /admin/gift-reset": () => {},

    "GET /admin/voices": ({ site }) => ({ items: voicesOf(site) }),
    "GET /admin/force-words": ({ site }) => ({ items: site.forcedWords }),
    "POST /admin/force-words": ({ site }, { items }) => {
      if (!Array.isArray(items)) throw new Error("词表无法识别，没有保存。");
      site.forcedWords = items.map(textOf).flatMap(word => word.trim() || []);
      return { saved: site.forcedWords.length };
    },
    "GET /admin/ui": ({ site }) => lookOf(site),
    "POST /admin/ui": ({ site }, fields) => saveLook(site, fields),
  },
};

function statsOf(site: Records): SiteStats {
  const { people, revisions, worlds } = site;
  const turns = [...people.users.values()].flatMap(user =>
    libraryOf(site, user, "shelf").db.saves.map(save => save.turns.filter(turn => turn.action).length),
  );
  return {
    users: people.users.size,
    apps: new Set([...worlds.keys(), ...revisions.map(one => one.world.id)]).size,
    published: worlds.size,
    pending: revisions.filter(one => one.status === "pending").length,
    messages: turns.reduce((sum, one) => sum + one, 0),
  };
}

// accounts

const userEntry = (user: User): KeptUser => ({
  id: user.id,
  name: user.name,
  email: user.email,
  avatar: user.avatar,
  points: user.points,
  level: levelOf(user),
  is_admin: user.is_admin,
  is_minor: user.is_minor,
  created_at: user.created_at,
  is_banned: isBanned(user),
});

const MOST_POINTS = 100_000_000;

/** Either everybody gets them or nobody. */
function givePoints({ site, user }: UserCall<Records>, { user_ids, points }: Fields): { granted: number } {
  const given = Number(points);
  if (!isWhole(given, -MOST_POINTS, MOST_POINTS) || given === 0) throw new Error("请输入非 0 的整数积分");
  if (!Array.isArray(user_ids) || user_ids.length === 0) throw new Error("请先勾选要发放的用户");
  const people = [...new Set(user_ids)].map(id => findPerson(site.people, id));
  for (const person of people) {
    bookPoints(site.ledger, person, given, "admin");
    notify(site.notices, person, "system", {
      title: given > 0 ? `管理员向你发放了 ${given} 积分` : `管理员扣除了你 ${-given} 积分`,
      by: user,
    });
  }
  return { granted: people.length };
}

const banLabels: Record<BanDays, string> = {
  1: "封禁 1 天",
  3: "封禁 3 天",
  30: "封禁 1 个月",
  365: "封禁 1 年",
  3650: "封禁 10 年",
  0: "永久封禁",
};

function voicesOf({ people, media, startedAt }: Records): KeptVoice[] {
  return voices.map(({ by = "", kind, prompt = "", isCharged = false, hoursAgo, isSilent }, place) => ({
    voice_id: `${kind === "clone" ? "vc" : "vd"}-${String(place + 1).padStart(4, "0")}`,
    user_name: nameOf(people, by),
    kind,
    charged: isCharged,
    prompt,
    created_at: startedAt - hoursAgo * 3600,
    preview_url: isSilent ? "" : addressOf(media, seaSound(2, place)),
  }));
}

// what readers write

/** An empty reply leaves the earlier one as it is. `seen` is the reply that stood there when this one was written. */
function answerTicket({ site, user }: UserCall<Records>, fields: Fields): void {
  const ticket = existing(site.tickets.find(one => one.id === fields.id));
  if (ticket.status === "closed") throw alreadyHandled();
  if (typeof fields.seen === "string" && fields.seen !== (ticket.reply ?? ""))
    throw new ServiceRefusal("这条反馈刚刚有了别的回复。再发送一次，就以这里的为准。", 409);
  if (fields.status === "closed") {
    ticket.status = "closed";
    return;
  }
  const reply = readOptional(fields.reply);
  Object.assign(ticket, { status: "resolved", ...(reply && { reply }) });
  if (!reply) return;
  notify(site.notices, site.people.users.get(ticket.user_id), "system", {
    title: "你的反馈有了回复",
    content: reply,
    by: user,
  });
}
