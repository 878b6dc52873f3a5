import type { CSSProperties, ReactNode } from "react";
import { frameClassOf, nameEffects } from "../../contract/member-titles";
import type { Decor, Ornament } from "../../contract/online";
import { Arriving } from "../controls/arriving";
import { Outcome } from "../controls/outcome";
import { TitleChip } from "../controls/person";
import { useAction } from "../controls/use-action";
import { useLoaded } from "../controls/use-loaded";
import { tellOfSettings } from "../requests/news";
import { siteApi } from "../requests/site-api";
import type { SettingsParts } from "./tab-parts";

type Worn = Partial<Record<"title" | "frame" | "name_effect", string>>;

/** Everybody sees it at once beside the reader's name. */
export function DecorPage({ user }: SettingsParts) {
  const decor = useLoaded(() => siteApi.get<Decor>("/user/decor"), user.id);
  const equipDecor = useAction(async (choice: Worn, said: string) => {
    const { title, frame, name_effect } = await siteApi.post<Worn>("/user/decor/equip", choice);
    decor.change(before => ({
      ...before,
      title_key: title ?? before.title_key,
      frame_key: frame ?? before.frame_key,
      name_effect: name_effect ?? before.name_effect,
    }));
    tellOfSettings();
    return said;
  });
  const choice = (wish: Worn, said: string) => ({
    isResting: equipDecor.isBusy,
    onClick: () => void equipDecor.run(wish, said),
  });
  return (
    <>
      <h3>我的装扮</h3>
      <div className="l-told-above">
        <Outcome of={equipDecor} />
      </div>
      <Arriving of={decor}>
        {({ titles, frames, title_key, frame_key, name_effect, tier = 0 }) => (
          <>
            <section>
              <h4>🏅 称号（已解锁 → 点击随意更换）</h4>
              <div className="l-decor l-decor-titles">
                {titles.map(one => (
                  <Choice
                    key={one.key}
                    isWorn={one.key === title_key}
                    note={
                      one.key === title_key ? "✅ 佩戴中" : one.special ? "邀请解锁" : `Lv.${one.tier * 10 + 1} 解锁`
                    }
                    {...choice({ title: one.key }, `已佩戴称号：${one.name}`)}
                  >
                    <TitleChip titleKey={one.key} name={one.name} />
                  </Choice>
                ))}
              </div>
            </section>
            <section>
              <h4>🖼 头像框（点击佩戴已解锁）</h4>
              <div className="l-decor l-decor-frames">
                {frames.map(one => (
                  <Choice
                    key={one.key}
                    isWorn={one.key === frame_key}
                    note={one.key === frame_key ? "✅ 佩戴中" : one.special ? one.name : `${one.tier + 1} 号框`}
                    {...choice({ frame: one.key }, `已佩戴：${one.name || `${one.tier + 1} 境头像框`}`)}
                  >
                    <span
                      className={`avatar rank-ava ${frameClassOf(one.key)}`}
                      style={{ "--size": "52px" } as CSSProperties}
                    >
                      <span aria-hidden="true">{signOf(one)}</span>
                    </span>
                  </Choice>
                ))}
              </div>
            </section>
            <section>
              <h4>✨ 特效文字装扮（按等级解锁，点击佩戴）</h4>
              <div className="l-decor l-decor-names">
                {nameEffects.map(one => (
                  <Choice
                    key={one.key}
                    isWorn={one.key === name_effect}
                    isLocked={one.tier > tier}
                    note={one.key === name_effect ? "✅ 使用中" : `Lv.${one.tier * 10 + 1} 解锁`}
                    {...choice({ name_effect: one.key }, `已佩戴：${one.label}`)}
                  >
                    <span className={`fx-name ${one.key}`}>{one.label}</span>
                  </Choice>
                ))}
              </div>
              <p className="l-muted">佩戴后你的昵称在侧栏/论坛/个人主页展示特效</p>
            </section>
          </>
        )}
      </Arriving>
    </>
  );
}

const signOf = ({ special, name }: Ornament): string => (!special ? "🌌" : name === "超级达人" ? "⚡" : "👑");

interface ChoiceParts {
  isWorn: boolean;
  isLocked?: boolean;
  isResting: boolean;
  note: string;
  onClick(): void;
  children: ReactNode;
}

const Choice = ({ isWorn, isLocked, isResting, note, onClick, children }: ChoiceParts) => (
  <button
    type="button"
    aria-pressed={isWorn}
    disabled={isLocked}
    aria-disabled={isResting || undefined}
    onClick={isResting ? undefined : onClick}
  >
    {children}
    <small>{note}</small>
  </button>
);
