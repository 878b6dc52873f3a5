import { memo } from "react";
import type { CgImage } from "../../contract/site-config";
import { rowKey } from "../../kit/row-keys";
import { Button, TextButton } from "../controls/pieces";
import { change } from "../controls/store";
import { uploadMedia } from "../requests/uploads";
import { useEditor, useWork } from "./editor-context";
import { Field } from "./fields";
import { addRow, changeRow, removeRow } from "./list-rows";
import { MediumField, pictureFiles } from "./medium-field";
import type { MediumPlace } from "./work-media";
import { WorkPicture } from "./work-picture";

/** Pictures that replies call up by their words. */
export function CgImages() {
  const editor = useEditor();
  const images = useWork(({ config }) => config.cg_images);
  const style = useWork(state => state.cgStyle);
  return (
    <>
      <Field className="st-over" name="CG 图片" note="（AI 回复匹配关键词时展示图片或切换背景）">
        <div className="st-default">
          <span className="l-muted">CG 图片默认样式（新增条目的默认配置）</span>
          <label className="st-with">
            格式：
            <select
              value={style.match_mode}
              onChange={event => change(editor, { cgStyle: { ...style, match_mode: event.target.value } })}
            >
              <MatchOptions />
            </select>
          </label>
          <label className="st-with">
            区域映射：
            <select
              value={style.region}
              onChange={event => change(editor, { cgStyle: { ...style, region: event.target.value } })}
            >
              <RegionOptions />
            </select>
          </label>
        </div>
        {images.length === 0 && <p className="l-muted">暂无 CG 图片。添加后，当 AI 回复包含关键词时将自动展示。</p>}
      </Field>
      {images.map(image => (
        <CgRow key={rowKey(image)} image={image} />
      ))}
      <div className="st-row st-end">
        <Button
          className="small"
          onClick={() =>
            addRow(editor, "cg_images", { name: `CG ${images.length + 1}`, keywords: "", ...style, image: "" })
          }
        >
          添加 CG
        </Button>
      </div>
    </>
  );
}

const CgRow = memo(function CgRow({ image: row }: { image: CgImage }) {
  const editor = useEditor();
  const { name = "", keywords = "", match_mode, region, image = "" } = row;
  const set = (fields: CgImage) => changeRow(editor, "cg_images", row, fields);

  const key = rowKey(row);
  const place: MediumPlace = {
    name: key,
    read: ({ config }) => config.cg_images.find(one => rowKey(one) === key)?.image,
  };

  return (
    <section className="st-field st-cg">
      <div className="st-label">
        <input
          placeholder="名称"
          aria-label="名称"
          translate="no"
          value={name}
          onChange={event => set({ name: event.target.value })}
        />
      </div>
      <div className="st-row">
        <select
          aria-label="格式"
          value={match_mode === "and" ? "and" : "or"}
          onChange={event => set({ match_mode: event.target.value })}
        >
          <MatchOptions />
        </select>
        <select
          aria-label="区域映射"
          value={region === "bg" ? "bg" : "chat"}
          onChange={event => set({ region: event.target.value })}
        >
          <RegionOptions />
        </select>
        <TextButton aria-label={`删除 ${name}`} onClick={() => void removeRow(editor, "cg_images", row)}>
          ✕
        </TextButton>
      </div>
      <input
        placeholder="触发关键词（逗号分隔）"
        aria-label="触发关键词"
        translate="no"
        value={String(keywords)}
        onChange={event => set({ keywords: event.target.value })}
      />
      <MediumField
        place={place}
        aria-label="图片 URL"
        placeholder="图片 URL"
        value={image}
        onChange={image => set({ image })}
        accept={pictureFiles}
        upload={uploadMedia}
        button="上传"
      >
        {image && <WorkPicture address={image} sign="🖼" label={name} />}
      </MediumField>
    </section>
  );
});

const MatchOptions = () => (
  <>
    <option value="or">任一关键词</option>
    <option value="and">全部关键词</option>
  </>
);

const RegionOptions = () => (
  <>
    <option value="chat">聊天内展示</option>
    <option value="bg">切换聊天背景</option>
  </>
);
