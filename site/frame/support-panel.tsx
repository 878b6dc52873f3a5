import { type ReactNode, use, useMemo, useState } from "react";
import { useNavigate } from "react-router";
import {
  longestTicket,
  type SiteContact,
  type Ticket,
  type TicketCategory,
  ticketCategories,
} from "../../contract/online";
import { ActionButton } from "../controls/action-button";
import { Arriving } from "../controls/arriving";
import { copy } from "../controls/copy";
import { PageTurner } from "../controls/page-turner";
import { Button, Choices, Form, TextButton } from "../controls/pieces";
import type { SupportTab } from "../controls/support";
import { Time } from "../controls/time";
import { useTold } from "../controls/use-action";
import { type Loaded, useLoaded } from "../controls/use-loaded";
import { useWriting } from "../controls/use-writing";
import { WordingContext } from "../controls/wording";
import { useLanguage } from "../languages/use-language";
import { useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import "./support-panel.css";

/** Of a ticket that was just sent, perhaps only the number is known. */
export type KnownTicket = Pick<Ticket, "id" | "status"> & Partial<Ticket>;

/** What is there again when the panel is opened once more, beside what is written. */
export interface SupportMemory {
  /** The ticket that was sent last. */
  receipt?: KnownTicket;
  /** The one that is being read. */
  ticket?: KnownTicket;
  /** Of the list of tickets, from 1. */
  page: number;
}

interface PanelParts {
  tab: SupportTab;
  setTab(tab: SupportTab): void;
  memory: SupportMemory;
  onMemory(fields: Partial<SupportMemory>): void;
  /** Where the site's keepers can be reached. */
  channels: SiteContact;
  onClose(): void;
}

const tabs: [tab: SupportTab, label: string][] = [
  ["feedback", "support.new"],
  ["mine", "support.mine"],
  ["contact", "support.contact"],
];

const categoryLabels = { 投诉: "support.complaint", 建议: "support.suggestion", 其他: "support.other" };

export function SupportPanel(parts: PanelParts) {
  const { tab, setTab, channels } = parts;
  const { t } = useLanguage();
  const { user } = useSession();
  return (
    <>
      <div className="l-words" role="group" aria-label={t("support.title")}>
        <Choices of={tabs.map(([tab, label]) => [tab, t(label)])} chosen={tab} onChoose={setTab} />
      </div>
      {tab === "contact" ? (
        <Channels {...channels} />
      ) : !user ? (
        <SignedOut {...parts} />
      ) : tab === "mine" ? (
        <Tickets {...parts} />
      ) : (
        <Feedback {...parts} />
      )}
    </>
  );
}

function SignedOut({ setTab, onClose }: PanelParts) {
  const { t } = useLanguage();
  const navigate = useNavigate();
  return (
    <div className="wr-empty">
      <p>{t("support.login")}</p>
      <div className="ui-actions">
        <Button
          className="primary"
          onClick={() => {
            onClose();
            void navigate("/auth?mode=login");
          }}
        >
          {t("login")}
        </Button>
        <TextButton onClick={() => setTab("contact")}>{t("support.contact")}</TextButton>
      </div>
    </div>
  );
}

const SHORTEST = 4;

/** Whoever writes once more means the same kind. */
type OwnTicket = { content: string; contact: string; category?: TicketCategory };

function Feedback({ memory: { receipt }, onMemory, setTab }: PanelParts) {
  const { t } = useLanguage();
  const [wasShort, setShort] = useState(false);
  // The panel may be closed before the answer comes.
  const told = useTold("outcome of support");
  const {
    fields,
    write,
    sending: submitFeedback,
  } = useWriting<OwnTicket>(
    { content: "", contact: "" },
    async ({ content, contact, category = "投诉", request_id }) => {
      onMemory({ receipt: undefined });
      const body = { category, content: content.trim(), contact: contact.trim(), request_id };
      const answer = await siteApi.post<{ feedback?: Ticket; id?: string }>("/feedback", body);
      onMemory({ receipt: answer.feedback ?? { id: answer.id ?? "", status: "pending" } });
      return t("support.sent");
    },
    "support",
    told,
  );
  const isShort = fields.content.trim().length < SHORTEST;
  const failure = wasShort && isShort ? t("support.required") : told.failure;

  function submit(): void {
    setShort(isShort);
    if (!isShort) void submitFeedback.run();
  }

  return (
    <>
      <div className="ui-hidden" role="status">
        {told.notice}
      </div>
      {receipt && (
        <section className="l-info">
          <h3>{t("support.sent")}</h3>
          {receipt.id && <TicketNumber key={receipt.id} id={receipt.id} />}
          <p>{t("support.follow_up")}</p>
          <TextButton
            onClick={() => {
              onMemory({ page: 1, ticket: receipt.id ? receipt : undefined });
              setTab("mine");
            }}
          >
            {t("support.view")}
          </TextButton>
        </section>
      )}
      <Form className="l-support-form" noValidate onSend={submit}>
        <label className="ui-field">
          {t("support.type")}
          <select
            value={fields.category}
            onChange={({ target }) => write({ category: target.value as TicketCategory })}
          >
            {ticketCategories.map(one => (
              <option key={one} value={one}>
                {t(categoryLabels[one])}
              </option>
            ))}
          </select>
        </label>
        <label className="ui-field">
          {t("support.content")}
          <textarea
            className="ui-sheet"
            maxLength={longestTicket.content}
            required
            aria-invalid={!!failure}
            placeholder={t("support.content_hint")}
            value={fields.content}
            onChange={({ target }) => write({ content: target.value })}
          />
        </label>
        <label className="ui-field">
          {t("support.contact_optional")}
          <input
            maxLength={longestTicket.contact}
            autoComplete="email"
            placeholder={t("support.contact_hint")}
            value={fields.contact}
            onChange={({ target }) => write({ contact: target.value })}
          />
        </label>
        {failure && (
          <p className="ui-error" role="alert">
            {failure}
          </p>
        )}
        <Button type="submit" className="primary" disabled={submitFeedback.isBusy}>
          {t(submitFeedback.isBusy ? "ip.label.loading" : "support.new")}
        </Button>
      </Form>
    </>
  );
}

function TicketNumber({ id }: { id: string }) {
  const { t } = useLanguage();
  const [word, setWord] = useState("");
  return (
    <p className="l-ticket-number">
      {t("support.ticket")} <code dir="ltr">{id}</code>
      <TextButton
        onClick={() =>
          copy(id).then(
            () => setWord(t("support.copied")),
            () => setWord(`${t("support.ticket")}: ${id}`),
          )
        }
      >
        {t("support.copy")}
      </TextButton>
      <span role="status">{word}</span>
    </p>
  );
}

/** What the reader has written to the site's keepers, and what they answered. */
function Tickets(parts: PanelParts) {
  const { t } = useLanguage();
  const wording = use(WordingContext);
  const unread = useMemo(() => ({ ...wording, describe: () => t("support.list_error") }), [wording, t]);
  const { ticket } = parts.memory;
  return (
    <WordingContext value={unread}>
      {ticket ? <OneTicket key={ticket.id} {...parts} known={ticket} /> : <TicketList {...parts} />}
    </WordingContext>
  );
}

const PER_PAGE = 10;

function TicketList({ memory: { page }, onMemory, setTab }: PanelParts) {
  const { t } = useLanguage();
  const list = useLoaded(
    () => siteApi.get<{ items: Ticket[]; total: number }>("/feedback", { page, limit: PER_PAGE }),
    "own",
    { part: page },
  );
  return (
    <section>
      <Head title={t("support.mine")} of={list} />
      <Arriving of={list}>
        {({ items, total }) => (
          <>
            {!items.length && (
              <div className="wr-empty">
                <h3>{t("support.history_empty")}</h3>
                <p>{t("support.history_hint")}</p>
                <Button onClick={() => setTab("feedback")}>{t("support.new")}</Button>
              </div>
            )}
            <ul className="l-tickets">
              {items.map(ticket => (
                <li key={ticket.id}>
                  <button type="button" onClick={() => onMemory({ ticket })}>
                    <b>{t(categoryLabels[ticket.category] ?? "support.other")}</b>
                    <Status status={ticket.status} />
                    <span className="l-ticket-words" translate="no">
                      {ticket.content}
                    </span>
                    <small>
                      <bdi>{ticket.id}</bdi> <TicketTime at={ticket.created_at} />
                    </small>
                  </button>
                </li>
              ))}
            </ul>
            <PageTurner
              {...{ page, total }}
              size={PER_PAGE}
              isLoading={list.isLoading}
              labels={[t("pagination.previous"), t("pagination.next")]}
              turnTo={page => onMemory({ page })}
            />
          </>
        )}
      </Arriving>
    </section>
  );
}

function OneTicket({ known, onMemory }: PanelParts & { known: KnownTicket }) {
  const { t } = useLanguage();
  const loaded = useLoaded(
    async () => (await siteApi.get<{ feedback?: Ticket }>(`/feedback/${encodeURIComponent(known.id)}`)).feedback,
    known.id,
  );
  const { status, created_at, content, reply } = loaded.value ?? known;
  return (
    <section className="l-ticket">
      <Head
        title={<TextButton onClick={() => onMemory({ ticket: undefined })}>{t("ip.action.back")}</TextButton>}
        of={loaded}
      />
      <TicketNumber id={known.id} />
      <p className="ui-actions">
        <Status status={status} />
        <TicketTime at={created_at} />
      </p>
      <p className="l-ticket-words" translate="no">
        {content}
      </p>
      <h3>{t("support.reply")}</h3>
      <Arriving of={loaded}>
        {() => <p translate={reply ? "no" : undefined}>{reply || t("support.awaiting")}</p>}
      </Arriving>
    </section>
  );
}

function Head({ title, of: { value, isLoading, reload, refresh } }: { title: ReactNode; of: Loaded<unknown> }) {
  const { t } = useLanguage();
  const again = t("ip.action.refresh");
  return (
    <div className="l-support-head">
      <h3>{title}</h3>
      {/* What has never come says so itself. */}
      <ActionButton className="text" disabled={isLoading} busy={again} action={value ? refresh : reload}>
        {again}
      </ActionButton>
    </div>
  );
}

/** A status that isn't known waits, as far as the reader is concerned. */
function Status({ status }: { status: string }) {
  const { t } = useLanguage();
  const known = ["pending", "resolved", "closed"].includes(status) ? status : "pending";
  return (
    <span className={`of-status ${known === "pending" ? "" : "done"} ${status}`}>{t(`support.status.${known}`)}</span>
  );
}

function TicketTime({ at }: { at: number | undefined }) {
  const { lang } = useLanguage();
  return <Time at={at}>{time => time.toLocaleString(lang, { dateStyle: "medium", timeStyle: "short" })}</Time>;
}

function Channels({ qq, wechat, email }: SiteContact) {
  const { t } = useLanguage();
  const channels = [
    ["QQ", qq],
    ["WeChat", wechat],
    ["Email", email],
  ].filter(([, value]) => value);
  return (
    <section className="l-channels">
      <p>{t("support.public_hint")}</p>
      <dl translate="no">
        {channels.map(([name, value = ""]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(value) ? <a href={`mailto:${value}`}>{value}</a> : value}</dd>
          </div>
        ))}
      </dl>
      {!channels.length && <p className="l-muted">{t("support.contact_unavailable")}</p>}
    </section>
  );
}
