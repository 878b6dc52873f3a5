import { useLanguage } from "../languages/use-language";
import type { ShownWork } from "./creative-work";
import { MediaToken } from "./media-token";
import { MotionComicPlayer } from "./motion-comic-player";
import { NovelReader } from "./novel-reader";
import { WorkPicture } from "./work-picture";
import "./work-content.css";

interface Props {
  work: ShownWork;
  /** Opens private pictures. */
  token?: string;
  /** On the work's own page: the address names the chapter, and readers come back to where they were. */
  reading?: boolean;
  /** Of a novel: the chapter that is shown first. */
  begin?: number;
}

/** A work as its readers see it, on its page as in reviews, previews and dialogs. */
export function WorkContent({ work, token = "", reading = false, begin }: Props) {
  if (work.kind === "novel") return <NovelReader work={work} reading={reading} begin={begin} />;
  return (
    <MediaToken value={token}>
      {work.kind === "motion_comic" ? <MotionComicPlayer work={work} /> : <ComicPages work={work} />}
    </MediaToken>
  );
}

function ComicPages({ work }: { work: ShownWork }) {
  const { t } = useLanguage();
  const { pages = [] } = work.content;
  if (pages.length === 0) return <p className="lip-content empty">{t("ip.label.empty")}</p>;
  return (
    <div className="lip-content lip-comic" lang={work.language}>
      {pages.map(({ caption, image_url }, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a page is its place
        <figure key={place}>
          <WorkPicture
            address={image_url}
            alt={caption || `${t("ip.kind.comic")} ${place + 1}`}
            loading={place === 0 ? "eager" : "lazy"}
          />
          {caption && <figcaption dir="auto">{caption}</figcaption>}
        </figure>
      ))}
    </div>
  );
}
