import { change } from "../controls/store";
import { uploadAudio, uploadMedia } from "../requests/uploads";
import { ConfigTick } from "./config-fields";
import { useEditor, useWork } from "./editor-context";
import { Field } from "./fields";
import { ImageLibraryButton } from "./image-library";
import { AddressInput, isWebAddress, MediumField, pictureFiles, RemoveFile, WebNote } from "./medium-field";
import { SoundPlayer } from "./sound-player";
import { setConfigField } from "./work-editor";

/** What stands behind a conversation, and what plays during it. */
export function ChatMedia() {
  const editor = useEditor();
  const picture = useWork(({ config }) => config.bg_image ?? "");
  const small = useWork(({ config }) => config.bg_mobile ?? "");
  const sound = useWork(({ config }) => config.bgm_url ?? "");
  const setPicture = (address: string) => setConfigField(editor, "bg_image", address);
  const setSmall = (address: string) => setConfigField(editor, "bg_mobile", address);
  return (
    <>
      <Field id="bg_image" name="背景图" note="（聊天窗口背景）">
        <MediumField
          id="bg_image"
          place={{ name: "picture", read: ({ config }) => config.bg_image }}
          placeholder="图片 URL"
          value={picture}
          onChange={setPicture}
          accept={pictureFiles}
          upload={uploadMedia}
          button="上传图片"
        >
          <ImageLibraryButton target="bg" onPick={setPicture}>
            🖼 图片仓库
          </ImageLibraryButton>
        </MediumField>
      </Field>
      <Field id="bg_mobile" name="移动设备背景图">
        <div className="st-row st-file">
          <AddressInput id="bg_mobile" placeholder="图片 URL（选填）" value={small} onChange={setSmall} />
          <RemoveFile value={small} onChange={setSmall} />
        </div>
        <WebNote address={small} />
      </Field>
      <Field id="bgm_url" name="背景音乐" note="（格式 MP3，大小 10M 以内）">
        <MediumField
          id="bgm_url"
          place={{ name: "sound", read: ({ config }) => config.bgm_url }}
          placeholder="音频 URL"
          value={sound}
          onChange={address => setConfigField(editor, "bgm_url", address)}
          accept="audio/mpeg,.mp3"
          upload={uploadAudio}
          onUploaded={() => change(editor, { notice: "背景音乐已上传" })}
          button="上传"
        />
        {sound && !isWebAddress(sound) && <SoundPlayer key={sound} address={sound} />}
        <ConfigTick member="bgm_autoplay">进入聊天时自动播放背景音乐（浏览器可能拦截，需用户先与页面交互）</ConfigTick>
      </Field>
    </>
  );
}
