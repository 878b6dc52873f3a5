import { randomUUID } from "node:crypto";
import { type Fields, isRecord, isWhole, textOf } from "../contract/loose-values";
import { normaliseBaseUrl } from "../contract/model-address";
import type { ApiConfiguration, Profile, UserSettings } from "../contract/online";
import { configurationsOf, type StoredConfiguration } from "./models";
import type { User } from "./people";
import { notFound, type Table, type UserCall } from "./service";
import type { Site } from "./site";

/** A reader's own records and preferences. */
export const account: Table = {
  everybody: {
    "GET /user/byok": ({ site, user }) => {
      const items = configurationsOf(site, user).map(configurationView);
      return { items, configured: items.length > 0 };
    },
  },
  users: {
    "GET /user/profile": ({ site, user }) => ({ profile: profileOf(site, user) }),
    "POST /user/byok": addConfiguration,
    "DELETE /user/byok": ({ site, user }, { id }) => {
      const kept = configurationsOf(site, user).filter(one => one.id !== id);
      if (kept.length === configurationsOf(site, user).length) throw notFound();
      site.configurations.set(user.id, kept);
    },
    "GET /user/settings": ({ user }) => user.settings,
    "PUT /user/settings": changeSettings,
  },
};

const configurationView = ({ api_key, ...configuration }: StoredConfiguration): ApiConfiguration => ({
  ...configuration,
  api_key_masked: api_key && `${api_key.slice(0, 3)}…${api_key.slice(-4)}`,
});

const kinds = ["text", "image", "tts"] as const;

function addConfiguration({ site, user }: UserCall, fields: Fields): void {
  const model = textOf(fields.model).trim();
  if (!model) throw new Error("请填写模型名称。");
  const configuration: StoredConfiguration = {
    id: randomUUID(),
    type: kinds.find(one => one === fields.type) ?? "text",
    name: textOf(fields.name).trim().slice(0, 100) || "我的API",
    model,
    base_url: normaliseBaseUrl(textOf(fields.base_url).trim()),
    api_key: textOf(fields.api_key).trim(),
  };
  site.configurations.set(user.id, [...configurationsOf(site, user), configuration]);
}

const profileOf = (site: Site, user: User): Profile => ({
  id: user.id,
  name: user.name,
  avatar: user.avatar,
  bio: user.bio,
  email: user.email,
  gender: user.gender,
  is_minor: user.is_minor,
  real_verified: false,
  has_realname: false,
  points: user.points,
  fans: [...site.people.users.values()].filter(one => one.following.has(user.id)).length,
  following: user.following.size,
  app_count: [...site.worlds.values()].filter(world => world.author_id === user.id).length,
  medals: [],
});

/** Preferences are merged key by key: a page may send only those that it knows. */
function changeSettings({ user }: UserCall, fields: Fields): UserSettings {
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
