import { useRef, useState } from "react";
import { Link, useLocation, useNavigate, useParams } from "react-router";
import type { FreeReplies, SiteWorldAnswer, WorldComment, WorldSummary } from "../../contract/online";
import { askText, clearLine } from "../controls/ask";
import { Failure } from "../controls/outcome";
import { MobileNavButton } from "../controls/page-title";
import { Button, Choices, TextLink } from "../controls/pieces";
import { useKept, useLastVisit } from "../controls/reader";
import { useLoaded } from "../controls/use-loaded";
import { createPlace, type Place, usePlace } from "../controls/use-place";
import { titleText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { pathOf, safeHomeReturnPath, signInPath } from "../requests/return-path";
import { useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { usePageName } from "../requests/tab-title";
import { Description } from "../texts/description";
import { WorldCard } from "../worlds/world-card";
import { WorldIcon } from "../worlds/world-icon";
import { worldStyleVars } from "../worlds/world-palette";
import { freeQuota } from "./free-quota";
import "./world.css";
import { WorldComments } from "./world-comments";
import { WorldEntryDock } from "./world-entry-dock";
import { WorldTitleHero } from "./world-title-hero";

/** Where one meets a world before entering it. */
export function WorldTitlePage() {
  const { id = "" } = useParams();
  // Another world begins anew.
  return <TitlePage key={id} id={id} />;
}

/** How the page was left. */
interface Visit extends Place {
  tab: "comments" | "mods";
}

const createVisit = (): Visit => ({ ...createPlace(), tab: "comments" });

interface Mod {
  id: string;
  name: string;
  content: string;
  css: string;
}

function TitlePage({ id }: { id: string }) {
  const { user } = useSession();
  const { lang, dir } = useLanguage();
  const navigate = useNavigate();
  const location = useLocation();
  const signIn = signInPath(pathOf(location));
  const back = safeHomeReturnPath((location.state as { exploreReturnTo?: unknown } | null)?.exploreReturnTo);
  const path = encodeURIComponent(id);
  const entrance = `/play/${path}`;
  const enterButton = useRef<HTMLAnchorElement>(null);

  const world = useLoaded(() => siteApi.get<SiteWorldAnswer>(`/apps/${path}`), id, {
    unexplained: "世界暂时无法打开，请刷新重试",
  });
  const info = useLoaded(() => siteApi.get<FreeReplies>("/apps/free-chat-info", { app_id: id }), id);
  const comments = useListOf<WorldComment>("/apps/comments", id, { page: 1, order: "like" });
  const mods = useListOf<Mod>("/apps/mods", id);
  const similar = useLoaded(
    async () => (await siteApi.get<{ apps?: WorldSummary[] }>("/explore/similar-apps", { app_id: id })).apps ?? [],
    id,
  );
  usePageName(world.value?.app.name ?? "");
  // Whoever is writing about it when it is taken down keeps their words.
  const [wasThere, setWasThere] = useState(false);
  if (!wasThere && world.value && !world.value.app.is_deleted) setWasThere(true);
  // Whoever comes back from a similar world may have met this one twice.
  const visit = useLastVisit(createVisit);
  usePlace(visit, ![world, info, comments, mods, similar].some(({ isLoading }) => isLoading));

  const reload = () => Promise.all([world, info, comments, mods, similar].map(one => one.reload()));

  /** Shows at once what the reader has done. The rest of the page follows. */
  async function mark(path: string, flag: "is_like" | "is_favorite", seen: boolean): Promise<void> {
    if (!user) return void navigate(signIn);
    await siteApi.post(path, { app_id: id, seen });
    world.change(known => ({ ...known, app: { ...known.app, [flag]: !seen } }));
    void reload();
  }

  async function follow({ creator, is_follow }: SiteWorldAnswer["app"]): Promise<void> {
    if (!user) return void navigate(signIn);
    await siteApi.post("/user/follow", { target_id: creator?.id, seen: is_follow });
    await reload();
  }

  const unsent = useKept(`report ${id}`, () => ({ reason: { text: "" }, detail: { text: "" } }));
  async function reportWorld(): Promise<string | undefined> {
    if (!user) return void navigate(signIn);
    const reason = await askText("举报原因（必填，如：内容违规/侵权/广告/其他）", unsent.reason);
    if (!reason?.trim()) return;
    // Whoever has nothing to add closes the question, and the report is sent all the same.
    const detail = (await askText("补充说明（选填）", unsent.detail, "不补充，直接提交")) ?? "";
    await siteApi.post("/reports", { target_type: "app", target_id: id, reason, detail });
    clearLine(unsent.reason, reason);
    clearLine(unsent.detail, detail);
    return "举报已提交，平台将在 24 小时内处理。感谢您的监督！";
  }

  if (!world.value) return <Unopened failure={world.failure} back={back} onRetry={reload} />;

  const { app, cfg } = world.value;
  const quota = info.isLoading ? undefined : freeQuota(info.value, cfg);
  const questions = cfg.suggested_questions ?? [];
  return (
    <main id="l-main" className="content" lang="zh-Hans" dir="ltr" style={worldStyleVars(app)}>
      <nav className="l-crumb" aria-label="当前位置" dir={dir}>
        <MobileNavButton />
        <Link to={back} lang={lang}>
          <WorldIcon name="back" />
          {titleText("back", lang)}
        </Link>
        <span translate="no">{app.name}</span>
      </nav>
      <article className="l-title-sheet">
        <WorldTitleHero
          world={app}
          quota={quota}
          entrance={entrance}
          enterButton={enterButton}
          onLike={() => mark("/apps/like", "is_like", app.is_like)}
          onFavorite={() => mark("/apps/favorite", "is_favorite", app.is_favorite)}
          onFollow={() => follow(app)}
          onReport={reportWorld}
        />
        <div className="l-title-body">
          <section>
            <h2>卷中世界</h2>
            <Description text={app.description || app.summary || "暂无介绍"} />
          </section>
          {questions.length > 0 && (
            <aside>
              <h2>猜你想问</h2>
              {questions.map(question => (
                <Link
                  key={question}
                  className="tag"
                  to={`${entrance}?q=${encodeURIComponent(question)}`}
                  translate="no"
                >
                  {question}
                </Link>
              ))}
            </aside>
          )}
        </div>
      </article>
      {wasThere && (
        <Talk {...{ id, visit, comments, signIn }} mods={mods.items} isSignedIn={!!user} onChanged={reload} />
      )}
      {!!similar.value?.length && (
        <section className="l-similar">
          <h2>相似作品</h2>
          <div className="l-world-grid">
            {similar.value.map(one => (
              <WorldCard key={one.id} app={one} />
            ))}
          </div>
        </section>
      )}
      <footer className="l-muted l-closing">
        <p translate="no">✦ {app.name || "澜庭汐屿"} ✦</p>
        <p>探索角色、故事与想象力共同生长的 AI 互动宇宙。</p>
      </footer>
      <WorldEntryDock name={app.name} quota={quota} entrance={entrance} enterButton={enterButton} />
    </main>
  );
}

interface UnopenedParts {
  failure: string;
  /** Where the reader came from. */
  back: string;
  onRetry(): Promise<unknown>;
}

/** Until the world has come, or when it can't. */
function Unopened({ failure, back, onRetry }: UnopenedParts) {
  const { lang, dir } = useLanguage();
  return (
    <main id="l-main" className="content" lang={lang} dir={dir}>
      <MobileNavButton />
      {failure ? (
        <div className="l-unopened">
          <Failure text={failure} />
          <div className="ui-actions">
            <Button className="primary" onClick={() => void onRetry()}>
              {titleText("retry", lang)}
            </Button>
            <TextLink to={back}>{titleText("back", lang)}</TextLink>
          </div>
        </div>
      ) : (
        <p className="loading">{titleText("loading", lang)}</p>
      )}
    </main>
  );
}

interface TalkParts {
  id: string;
  visit: Visit;
  comments: ListOf<WorldComment>;
  mods: Mod[];
  isSignedIn: boolean;
  signIn: string;
  onChanged(): Promise<unknown>;
}

/** What readers say about the world, and what they have made of it. */
function Talk({ id, visit, comments, mods, isSignedIn, signIn, onChanged }: TalkParts) {
  const [tab, setTab] = useState(visit.tab);
  return (
    <section className="l-talk">
      <div className="wr-tabs">
        <Choices
          of={[
            ["comments", `评论（${comments.items.length}）`],
            ["mods", `Mod（${mods.length}）`],
          ]}
          chosen={tab}
          onChoose={tab => {
            visit.tab = tab;
            setTab(tab);
          }}
        />
      </div>
      <div hidden={tab !== "comments"}>
        <WorldComments
          world={id}
          comments={comments.isLoading ? undefined : comments.items}
          isSignedIn={isSignedIn}
          signIn={signIn}
          onChanged={onChanged}
        />
      </div>
      {tab === "mods" && <Mods mods={mods} />}
    </section>
  );
}

type ListOf<Item> = Pick<ReturnType<typeof useListOf<Item>>, "isLoading" | "items">;

/** A list beside the world, which isn't missed when it doesn't come. */
function useListOf<Item>(path: string, world: string, params = {}) {
  const list = useLoaded(() => siteApi.list<Item>(path, { app_id: world, ...params }), world);
  return { ...list, items: list.value ?? [] };
}

const Mods = ({ mods }: { mods: Mod[] }) =>
  mods.length === 0 ? (
    <p className="empty">作者暂未发布 Mod</p>
  ) : (
    <ul>
      {mods.map(({ id, name, content, css }) => (
        <li key={id} className="l-mod" translate="no">
          <b>{name}</b>
          <pre>{content || css}</pre>
        </li>
      ))}
    </ul>
  );
