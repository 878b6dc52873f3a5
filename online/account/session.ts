import { randomUUID } from "node:crypto";
import { type Fields, textOf } from "../../contract/loose-values";
import {
  type Announcement,
  longestTicket,
  type SignedIn,
  type SiteContact,
  type SiteLook,
  type Ticket,
  ticketCategories,
} from "../../contract/online";
import { unixNow } from "../../contract/unix-time";
import { ServiceRefusal } from "../../service/service-request";
import { noteVisit, welcome } from "../readers/growth";
import type { LedgerRecords } from "../readers/ledger";
import { type NoticeRecords, noticesOf } from "../readers/notices";
import { type PeopleRecords, register, signIn, userView } from "../readers/people";
import { type Call, existing, type Table, type UserCall } from "../requests/call";
import { pageOf, readOptional, readWords } from "../requests/fields";
import { findOperation, type Outcomes } from "../requests/outcomes";

export interface SessionRecords extends PeopleRecords, NoticeRecords, LedgerRecords {
  outcomes: Outcomes;
  announcements: Announcement[];
  look: SiteLook;
  contact: SiteContact;
  /** Newest first. */
  tickets: StoredTicket[];
}

export interface StoredTicket extends Ticket {
  user_id: string;
}

/** Signing in, what stands around every page, and help. */
export const session: Table<SessionRecords> = {
  everybody: {
    "POST /auth/login": async ({ site }, { account, password }): Promise<SignedIn> => {
      const { token, user } = await signIn(site.people, textOf(account), textOf(password));
      noteVisit(user);
      return { token, user: userView(user) };
    },
    "POST /auth/register": registerReader,
    "GET /site/ui": ({ site: { look, contact } }) => ({ ui: look, contact }),
    "GET /system/announcements": ({ site }) => ({ items: site.announcements }),
  },
  users: {
    "GET /auth/me": ({ user }) => {
      noteVisit(user);
      return { user: userView(user) };
    },
    "GET /operations/:id": async ({ site, user }, { id }) =>
      existing(await findOperation(site.outcomes, user.id, textOf(id))),
    "GET /user/notifications": ({ site, user }) => {
      const items = noticesOf(site.notices, user);
      return { items, unread: items.filter(notice => !notice.is_read).length };
    },
    // `seen` is the newest that stood on the page. What has come since hasn't been read.
    "POST /user/notifications/read": ({ site, user }, { seen }) => {
      const notices = noticesOf(site.notices, user);
      const newest = Math.max(
        notices.findIndex(({ id }) => id === seen),
        0,
      );
      for (const notice of notices.slice(newest)) notice.is_read = true;
    },
    "GET /feedback": ({ site, user }, fields) => {
      const own = site.tickets.filter(ticket => ticket.user_id === user.id);
      return { items: pageOf(own, fields, 10).map(ticketView), total: own.length };
    },
    "GET /feedback/:id": ({ site, user }, { id }) => ({
      feedback: ticketView(existing(site.tickets.find(one => one.id === id && one.user_id === user.id))),
    }),
  },
  writers: { "POST /feedback": addTicket },
};

async function registerReader({ site }: Call<SessionRecords>, fields: Fields): Promise<SignedIn> {
  const email = textOf(fields.email).trim();
  const password = textOf(fields.password);
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email)) throw new Error("请填写有效的邮箱地址。");
  if (password.length < 8) throw new Error("密码至少需要 8 个字符。");
  if (fields.age_verified !== true) throw new Error("请先确认已年满 16 周岁并同意用户协议。");
  const name = readWords(fields.name, 20, 2);
  const { token, user } = await register(site.people, { email, password, name, invited_by: textOf(fields.ref) });
  welcome(site, user);
  return { token, user: userView(user) };
}

const ticketView = ({ user_id: _, ...ticket }: StoredTicket): Ticket => ticket;

function addTicket({ site, user }: UserCall<SessionRecords>, fields: Fields): { feedback: Ticket } {
  const category = ticketCategories.find(one => one === fields.category);
  if (!category) throw new ServiceRefusal("请选择反馈类型。", 400);
  const ticket: StoredTicket = {
    id: randomUUID(),
    user_id: user.id,
    category,
    content: readWords(fields.content, longestTicket.content, 4),
    contact: readOptional(fields.contact, longestTicket.contact),
    status: "pending",
    reply: "",
    created_at: unixNow(),
  };
  site.tickets.unshift(ticket);
  return { feedback: ticketView(ticket) };
}
