import { useState } from "react";
import { MOST_REVIEW_LETTERS, type ReviewAction, type WorkReview, type WorldReview } from "../../contract/works";
import { Failure, Outcome } from "../controls/outcome";
import { Button, Choices, TextLink } from "../controls/pieces";
import { useKept, useWords } from "../controls/reader";
import { change, usePart } from "../controls/store";
import { useAction } from "../controls/use-action";
import { useLoaded } from "../controls/use-loaded";
import { withColon } from "../languages/languages";
import { useLanguage } from "../languages/use-language";
import { useSession } from "../requests/session";
import { describeRequestError, siteApi } from "../requests/site-api";
import { isInteractiveSource, workKindLabel, written } from "../works/creative-work";
import { useMediaToken } from "../works/media-token";
import { WorkContent } from "../works/work-content";
import { IpField, IpMobileToolbar, LineageNote } from "../works/work-pieces";
import "./works.css";

type Tab = "ip" | "interactive";
type Review = WorkReview | WorldReview;

const paths: Record<Tab, string> = { ip: "/ip/reviews", interactive: "/ip/interactive-reviews" };

const isWorld = (review: Review): review is WorldReview => "app" in review.snapshot;

const workOf = (review: Review): string => (isWorld(review) ? review.snapshot.app.app_id : review.work_id);

/** Where administrators read what waits to be published, and decide. */
export function IpReviewConsole() {
  const { t } = useLanguage();
  const { user } = useSession();
  if (user?.is_admin) return <Reviews />;
  return (
    <main id="l-main" className="content lip-site">
      <IpMobileToolbar />
      <p className="empty">
        {t("admin")} · {t("ip.label.login_required")}
      </p>
    </main>
  );
}

function Reviews() {
  const { lang, t } = useLanguage();
  const token = useMediaToken();
  const place = useKept("review place", createReviewPlace);
  const [tab, setTab] = useState(place.tab);
  // It stays open for whoever reads or writes there when somebody else has decided on it.
  const [review, choose] = useState(place.review);
  Object.assign(place, { tab, review });
  // By work: its author may hand in another edition while somebody writes about this one.
  const opinions = useWords("reviews", noNotes, wordsIn);
  const notes = usePart(opinions, state => state.notes);
  const queue = useLoaded(async () => {
    const items = await siteApi.list<Review>(paths[tab]);
    return items.filter(one => !isWorld(one) || isInteractiveSource(one.snapshot.app));
  }, tab);
  const items = queue.value ?? [];
  const note = (review && notes.get(workOf(review))) ?? "";
  const write = (about: Review, text: string) =>
    change(opinions, { notes: new Map(opinions.state.notes).set(workOf(about), text) });
  const decide = useAction(async (action: ReviewAction) => {
    if (!review) return;
    try {
      await siteApi.post(`${paths[tab]}/${encodeURIComponent(review.revision_id)}`, { action, note });
    } catch (error) {
      // Somebody else may have decided meanwhile.
      void queue.reload();
      // Another one may be open by now.
      throw new Error(`${withColon(review.title, lang)}${describeRequestError(error)}`, { cause: error });
    }
    choose(open => (open === review ? undefined : open));
    write(review, "");
    await queue.reload();
  });

  function open(review?: Review): void {
    choose(review);
    // Why another one couldn't be decided on doesn't matter any more.
    decide.clear();
  }

  const kindOf = (one: Review) => (isWorld(one) ? t("explore") : workKindLabel(one.kind));
  return (
    <main id="l-main" className="content lip-site lip-review">
      <IpMobileToolbar />
      <header className="ui-head">
        <h1>{t("ip.action.review")}</h1>
        <nav className="wr-tabs" aria-label={t("ip.action.review")}>
          <Choices
            of={[
              ["interactive", t("explore")],
              ["ip", t("ip.workshop.title")],
            ]}
            chosen={tab}
            onChoose={tab => {
              setTab(tab);
              open();
            }}
          />
        </nav>
        <TextLink to="/workshop">{t("ip.action.back")}</TextLink>
      </header>
      <div className="lip-queue" aria-busy={queue.isLoading}>
        <Outcome of={{ notice: "", failure: queue.failure || (review ? "" : decide.failure) }} />
        {items.map(one => (
          <button
            key={one.revision_id}
            type="button"
            aria-pressed={one.revision_id === review?.revision_id}
            onClick={() => open(one)}
          >
            <b {...written}>{one.title}</b>
            <small>
              {kindOf(one)} · <bdi translate="no">{one.author_name}</bdi> · v{one.version}
            </small>
          </button>
        ))}
        {queue.value?.length === 0 && <p className="empty">{t("ip.label.empty")}</p>}
        {queue.isLoading && !queue.value && <p className="loading">{t("ip.label.loading")}</p>}
      </div>
      {review && (
        <section className="lip-detail" key={review.revision_id} ref={showDetail}>
          <div className="lip-scroll">
            <h2 {...written}>{review.title}</h2>
            {isWorld(review) ? (
              <WorldDetail review={review} />
            ) : (
              <>
                <LineageNote source={review.snapshot.source} />
                <WorkContent work={{ ...review.snapshot, id: review.work_id, kind: review.kind }} token={token} />
              </>
            )}
          </div>
          <footer>
            {decide.failure && <Failure text={decide.failure} />}
            <IpField label={t("ip.label.review_note")}>
              <textarea
                rows={3}
                maxLength={MOST_REVIEW_LETTERS}
                value={note}
                translate="no"
                onChange={({ target }) => write(review, target.value)}
              />
            </IpField>
            <Button className="primary" disabled={decide.isBusy} onClick={() => void decide.run("approve")}>
              {t("ip.action.approve")}
            </Button>
            <Button disabled={decide.isBusy || !note.trim()} onClick={() => void decide.run("reject")}>
              {t("ip.action.reject")}
            </Button>
          </footer>
        </section>
      )}
    </main>
  );
}

/** What was open when the page was left. */
const createReviewPlace = (): { tab: Tab; review?: Review } => ({ tab: "ip" });

const noNotes = { notes: new Map<string, string>() as ReadonlyMap<string, string> };
const wordsIn = (state: typeof noNotes) => ([...state.notes.values()].some(Boolean) ? state : undefined);

/** In a narrow window it lies below the queue. */
const showDetail = (detail: HTMLElement | null) => detail?.scrollIntoView();

const SECRET = /key|token|password/i;

function WorldDetail({ review }: { review: WorldReview }) {
  const { t } = useLanguage();
  const { app, config } = review.snapshot;
  const settings = Object.entries(config).flatMap(([key, value]) =>
    typeof value === "string" && value && !SECRET.test(key) ? [`${key}\n${value}`] : [],
  );
  return (
    <div className="lip-world">
      <p {...written}>{app.summary}</p>
      <small className="l-muted">{t(app.char_card ? "xiyu" : "explore")}</small>
      <IpField label={t("ip.field.body")}>
        <textarea readOnly rows={6} value={app.description} translate="no" />
      </IpField>
      <IpField label={t("ip.field.prompt")}>
        <textarea readOnly rows={10} value={settings.join("\n\n")} translate="no" />
      </IpField>
    </div>
  );
}
