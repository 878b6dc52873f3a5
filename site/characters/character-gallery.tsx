import type { SiteCharacter } from "../../contract/online";
import { Arriving } from "../controls/arriving";
import { PageTitleRow } from "../controls/page-title";
import { TextLink } from "../controls/pieces";
import type { Loaded } from "../controls/use-loaded";
import { worldStyleVars } from "../worlds/world-palette";
import { isPicture } from "./talk";

interface GalleryParts {
  characters: Loaded<SiteCharacter[]>;
  onChoose(character: SiteCharacter): void;
}

/** Whom one could meet: they stand at their windows. */
export const CharacterGallery = ({ characters, onChoose }: GalleryParts) => (
  <main id="l-main" className="content l-meet" lang="zh-Hans" dir="ltr">
    <PageTitleRow>赴一场，跨越汐屿的相遇。</PageTitleRow>
    <p>一封来自星海的来信，一位江湖故人的问候。选择你的同行者，从一句话开始。</p>
    <small>文字与语音按所选模型分别计费，自动播报默认关闭。</small>
    <Arriving of={characters} empty="角色内容正在准备中，你也可以到创作工坊制作自己的角色。">
      {characters => (
        <div className="l-cast-row">
          {characters.map(character => (
            <button
              type="button"
              key={character.id}
              className="l-guest"
              style={worldStyleVars(character)}
              onClick={() => onChoose(character)}
            >
              <span className="l-portrait">
                {isPicture(character.char_avatar) ? (
                  <img src={character.char_avatar} alt="" decoding="async" />
                ) : (
                  <i aria-hidden="true">◈</i>
                )}
              </span>
              <b translate="no">{character.name}</b>
              <span translate="no">{character.summary || "从一句问候开始，慢慢了解彼此。"}</span>
              <em>开始聊天</em>
            </button>
          ))}
        </div>
      )}
    </Arriving>
    <TextLink to="/studio">前往创作工坊</TextLink>
  </main>
);
