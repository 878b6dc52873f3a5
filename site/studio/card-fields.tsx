import { useHost } from "../requests/host";
import { uploadMedia } from "../requests/uploads";
import { CardVoices } from "./card-voices";
import { useEditor, useWork } from "./editor-context";
import { Field } from "./fields";
import { ImageLibraryButton } from "./image-library";
import { AddressInput, pictureFiles, RemoveFile, UploadButton, WebNote } from "./medium-field";
import { setConfigField } from "./work-editor";
import type { MediumPlace } from "./work-media";
import { WorkPicture } from "./work-picture";

const portraitPlace: MediumPlace = { name: "portrait", read: ({ config }) => config.char_avatar };

/** The face and the voice of a character card. */
export function CardFields() {
  const editor = useEditor();
  const { application } = useHost();
  const avatar = useWork(({ config }) => config.char_avatar ?? "");
  const setAvatar = (value: string) => setConfigField(editor, "char_avatar", value);
  const isPicture = /^(?:\/|http|data:image\/)/.test(avatar);

  return (
    <>
      <Field name="🎴 角色卡" note="（供「汐屿聊天」选择角色）">
        <div className="st-cover">
          <WorkPicture address={isPicture ? avatar : ""} sign={isPicture ? "🎭" : avatar || "🎭"} label="头像" />
          <div>
            <div className="st-row">
              <UploadButton place={portraitPlace} accept={pictureFiles} upload={uploadMedia} onUploaded={setAvatar}>
                上传头像
              </UploadButton>
              <ImageLibraryButton target="avatar" onPick={setAvatar}>
                🖼 仓库
              </ImageLibraryButton>
              <RemoveFile value={avatar} onChange={setAvatar} />
            </div>
            <label className="ui-field">
              头像表情（或图片 URL，表情会显示在汐屿聊天里）
              <AddressInput placeholder="🎭 或 https://…" value={avatar} onChange={setAvatar} />
            </label>
            <WebNote address={avatar} />
          </div>
        </div>
      </Field>
      <CardVoices />
      <Field>
        <p className="l-muted">
          人设请填写在下方「提示词」中；开场问候填写在「其他设置 → 对话开场白」。
          {application
            ? "在本机发布后，角色卡会出现在「vozi」的角色卡书架。"
            : "通过审核后，角色卡会出现在「汐屿聊天」。"}
        </p>
      </Field>
    </>
  );
}
