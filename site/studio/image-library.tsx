import { useState } from "react";
import type { LibraryImage } from "../../contract/studio";
import { Arriving } from "../controls/arriving";
import { Dialog } from "../controls/dialog";
import { TextButton } from "../controls/pieces";
import { useLoaded } from "../controls/use-loaded";
import { siteApi } from "../requests/site-api";
import { useEditor } from "./editor-context";
import { beginStep } from "./work-editor";

const places = { cover: "作品封面", bg: "聊天背景图", avatar: "角色卡头像" };

interface Props {
  target: keyof typeof places;
  onPick(address: string): void;
}

/** A button that lets the author choose a picture that is in the library already. */
export function ImageLibraryButton({ target, onPick, children }: Props & { children: string }) {
  const [isOpen, setOpen] = useState(false);
  const onClose = () => setOpen(false);
  const editor = useEditor();
  const pickLibraryImage = (address: string) => {
    onClose();
    beginStep(editor);
    onPick(address);
  };
  return (
    <>
      <TextButton onClick={() => setOpen(true)}>{children}</TextButton>
      {isOpen && <ImageLibrary target={target} onPick={pickLibraryImage} onClose={onClose} />}
    </>
  );
}

function ImageLibrary({ target, onPick, onClose }: Props & { onClose(): void }) {
  const images = useLoaded(() => siteApi.list<LibraryImage>("/image/library"), "library");
  return (
    <Dialog title="🖼 从图片仓库选择" className="l-wide" onClose={onClose}>
      <div className="dlg-body">
        <p className="l-muted">选择后自动填入{places[target]}。仓库里的图片来自「图片生成」模块。</p>
        <Arriving of={images} empty="仓库暂无图片，去「图片生成」页面生成几张吧～">
          {items => (
            <div className="st-library-images">
              {items.map(({ id, url, prompt }) => (
                <button key={id} type="button" title={prompt} onClick={() => onPick(url)}>
                  <img src={url} alt={prompt} loading="lazy" />
                </button>
              ))}
            </div>
          )}
        </Arriving>
      </div>
    </Dialog>
  );
}
