import type { ReplyMedia } from "../../contract/library";
import type { MessageRow } from "../../contract/play";
import { TextButton } from "../controls/pieces";
import { useKept } from "../controls/reader";
import type { Store } from "../controls/store";
import {
  MediaPanel,
  type MediaPanelProps,
  noPicture,
  type Picture,
  type Spoken,
  useMediaWork,
  usualVoice,
} from "./media-panel";

/** The two tools under a reply that open its pictures and its sounds. */
export const Controls = ({ onOpen }: { onOpen(kind: ReplyMedia["kind"]): void }) => (
  <>
    <TextButton title="为这条剧情生成或导入图片" onClick={() => onOpen("image")}>
      图片
    </TextButton>
    <TextButton title="为这条剧情生成或导入语音" onClick={() => onOpen("audio")}>
      音频
    </TextButton>
  </>
);

/** They open in front of the page: their reply may be far from what is being read by then, and not drawn. */
export function MessageMedia(props: Omit<MediaPanelProps, "picture" | "spoken" | "work">) {
  const { kind, row, onClose } = props;
  const work = useMediaWork(`${kind} for ${row.id}`);
  const picture = useKept(`picture of ${row.id}`, (): Store<Picture> => ({ state: noPicture, listeners: new Set() }));
  const spoken = useKept(`sound of ${row.id}`, (): Store<Spoken> => ({ state: usualVoice, listeners: new Set() }));
  function close(): void {
    // What comes of the rest is said when it is opened again.
    work.clear();
    onClose();
  }
  return <MediaPanel {...props} {...{ picture, spoken, work }} onClose={close} />;
}

/** The pictures that the player has placed into a reply. */
export function Images({ row }: { row: MessageRow }) {
  if (!row.illustrations?.length) return null;
  return (
    <div className="l-scenes">
      {row.illustrations.map(({ id, name }) => (
        <img
          key={id}
          src={`/__scene-image?${new URLSearchParams({ message: row.id, item: id })}`}
          alt={name || "剧情插图"}
          loading="lazy"
        />
      ))}
    </div>
  );
}
