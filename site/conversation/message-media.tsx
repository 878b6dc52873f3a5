import { useState } from "react";
import { createPortal } from "react-dom";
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
export function Controls(props: Omit<MediaPanelProps, "kind" | "picture" | "spoken" | "work" | "onClose">) {
  const [kind, setKind] = useState<ReplyMedia["kind"] | null>(null);
  const works = {
    image: useMediaWork(`painting of ${props.row.id}`),
    audio: useMediaWork(`reading of ${props.row.id}`),
  };
  function close(): void {
    // What comes of the rest is said when it is opened again.
    if (kind) works[kind].clear();
    setKind(null);
  }
  // A reply is drawn anew when it was edited, or far from what was being read.
  const picture = useKept(
    `picture of ${props.row.id}`,
    (): Store<Picture> => ({ state: noPicture, listeners: new Set() }),
  );
  const spoken = useKept(
    `sound of ${props.row.id}`,
    (): Store<Spoken> => ({ state: usualVoice, listeners: new Set() }),
  );
  return (
    <>
      <TextButton title="为这条剧情生成或导入图片" onClick={() => setKind("image")}>
        图片
      </TextButton>
      <TextButton title="为这条剧情生成或导入语音" onClick={() => setKind("audio")}>
        音频
      </TextButton>
      {kind &&
        createPortal(
          <MediaPanel {...props} {...{ kind, picture, spoken }} work={works[kind]} onClose={close} />,
          document.body,
        )}
    </>
  );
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
