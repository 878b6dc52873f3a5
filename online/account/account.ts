import { type Fields, isRecord, isWhole, textOf } from "../../contract/loose-values";
import type { DaySpending, Profile, Prop, UserSettings } from "../../contract/online";
import type { LibraryRecords } from "../libraries/libraries";
import { dayOf, privilegesOf } from "../readers/growth";
import { pointsOf } from "../readers/ledger";
import { fansOf, peopleIn, personView, type User } from "../readers/people";
import type { Table, UserCall } from "../requests/call";
import { isBlank, isLonger } from "../requests/fields";
import { isPicture } from "../requests/media";
import type { CheckinRecords } from "./checkin";
import { medalsOf, worksOf } from "./medals";
import { giveRealName, type RealNameRecords } from "./real-names";

type Records = CheckinRecords & LibraryRecords & RealNameRecords;

/** A reader's own records and preferences. */
export const account: Table<Records> = {
  users: {
    "GET /user/profile": ({ site, user }) => ({ profile: profileOf(site, user) }),
    "GET /user/settings": ({ user }) => user.settings,
    "PUT /user/settings": changeSettings,

    "GET /user/points-logs": ({ site, user }) => ({ items: pointsOf(site.ledger, user) }),
    "GET /user/props": ({ site, user }) => ({ items: bagOf(site, user) }),
    "GET /user/exp-stat": ({ site, user }) => ({ items: spendingOf(site, user) }),
    "GET /user/privileges": ({ user }) => privilegesOf(user),
    // Nothing can be bought here.
    "GET /user/orders": () => ({ items: [] }),

    "GET /user/following": ({ site, user }) => ({ items: peopleIn(site.people, user.following) }),
    "GET /user/fans": ({ site, user }) => ({ items: fansOf(site.people, user).map(personView) }),
    "GET /user/blacklist": ({ site, user }) => ({ items: peopleIn(site.people, user.blocked) }),
  },
  writers: {
    "PUT /user/profile": (call, fields) => {
      if ("real_name" in fields || "id_number" in fields) giveRealName(call.site.realNames, call.user, fields);
      else changeProfile(call, fields);
    },
  },
};

// who somebody is

function profileOf(site: Records, user: User): Profile {
  const realName = site.realNames.given.get(user.id);
  return {
    id: user.id,
    name: user.name,
    avatar: user.avatar,
    bio: user.bio,
    email: user.email,
    gender: user.gender,
    is_minor: user.is_minor,
    real_verified: !!realName?.is_verified,
    has_realname: !!realName,
    points: user.points,
    fans: fansOf(site.people, user).length,
    following: user.following.size,
    app_count: worksOf(site, user).length,
    medals: medalsOf(site, user),
  };
}

/** What isn't sent stays as it is. Either everything is taken over or nothing. */
function changeProfile({ site, user }: UserCall<Records>, fields: Fields): void {
  const { name, bio, avatar, gender, is_minor } = fields;
  Object.assign(user, {
    ...(name !== undefined && { name: readName(name) }),
    ...(bio !== undefined && { bio: readSignature(user, bio) }),
    ...(avatar !== undefined && { avatar: readAvatar(site, user, avatar) }),
    ...(isWhole(gender, 0, 2) && { gender: Number(gender) }),
    ...(typeof is_minor === "boolean" && { is_minor }),
  });
}

function readName(value: unknown): string {
  const name = textOf(value).trim();
  if (!isLonger(name, 1) || isLonger(name, 20) || isBlank(name)) throw new Error("名字需要 2 到 20 个字符。");
  return name;
}

const LONGEST_SIGNATURE = 200;

function readSignature(user: User, value: unknown): string {
  const text = textOf(value).trim();
  if (text && text !== user.bio && !privilegesOf(user).customBio) throw new Error("达到 Lv.11 后才能自定义签名。");
  if (isLonger(text, LONGEST_SIGNATURE)) throw new Error(`个性签名最多 ${LONGEST_SIGNATURE} 个字符。`);
  return text;
}

/** Everybody sees it, so it is a picture that lies here. */
function readAvatar({ media }: Records, user: User, value: unknown): string {
  const avatar = textOf(value);
  if (avatar === user.avatar) return avatar;
  if (avatar && !isPicture(media, avatar)) throw new Error("请上传一张图片作为头像。");
  return avatar;
}

/** Preferences are merged key by key: a page may send only those that it knows. */
function changeSettings({ user }: UserCall<Records>, fields: Fields): UserSettings {
  const { settings } = user;
  const { font_size, gender_pref, accept_dm, hide_anonymous, prefs, blocked_notify_types: blocked } = fields;
  const flags = Object.entries(isRecord(prefs) ? prefs : {}).flatMap(([key, value]) =>
    typeof value === "boolean" ? [[key, value] as const] : [],
  );
  user.settings = {
    font_size: isWhole(font_size, 1, 6) ? Number(font_size) : settings.font_size,
    gender_pref: isWhole(gender_pref, 0, 2) ? Number(gender_pref) : settings.gender_pref,
    accept_dm: typeof accept_dm === "boolean" ? accept_dm : settings.accept_dm,
    hide_anonymous: typeof hide_anonymous === "boolean" ? hide_anonymous : settings.hide_anonymous,
    prefs: { ...settings.prefs, ...Object.fromEntries(flags) },
    blocked_notify_types: Array.isArray(blocked) ? blocked.map(textOf).filter(Boolean) : settings.blocked_notify_types,
  };
  return user.settings;
}

// what they have

const bagOf = ({ props }: Records, user: User): Prop[] =>
  [...(props.get(user.id) ?? [])].flatMap(([prop_key, quantity]) => (quantity > 0 ? [{ prop_key, quantity }] : []));

const SHOWN_DAYS = 14;

function spendingOf({ ledger }: Records, user: User): DaySpending[] {
  const spent = new Map<string, number>();
  // What was given back hasn't been spent.
  for (const { created_at, delta, source } of pointsOf(ledger, user))
    if (source === "chat_cost" || source === "refund")
      spent.set(dayOf(created_at), (spent.get(dayOf(created_at)) ?? 0) - delta);
  return Array.from({ length: SHOWN_DAYS }, (_day, ago) => {
    const d = dayOf(Date.now() / 1000 - ago * 86_400);
    // It can come back after midnight.
    return { d, chat: Math.max(spent.get(d) ?? 0, 0) };
  });
}
