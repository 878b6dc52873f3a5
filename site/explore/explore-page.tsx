import { memo, useDeferredValue, useRef, useState } from "react";
import { useLocation, useNavigate } from "react-router";
import type { WorldSummary } from "../../contract/online";
import { PageTurner } from "../controls/page-turner";
import { ButtonLink, Choices, TextButton } from "../controls/pieces";
import { signInPath } from "../requests/return-path";
import { useSession } from "../requests/session";
import { WorldCard } from "../worlds/world-card";
import { exploreGenres, isSignInRanking, personalRankings, type Ranking, rankingLink } from "./explore-choices";
import { ExploreEntrance } from "./explore-entrance";
import "./explore.css";
import { type ExploreView, initialExploreView, keepForSignIn, useExploreViewPersistence } from "./explore-view";
import { Colophon, useHomeStrips } from "./home-strips";
import { ModelBar } from "./model-bar";
import { scrollToWorldLibrary } from "./scroll-to-library";
import { TopBar } from "./top-bar";
import { PAGE_SIZE, useWorldLibrary } from "./world-library";

/** The site's first page: a map of worlds, and below it the shelves. */
export function ExplorePage() {
  const { user } = useSession();
  const [first] = useState(() => initialExploreView(user?.id));
  const [view, setView] = useState<ExploreView>(first);
  const { ranking, query, genre } = view;
  const closedList = !user && isSignInRanking(ranking) ? ranking : null;
  const library = useWorldLibrary(view, !!closedList);
  const { apps, total, page } = (!library.failure && library.value) || { apps: none, total: 0, page: view.page };
  const { strips, areComplete } = useHomeStrips();
  const search = useRef<HTMLInputElement>(null);
  const nameRanking = useRankingAddress();
  useExploreViewPersistence(view, {
    reader: user?.id,
    scroll: first.scroll,
    isComplete: areComplete && !library.isLoading && apps.length > 0,
  });

  /** Another list begins with its first page. */
  const show = (choice: Partial<ExploreView>) => setView({ ...view, page: 1, ...choice });

  function showRanking(ranking: Ranking): void {
    show({ ranking });
    nameRanking(ranking);
    scrollToWorldLibrary();
  }

  function showGenre(chosen: ExploreView["genre"]): void {
    show({ genre: chosen === genre ? "" : chosen });
    scrollToWorldLibrary();
  }

  function showFound(words: string): void {
    if (words === query && view.page === 1) void library.reload();
    else show({ query: words });
    scrollToWorldLibrary({ focus: true });
  }

  function turnTo(page: number): void {
    show({ page });
    scrollToWorldLibrary({ focus: true });
  }

  return (
    <main id="l-main" className="content" lang="zh-Hans" dir="ltr">
      <TopBar ranking={ranking} onRanking={showRanking} query={query} onSearch={showFound} search={search} />
      <ExploreEntrance
        search={search}
        worlds={apps}
        isLoading={library.isLoading}
        failure={library.failure}
        genre={genre}
        onGenre={genre => show({ genre })}
        onRetry={() => void library.reload()}
      />
      {strips}
      <section className="l-library" id="l-world-library" aria-busy={library.isLoading}>
        <header>
          <h2>探索全部世界</h2>
          <div className="l-words">
            <Choices
              of={[["", "全部"], ...exploreGenres.map(one => [one, one] as const)]}
              className="chip"
              chosen={genre}
              onChoose={showGenre}
            />
          </div>
          {library.isLoading && apps.length > 0 && <p role="status">加载中…</p>}
        </header>
        {closedList ? (
          <SignInPrompt list={closedList} onLeave={() => keepForSignIn(view)} />
        ) : apps.length > 0 ? (
          <WorldGrid apps={apps} isWhole={first.scroll > 0} />
        ) : library.isLoading ? (
          <p className="loading">加载中…</p>
        ) : (
          <div className="empty">
            <p>{library.failure || "还没找到相遇的世界，换个关键词或题材试试。"}</p>
            {library.failure && <TextButton onClick={() => void library.reload()}>重新加载</TextButton>}
          </div>
        )}
        <PageTurner {...{ page, total, turnTo }} size={PAGE_SIZE} />
      </section>
      <ModelBar />
      <Colophon />
    </main>
  );
}

const none: WorldSummary[] = [];

/** An address that names a list of the reader's own goes on naming the one that is shown. */
function useRankingAddress(): (ranking: Ranking) => void {
  const { search } = useLocation();
  const navigate = useNavigate();
  return ranking => {
    const query = new URLSearchParams(search);
    if (!isSignInRanking(query.get("ranking"))) return;
    if (isSignInRanking(ranking)) query.set("ranking", ranking);
    else query.delete("ranking");
    void navigate({ pathname: "/", search: String(query) }, { replace: true });
  };
}

/** About two rows. */
const AT_ONCE = 10;

/**
 * The first cards of a list are there with the next picture, and the others right after it. Until then, those of the old
 * list keep their place. `isWhole`: the reader comes back to somewhere among them.
 */
const WorldGrid = memo(({ apps, isWhole }: { apps: WorldSummary[]; isWhole: boolean }) => {
  const settled = useDeferredValue(apps, isWhole ? apps : none);
  const first = apps.slice(0, AT_ONCE);
  // A short list has no room for them.
  const others = apps.length > AT_ONCE ? settled.slice(AT_ONCE) : none;
  const cards = [...first, ...others.filter(({ id }) => !first.some(one => one.id === id))];
  return (
    <div className="l-world-grid">
      {cards.map(app => (
        <Card key={app.id} app={app} />
      ))}
    </div>
  );
});

const Card = memo(WorldCard);

interface PromptParts {
  list: keyof typeof personalRankings;
  onLeave(): void;
}

const SignInPrompt = ({ list, onLeave }: PromptParts) => (
  <div className="l-signin-prompt" role="status">
    <h3>登录后查看{personalRankings[list]}</h3>
    <p>登录后会返回当前筛选，继续寻找你关注的世界。</p>
    <ButtonLink className="primary" to={signInPath(rankingLink(list))} onClick={onLeave}>
      登录并返回此列表
    </ButtonLink>
  </div>
);
