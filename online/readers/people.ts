import { randomBytes, randomUUID, scrypt, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import type { BanDays } from "../../contract/administration";
import { textOf } from "../../contract/loose-values";
import { levelOfExp } from "../../contract/member-levels";
import type { Person, SiteUser, UserSettings } from "../../contract/online";
import { unixNow } from "../../contract/unix-time";
import { inTurn } from "../../library/in-turn";
import { ServiceRefusal } from "../../service/service-request";
import type { PersonContent } from "../content/people";

export interface PeopleRecords {
  people: People;
}

/** Somebody with an account. The level follows from the experience. */
export interface User extends Omit<SiteUser, "level"> {
  email: string;
  /** What is being made for them by models. */
  bills: Set<OpenBill>;
  /** Without one nobody can sign in. */
  password?: Password;
  bio: string;
  /** 0 secret, 1 male, 2 female. */
  gender: number;
  created_at: number;
  /** Who invited them. */
  invited_by?: string;
  /** Has begun some world. */
  has_played: boolean;
  /** The last day on which they came, and the worlds that they then played. */
  today: { day: string; worlds: Set<string> };
  ban?: Ban;
  /** Earned medals by key, and whether they are worn. */
  medals: Map<string, boolean>;
  settings: UserSettings;
  /** Ids of others. */
  following: Set<string>;
  friends: Set<string>;
  blocked: Set<string>;
}

/** What will pay for something that a model is making. */
export interface OpenBill {
  /** "own" is a model that the reader has brought along, or none at all. */
  pays: "points" | "card" | "free" | "own";
  /** The world, character or work; empty where there is none. */
  appId: string;
  /** Points that can't be spent on anything else until the request has ended. */
  promised: number;
}

interface Password {
  salt: Buffer;
  hash: Buffer;
}

export interface Ban {
  /** Unix seconds; absent, it lasts for ever. */
  until?: number;
}

export interface People {
  users: Map<string, User>;
  /** Sign-in token to user id. */
  tokens: Map<string, string>;
}

const deriveKey = promisify(scrypt) as (password: string, salt: Buffer, length: number) => Promise<Buffer>;

/** One after another: hundreds at once would take every thread from those who read. */
const derive = (password: string, salt: Buffer, length: number): Promise<Buffer> =>
  inTurn(deriveKey, () => deriveKey(password, salt, length));

async function hashPassword(password: string): Promise<Password> {
  const salt = randomBytes(16);
  return { salt, hash: await derive(password, salt, 32) };
}

export async function createPeople(content: PersonContent[], startedAt: number): Promise<People> {
  const users = await Promise.all(content.map(person => userOf(person, startedAt)));
  return { users: new Map(users.map(user => [user.id, user])), tokens: new Map() };
}

async function userOf(
  { password, daysHere = 0, ban, settings, following, friends, blocked, ...content }: PersonContent,
  startedAt: number,
): Promise<User> {
  const { favourites: _kept, likes: _liked, invitedBy, medals = [], ...person } = content;
  return {
    ...newUser(person.id, person.name, `${person.id}@example.com`, startedAt - daysHere * 86_400),
    ...person,
    has_played: (person.exp ?? 0) > 0,
    ...(invitedBy && { invited_by: invitedBy }),
    medals: new Map(medals.map(key => [key, true])),
    ...(password && { password: await hashPassword(password) }),
    ...(ban && { ban: ban.days === undefined ? {} : { until: startedAt + ban.days * 86_400 } }),
    settings: { ...firstSettings(), ...settings },
    following: new Set(following),
    friends: new Set(friends),
    blocked: new Set(blocked),
  };
}

const newUser = (id: string, name: string, email: string, created_at: number): User => ({
  id,
  name,
  email,
  created_at,
  avatar: "",
  bio: "",
  gender: 0,
  is_admin: false,
  is_minor: false,
  exp: 0,
  points: 0,
  bills: new Set(),
  stardust: 0,
  shells: 0,
  fym: 0,
  has_played: false,
  today: { day: "", worlds: new Set() },
  title_key: "t1",
  frame_key: "f1",
  name_effect: "fx_0",
  medals: new Map(),
  settings: firstSettings(),
  following: new Set(),
  friends: new Set(),
  blocked: new Set(),
});

const firstSettings = (): UserSettings => ({
  font_size: 2,
  gender_pref: 0,
  accept_dm: true,
  hide_anonymous: false,
  prefs: {},
  blocked_notify_types: [],
});

export const levelOf = (user: Pick<User, "exp">): number => levelOfExp(user.exp);

/** What a user learns of themselves. */
export const userView = (user: User): SiteUser => ({
  id: user.id,
  name: user.name,
  avatar: user.avatar,
  is_admin: user.is_admin,
  is_minor: user.is_minor,
  level: levelOf(user),
  exp: Math.floor(user.exp),
  points: user.points,
  stardust: user.stardust,
  shells: user.shells,
  fym: user.fym,
  title_key: user.title_key,
  frame_key: user.frame_key,
  name_effect: user.name_effect,
});

/** What others learn of them in a list. */
export const personView = (user: User): Person => ({
  id: user.id,
  name: user.name,
  level: levelOf(user),
  avatar: user.avatar,
});

/** Those of them who are there, as lists show them. */
export const peopleIn = ({ users }: People, ids: Set<string>): Person[] =>
  [...ids].flatMap(id => users.get(id) ?? []).map(personView);

export const fansOf = ({ users }: People, { id }: User): User[] =>
  [...users.values()].filter(one => one.following.has(id));

/** Empty for whoever isn't there. */
export const nameOf = ({ users }: People, id: string): string => users.get(id)?.name ?? "";

/** Somebody whom a reader has named. */
export function findPerson({ users }: People, id: unknown): User {
  const user = users.get(textOf(id).trim());
  if (!user) throw new ServiceRefusal("没有找到这位用户。", 400);
  return user;
}

/**
 * The same, as typed by hand. Nobody sees the ids of others, so a name will do that only one has. Where people `near` the
 * reader come first, whoever only seems to bear it is found as well.
 */
export function findTyped(people: People, typed: unknown, near?: User[]): User {
  const text = textOf(typed).trim();
  const wanted = asRead(text);
  const isNamed = ({ name }: User) => (near ? asRead(name) === wanted : name === text);
  const [found, other] = [...people.users.values()].filter(isNamed);
  const meant = near?.find(isNamed) ?? (other ? undefined : found);
  return meant && !people.users.has(text) ? meant : findPerson(people, text);
}

/** Names that look the same are the same. */
const asRead = (name: string): string =>
  name
    .normalize("NFKC")
    .replace(/\p{Default_Ignorable_Code_Point}/gu, "")
    .trim()
    .toLowerCase();

export function userOfToken({ users, tokens }: People, token: string): User | undefined {
  const id = tokens.get(token);
  return id === undefined ? undefined : users.get(id);
}

function openSession({ tokens }: People, user: User): string {
  const token = randomBytes(32).toString("base64url");
  tokens.set(token, user.id);
  return token;
}

function findByEmail({ users }: People, email: string): User | undefined {
  const wanted = email.trim().toLowerCase();
  return [...users.values()].find(user => user.email !== "" && user.email.toLowerCase() === wanted);
}

export async function signIn(
  people: People,
  account: string,
  password: string,
): Promise<{ token: string; user: User }> {
  const user = findByEmail(people, account);
  const known = user?.password;
  // An account that isn't there takes as long as a wrong password.
  const { salt, hash } = known ?? { salt: Buffer.alloc(16), hash: Buffer.alloc(32) };
  const isRight = timingSafeEqual(await derive(password, salt, hash.length), hash);
  if (!user || !known || !isRight) throw new ServiceRefusal("账号或密码不正确。", 400);
  refuseBanned(user);
  return { token: openSession(people, user), user };
}

export async function register(
  people: People,
  { email, password, name, invited_by }: { email: string; password: string; name: string; invited_by?: string },
): Promise<{ token: string; user: User }> {
  const taken = () => new ServiceRefusal("这个邮箱已经注册过了。", 400);
  if (findByEmail(people, email)) throw taken();
  const hashed = await hashPassword(password);
  // Somebody else may have taken it meanwhile.
  if (findByEmail(people, email)) throw taken();
  const user: User = {
    ...newUser(randomUUID(), name, email, unixNow()),
    password: hashed,
    ...(invited_by && people.users.has(invited_by) && { invited_by }),
  };
  people.users.set(user.id, user);
  return { token: openSession(people, user), user };
}

/** Whether somebody wants to be written to alone by this person. */
export const takesLetters = ({ settings, blocked }: User, writer: User): boolean =>
  settings.accept_dm && !blocked.has(writer.id);

/** A ban ends by itself. */
export const isBanned = ({ ban }: User): boolean => !!ban && (ban.until === undefined || ban.until > Date.now() / 1000);

/** Whoever is banned has no say in what others have entrusted to the site either. */
export const isKeeper = (user?: User): boolean => !!user?.is_admin && !isBanned(user);

export function ban(by: User, user: User, days: BanDays): void {
  if (user === by) throw new ServiceRefusal("不能选择自己。", 400);
  user.ban = days === 0 ? {} : { until: unixNow() + days * 86_400 };
}

/** Who is banned can look on, but neither sign in nor send or post anything. */
export function refuseBanned(user: User): void {
  if (!isBanned(user)) return;
  const until = user.ban?.until;
  throw new ServiceRefusal(
    until === undefined ? "账号已被永久封禁。" : `账号已被封禁，解封时间：${formatDate(until)}`,
    403,
  );
}

const HOUR_MS = 3_600_000;

/** The youth mode pauses every talk from ten in the evening until eight, by the clock of China. */
export function refuseAtNight({ is_minor }: User): void {
  const hour = new Date(Date.now() + 8 * HOUR_MS).getUTCHours();
  if (is_minor && (hour >= 22 || hour < 8)) throw new ServiceRefusal("青少年模式下，夜间 22:00-8:00 暂停聊天。", 403);
}

const formatDate = (seconds: number): string =>
  new Date(seconds * 1000).toLocaleString("zh-CN", {
    year: "numeric",
    month: "long",
    day: "numeric",
    hour: "2-digit",
    minute: "2-digit",
  });
