import { SIGNATURE_LEVEL } from "../../contract/member-levels";
import type { Profile } from "../../contract/online";
import { lastChosen } from "../../kit/last-chosen";
import { FileButton } from "../controls/file-button";
import { Failure } from "../controls/outcome";
import { Avatar } from "../controls/person";
import { Button } from "../controls/pieces";
import { type Action, useAction, useTold } from "../controls/use-action";
import { type Edits, useEdits } from "../controls/use-edits";
import type { Loaded } from "../controls/use-loaded";
import { tellOfSettings } from "../requests/news";
import { siteApi } from "../requests/site-api";
import { uploadMedia } from "../requests/uploads";

export interface ProfileForm extends Pick<Edits<Partial<Profile>>, "fields" | "edit"> {
  saving: Action;
  uploading: Action<[file: File]>;
  told: Pick<Action, "notice" | "failure">;
}

/** What a reader writes about themselves. Only what they have changed is sent. */
export function useProfileForm(profile: Loaded<Profile>): ProfileForm {
  const { fields, changed, isChanged, edit, drop } = useEdits<Partial<Profile>>(profile.value ?? {}, "profile");
  const told = useTold();
  const saving = useAction(async () => {
    await siteApi.put("/user/profile", changed);
    profile.change(value => ({ ...value, ...changed }));
    drop(changed);
    tellOfSettings();
    return "已保存";
  }, told);
  const uploading = useAction(async (file: File) => {
    const avatar = await lastChosen("portrait", uploadMedia(file));
    if (avatar) edit({ avatar });
  }, told);
  return { fields, edit, saving, uploading, told: isChanged ? { ...told, notice: "" } : told };
}

interface PortraitParts {
  form: ProfileForm;
  frame: string;
  size: number;
}

export const OwnPortrait = ({ form: { fields }, frame, size }: PortraitParts) => (
  <Avatar avatar={fields.avatar || [...(fields.name ?? "")][0] || "?"} frame={frame} size={size} />
);

interface UploadParts {
  form: ProfileForm;
  accept: string;
  children: string;
}

/** Everybody sees the new picture once it is saved. */
export const PortraitUpload = ({ form: { uploading }, accept, children }: UploadParts) => (
  <FileButton
    accept={accept}
    className="wr-btn small"
    disabled={uploading.isBusy}
    onFile={file => void uploading.run(file)}
  >
    {uploading.isBusy ? "正在上传…" : children}
  </FileButton>
);

interface FieldParts {
  form: ProfileForm;
  label: string;
}

export const NameField = ({ form: { fields, edit }, label }: FieldParts) => (
  <label className="ui-field">
    {label}
    <input value={fields.name ?? ""} translate="no" onChange={({ target }) => edit({ name: target.value })} />
  </label>
);

export const SignatureField = ({ form: { fields, edit }, label, level }: FieldParts & { level: number }) => (
  <label className="ui-field">
    {label}
    <textarea
      className="l-signature"
      rows={2}
      placeholder={level < SIGNATURE_LEVEL ? `达到 Lv.${SIGNATURE_LEVEL} 后才能自定义签名` : undefined}
      value={fields.bio ?? ""}
      translate="no"
      onChange={({ target }) => edit({ bio: target.value })}
    />
  </label>
);

/** Stands in a form that does the same, so that Enter saves a name too. */
export const SaveButton = ({ form: { saving, uploading } }: { form: ProfileForm }) => (
  // A picture that is still on its way would not be among what is saved.
  <Button type="submit" className="primary" disabled={saving.isBusy || uploading.isBusy}>
    {saving.isBusy ? "正在处理…" : "保存"}
  </Button>
);

/** What came of saving, and of the picture. */
export const ProfileOutcome = ({ form: { told } }: { form: ProfileForm }) => (
  <>
    <p role="status" className={told.notice && "l-info"}>
      {told.notice}
    </p>
    {told.failure && <Failure text={told.failure} />}
  </>
);
