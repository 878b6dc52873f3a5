import { useParams } from "react-router";
import type { PublicProfile, WorldSummary } from "../../contract/online";
import { ActionButton } from "../controls/action-button";
import { Arriving } from "../controls/arriving";
import { MobileNavButton } from "../controls/page-title";
import { Avatar, PersonName, TitleChip } from "../controls/person";
import { Choices } from "../controls/pieces";
import { useLastVisit } from "../controls/reader";
import { change, type Store, usePart } from "../controls/store";
import { useLoaded } from "../controls/use-loaded";
import { useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { usePageName } from "../requests/tab-title";
import { WorldCover } from "../worlds/world-cover";
import { worldStyleVars } from "../worlds/world-palette";
import "../worlds/world-card.css";
import "./profile.css";

/** Somebody of the site, as everybody sees them. */
export function PublicProfilePage() {
  const { id = "" } = useParams();
  // Somebody else begins anew.
  return (
    <main id="l-main" className="content" lang="zh-Hans" dir="ltr">
      <ProfileOf key={id} id={id} />
    </main>
  );
}

type Tab = "apps" | "likes" | "favorites";

function ProfileOf({ id }: { id: string }) {
  const view = useLastVisit((): Store<{ tab: Tab }> => ({ state: { tab: "apps" }, listeners: new Set() }));
  const tab = usePart(view, state => state.tab);
  const profile = useLoaded(() => siteApi.get<PublicProfile>("/user/public", { id }), id, { part: tab });
  const marked = useLoaded(
    () => siteApi.get<{ apps: WorldSummary[] }>(`/user/public/${tab}`, { id }),
    tab === "apps" ? null : tab,
  );
  usePageName(profile.value?.profile.name ?? "");
  const words = [
    ["apps", `作品（${profile.value?.apps.length ?? 0}）`],
    ["likes", "点赞"],
    ["favorites", "收藏"],
  ] as const;
  return (
    <>
      {!profile.value && <MobileNavButton />}
      <Arriving of={profile}>
        {value => (
          <div className="l-profile">
            <ProfileHead
              value={value}
              id={id}
              onFollow={async () => {
                await siteApi.post("/user/follow", { target_id: id, seen: value.profile.is_followed });
                await profile.reload();
              }}
            />
            <div className="wr-tabs">
              <Choices of={words} chosen={tab} onChoose={tab => change(view, { tab })} />
            </div>
            {tab === "apps" ? (
              <Works apps={value.apps} />
            ) : (
              <Arriving of={marked}>{({ apps }) => <Works apps={apps} />}</Arriving>
            )}
          </div>
        )}
      </Arriving>
    </>
  );
}

interface HeadParts {
  value: PublicProfile;
  id: string;
  onFollow(): Promise<unknown>;
}

function ProfileHead({ value: { profile, apps, medals }, id, onFollow }: HeadParts) {
  const { user } = useSession();
  const { name, avatar, frame_key, is_followed } = profile;
  const isPicture = /^(?:\/|http)/.test(avatar);
  const figure = new Intl.NumberFormat("zh-Hans");
  return (
    <header>
      <Avatar avatar={isPicture ? avatar : (Array.from(name)[0] ?? "?")} frame={frame_key} size={78} />
      <div>
        <div className="l-profile-name">
          <MobileNavButton />
          <h1>
            <PersonName name={name} name_effect={profile.name_effect || undefined} />
          </h1>
          <TitleChip titleKey={profile.title_key} />
          <span>Lv.{profile.level}</span>
        </div>
        <p className="l-bio" translate="no">
          {profile.bio || "这个人很懒，什么也没有留下..."}
        </p>
        <p className="l-counts">
          <span>
            关注 <b>{figure.format(profile.following)}</b>
          </span>
          <span>
            粉丝 <b>{figure.format(profile.fans)}</b>
          </span>
          <span>
            作品 <b>{figure.format(apps.length)}</b>
          </span>
          {medals.length > 0 && (
            <span className="l-medal-row">
              {medals.map(({ medal_key, name }) => (
                <span key={medal_key} role="img" aria-label={name} title={name}>
                  🏅
                </span>
              ))}
            </span>
          )}
        </p>
      </div>
      {user && user.id !== id && (
        <ActionButton className={is_followed ? "" : "primary"} isPressed={is_followed} action={onFollow}>
          {is_followed ? "已关注" : "+ 关注"}
        </ActionButton>
      )}
    </header>
  );
}

function Works({ apps }: { apps: WorldSummary[] }) {
  if (apps.length === 0) return <p className="empty">暂无内容</p>;
  return (
    <div className="l-world-grid">
      {apps.map(app => (
        <Work key={app.id} app={app} />
      ))}
    </div>
  );
}

const Work = ({ app }: { app: WorldSummary }) => (
  <article className="app-card l-world-card" style={worldStyleVars(app)}>
    <a
      className="l-world-card-link"
      href={`/app/${encodeURIComponent(app.id)}`}
      target="_blank"
      rel="noopener noreferrer"
    >
      <div className="cover">
        <WorldCover app={app} />
        {!app.cover && (
          <span className="l-coverless" aria-hidden="true">
            🎭
          </span>
        )}
      </div>
      <div className="info">
        <h3 translate="no">{app.name}</h3>
        <p className="l-summary" translate="no">
          {app.summary}
        </p>
        <p className="l-meta">
          <span>▶ {(app.play_count || 0).toLocaleString("zh-Hans")}</span>
          <span>⭐ {app.rating_count ? (app.rating_sum / app.rating_count).toFixed(1) : "-"}</span>
        </p>
      </div>
    </a>
  </article>
);
