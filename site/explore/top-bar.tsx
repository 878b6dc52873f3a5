import { type RefObject, useState } from "react";
import { MobileNavButton } from "../controls/page-title";
import { ButtonLink, Choices, Form, TextButton } from "../controls/pieces";
import { WorldIcon } from "../worlds/world-icon";
import { exploreRankings, type Ranking } from "./explore-choices";

interface BarParts {
  ranking: Ranking;
  onRanking(ranking: Ranking): void;
  /** What was searched last. */
  query: string;
  onSearch(query: string): void;
  search: RefObject<HTMLInputElement | null>;
}

export const TopBar = ({ ranking, onRanking, ...searching }: BarParts) => (
  <header className="topbar">
    <MobileNavButton />
    <RankingTabs ranking={ranking} onChange={onRanking} />
    <SearchForm {...searching} />
    <ButtonLink className="l-write" to="/studio">
      去创作
    </ButtonLink>
  </header>
);

const tabs: [ranking: Ranking, name: string][] = [
  ["recommended", "发现"],
  ["latest", "最新"],
  ["weekly", "排行榜"],
];

export function RankingTabs({ ranking, onChange }: { ranking: Ranking; onChange(ranking: Ranking): void }) {
  const isTab = tabs.some(([key]) => key === ranking);
  return (
    <div className="l-ranks wr-tabs" role="group" aria-label="作品榜单">
      <Choices of={tabs} chosen={ranking} onChoose={onChange} />
      <select
        aria-label="作品排序"
        value={isTab ? "" : ranking}
        onChange={event => onChange(event.target.value as Ranking)}
      >
        <option value="" disabled>
          更多
        </option>
        {exploreRankings
          .filter(({ key }) => key !== "recommended" && key !== "latest")
          .map(({ key, name }) => (
            <option key={key} value={key}>
              {name}
            </option>
          ))}
      </select>
    </div>
  );
}

/** Letters are only its own business: nothing else is drawn anew while somebody types. */
function SearchForm({ query, onSearch, search }: Pick<BarParts, "query" | "onSearch" | "search">) {
  const [typed, setTyped] = useState(query);

  function clear(): void {
    setTyped("");
    onSearch("");
  }

  return (
    <Form
      className="search"
      role="search"
      onSend={() => {
        const words = typed.trim();
        setTyped(words);
        onSearch(words);
      }}
    >
      <input
        ref={search}
        type="text"
        enterKeyHint="search"
        placeholder="搜索故事与世界"
        aria-label="搜索故事或世界"
        aria-keyshortcuts="/ Control+k Meta+k"
        value={typed}
        onChange={event => setTyped(event.target.value)}
      />
      {typed ? (
        <TextButton aria-label="清空搜索" onClick={clear}>
          清空
        </TextButton>
      ) : (
        <kbd>/</kbd>
      )}
      <button type="submit" aria-label="搜索作品">
        <WorldIcon name="search" />
      </button>
    </Form>
  );
}
