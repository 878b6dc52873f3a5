import { createContext, type ReactNode, use, useLayoutEffect, useRef } from "react";
import type { KeptLook } from "../../contract/administration";
import { isRecord, textOf } from "../../contract/loose-values";
import type { SiteContact, ThemeColours } from "../../contract/online";
import { lastChosen } from "../../kit/last-chosen";
import { ask } from "../controls/ask";
import { FileButton } from "../controls/file-button";
import { TextButton, Tick } from "../controls/pieces";
import { useWords } from "../controls/reader";
import { change, usePart } from "../controls/store";
import { useAction } from "../controls/use-action";
import { describeRequestError, siteApi } from "../requests/site-api";
import {
  applySiteUi,
  defaultContact,
  defaultSiteUi,
  renewSiteUi,
  type WholeSiteUi,
  wholeSiteUi,
} from "../requests/site-ui";
import { uploadFile } from "../requests/uploads";
import { perform, useAdmin, useCard } from "./admin-data";
import { Deed } from "./console-pieces";
import { type Edits, laidOver, remaining, wordsOf } from "./edits";

/** The site's look as it is edited, with what else stands on that card. */
type Workbench = Omit<WholeSiteUi, "icp" | "police" | "licenses"> & {
  contact: Required<SiteContact>;
  /** One a line. */
  peers: string;
};

/** A path of two names sets a member of a member, such as "theme.gold". */
type SetField = (path: string, value: unknown) => void;

interface Fields {
  set: SetField;
  /** Gives the text that stands there by now. */
  read(path: string): string;
}

const FieldContext = createContext<Fields>({ set: () => {}, read: () => "" });
const useField = (): SetField => use(FieldContext).set;

/** How the site looks and what it calls itself. Nothing reaches a reader before it is saved. */
export function UiWorkbench() {
  const { value: stored, reload, change: show } = useCard("look", loadUiWorkbench);
  const state = useWords("edits of look", noEdits, wordsIn);
  const edits = usePart(state, ({ edits }) => edits);

  /** What a file that arrives later finds. */
  const newest = useRef(stored);
  useLayoutEffect(() => {
    newest.current = stored;
  });

  const readWorkbenchField = (path: string): string => {
    const bench: unknown = laidOver(newest.current ?? {}, state.state.edits);
    return textOf(path.split(".").reduce((value, name) => (isRecord(value) ? value[name] : undefined), bench));
  };

  const setWorkbenchField: SetField = (path, value) => {
    const { current: stored } = newest;
    if (!stored) return;
    const { edits } = state.state;
    const [outer = "", inner] = path.split(".");
    const changed = inner === undefined ? value : { ...(edits[outer] as Edits | undefined), [inner]: value };
    change(state, { edits: remaining(stored, { ...edits, [outer]: changed }) });
  };

  /** Only this takes away what hasn't been saved. */
  async function loadAnew(): Promise<void> {
    if (isEdited(state.state) && !(await ask("对外观的修改还没有保存。", "舍弃修改"))) return;
    const dropped = state.state.edits;
    const newest = await loadUiWorkbench();
    if (stored) show(() => newest);
    else await reload();
    change(state, { edits: remaining(dropped, state.state.edits) });
  }

  /** What somebody else has saved since stays, as far as it isn't changed here too. */
  async function saveUiAndSync(): Promise<string> {
    const { contact, peers, mascots: _, ...ui } = laidOver(await loadUiWorkbench(), edits);
    const list = wordsOf(peers);
    const answer = await siteApi.post<Pick<KeptLook, "ui">>("/admin/ui", { ui, contact, peers: list });
    show(() => ({ ...workbenchOf({ ui: answer.ui, contact, peers: list }), peers }));
    // What has been written since stays, also where it was typed back to how it was.
    const seen = (edits: Edits) => laidOver(stored ?? {}, edits);
    change(state, { edits: remaining(seen(edits), seen(state.state.edits)) });
    applySiteUi(answer.ui);
    renewSiteUi();
    // The service sends it to none of them.
    return "已保存并同步到 0 台服务器，全站已生效";
  }

  return (
    <section className="ad-card" id="bench">
      <header>
        <h2>🎨 UI 工作台</h2>
        <div className="ad-tools">
          <Deed act={loadAnew}>↻ 重新加载</Deed>
          <Deed className="small" busy="保存中…" disabled={!stored} act={saveUiAndSync}>
            💾 保存并同步
          </Deed>
        </div>
      </header>
      <p className="ad-line">主题色 · 背景 · 看板娘 · 品牌文案与开关 · 图标 · 客服 · 双服务器同步（保存后全站生效）</p>
      {stored ? (
        <FieldContext value={{ set: setWorkbenchField, read: readWorkbenchField }}>
          <Bench bench={laidOver(stored, edits)} />
        </FieldContext>
      ) : (
        <p className="loading">加载中…</p>
      )}
    </section>
  );
}

const noEdits: { edits: Edits } = { edits: {} };

const isEdited = ({ edits }: typeof noEdits): boolean => Object.keys(edits).length > 0;

const wordsIn = (state: typeof noEdits) => (isEdited(state) ? state : undefined);

const loadUiWorkbench = async (): Promise<Workbench> => workbenchOf(await siteApi.get<KeptLook>("/admin/ui"));

function workbenchOf({ ui, contact, peers = [] }: KeptLook): Workbench {
  return { ...wholeSiteUi(ui), contact: { ...defaultContact, ...contact }, peers: peers.join("\n") };
}

const chips = ["① 主题色", "② 全站背景", "③ 看板娘", "④ 品牌", "⑤ 文案与开关", "⑥ 图标", "⑦ 客服", "⑧ 同步"];

const media = "image/png,image/jpeg,image/webp,image/gif,video/mp4,video/webm";
const signs = "image/png,image/jpeg,image/webp,image/svg+xml";

const brandTexts: [label: string, field: keyof (typeof defaultSiteUi)["extras"]][] = [
  ["大厅徽标行（hero 小字）", "heroKicker"],
  ["大厅主标题", "heroTitle"],
  ["大厅副文案", "heroSub"],
  ["侧栏品牌副标题", "brandCaption"],
  ["页脚标语", "footerLine"],
];

interface BenchParts {
  bench: Workbench;
}

function Bench({ bench }: BenchParts) {
  const parts = useRef<HTMLDivElement>(null);
  const { extras, contact } = bench;
  return (
    <>
      <div className="ad-banner">
        <small>— {extras.heroKicker || defaultSiteUi.extras.heroKicker} —</small>
        <b className={extras.serifTitle ? undefined : "plain"}>{extras.heroTitle || defaultSiteUi.extras.heroTitle}</b>
        <p>{extras.heroSub || defaultSiteUi.extras.heroSub}</p>
      </div>
      <div className="wr-tabs">
        {chips.map((chip, place) => (
          <button
            key={chip}
            type="button"
            onClick={() => parts.current?.children[place]?.scrollIntoView({ behavior: "smooth" })}
          >
            {chip}
          </button>
        ))}
      </div>
      <div className="ad-bench" ref={parts}>
        <Colours bench={bench} />
        <Background bench={bench} />
        <Mascot bench={bench} />
        <Brand bench={bench} />
        <Wording bench={bench} />
        <Part legend="⑥ 图标（导航 / 工具 · 可换图片覆盖表情）">
          <Icons bench={bench} />
        </Part>
        <Part legend="⑦ 联系客服">
          <Text label="QQ" path="contact.qq" value={contact.qq} />
          <Text label="微信" path="contact.wechat" value={contact.wechat} />
          <Text label="邮箱" path="contact.email" value={contact.email} />
        </Part>
        <Peers bench={bench} />
      </div>
    </>
  );
}

function Colours({ bench: { theme } }: BenchParts) {
  const set = useField();
  return (
    <Part legend="① 主题色">
      <div className="ad-colours">
        {Object.keys(theme).map(name => (
          <label key={name}>
            <input
              type="color"
              value={theme[name as keyof ThemeColours] || "#000000"}
              onChange={({ target }) => set(`theme.${name}`, target.value)}
            />
            {name}
          </label>
        ))}
      </div>
    </Part>
  );
}

function Background({ bench: { background } }: BenchParts) {
  const set = useField();
  const uploadBackground = (url: string, file: File) =>
    set("background", { type: isFilm(file) ? "video" : "image", url });
  return (
    <Part legend="② 全站背景">
      <Choice
        label="全站背景"
        path="background.type"
        value={background.type}
        options={[
          ["none", "无背景（默认主题底纹）"],
          ["image", "图片背景"],
          ["video", "视频背景"],
        ]}
      />
      <Upload path="background.url" accept={media} failure="背景上传失败：" done="背景" put={uploadBackground}>
        上传背景图/视频（≤30MB）
      </Upload>
      {background.url && (
        <>
          <Thumbnail isFilm={background.type === "video"} address={background.url} width={60} height={40} />
          <Remove onClick={() => set("background", { type: "none", url: "" })} />
        </>
      )}
    </Part>
  );
}

function Mascot({ bench: { mascot, mascots } }: BenchParts) {
  const set = useField();
  const uploadMascot = (url: string, file: File) => {
    set("mascot.type", isFilm(file) ? "video" : "image");
    set("mascot.url", url);
  };
  return (
    <Part legend="③ 看板娘（右下角浮窗）">
      <Choice
        label="看板娘"
        path="mascot.type"
        value={mascot.type}
        options={[
          ["emoji", "表情🧚"],
          ["image", "图片看板娘"],
          ["video", "视频看板娘"],
        ]}
      />
      <Upload path="mascot.url" accept={media} failure="看板娘上传失败：" done="看板娘素材" put={uploadMascot}>
        上传看板娘图/视频（≤30MB）
      </Upload>
      {mascot.url && (
        <>
          <Thumbnail isFilm={mascot.type === "video"} address={mascot.url} width={44} height={44} />
          <Remove onClick={() => set("mascot", { ...mascot, type: "emoji", url: "" })} />
        </>
      )}
      {mascots.length > 0 && (
        <div className="ad-offered">
          {mascots.map(({ url, name }) => (
            <button
              key={url}
              type="button"
              aria-pressed={url === mascot.url}
              aria-label={name}
              onClick={() => set("mascot", { ...mascot, type: "image", url, name: name || mascot.name })}
            >
              <img src={url} alt="" width={40} height={40} />
            </button>
          ))}
        </div>
      )}
      <Text label="看板娘名字" path="mascot.name" value={mascot.name} />
      <Text label="打招呼文案" path="mascot.greeting" value={mascot.greeting} />
    </Part>
  );
}

function Brand({ bench: { title, logo, favicon } }: BenchParts) {
  const set = useField();
  const uploadLogo = (url: string) => set("logo", { type: "image", front: "", back: "", url });
  return (
    <Part legend="④ 品牌">
      <Text label="站点标题（浏览器标签页显示）" path="title" value={title} />
      <select
        aria-label="Logo"
        value={logo.type === "image" ? "image" : "text"}
        onChange={({ target }) =>
          set(
            "logo",
            target.value === "image"
              ? { ...logo, type: "image" }
              : { type: "text", front: logo.front || "澜庭", back: logo.back || "汐屿", url: "" },
          )
        }
      >
        <option value="text">文字 Logo</option>
        <option value="image">图片 Logo</option>
      </select>
      <Upload path="logo.url" accept={signs} failure="Logo 上传失败：" done="Logo 图片" put={uploadLogo}>
        上传 Logo 图片
      </Upload>
      {logo.type !== "image" && (
        <>
          <Text label="上排文字（金色，如：澜庭）" path="logo.front" value={logo.front} />
          <Text label="下排文字（银色，如：汐屿）" path="logo.back" value={logo.back} />
        </>
      )}
      <span className="ad-favicon">
        Favicon
        <Upload
          path="favicon"
          accept={signs}
          failure="Favicon 上传失败："
          done="Favicon "
          put={url => set("favicon", url)}
        >
          上传
        </Upload>
        {favicon && (
          <>
            <Thumbnail address={favicon} width={18} height={18} />
            <Remove onClick={() => set("favicon", "")} />
          </>
        )}
      </span>
    </Part>
  );
}

function Wording({ bench: { extras } }: BenchParts) {
  const set = useField();
  return (
    <Part legend="⑤ 品牌文案与开关（大厅横幅 / 侧栏 / 页脚）">
      {brandTexts.map(([label, field]) => (
        <Text
          key={field}
          label={label}
          path={`extras.${field}`}
          value={String(extras[field])}
          placeholder={String(defaultSiteUi.extras[field])}
        />
      ))}
      <div className="ad-ticks">
        <Tick isOn={extras.starfield !== false} onChange={isOn => set("extras.starfield", isOn)}>
          ✨ 星空氛围背景（大厅/页脚动态星野）
        </Tick>
        <Tick isOn={extras.serifTitle !== false} onChange={isOn => set("extras.serifTitle", isOn)}>
          🖋 书法体标题（大厅主标题衬线字）
        </Tick>
      </div>
    </Part>
  );
}

function Peers({ bench: { peers } }: BenchParts) {
  const set = useField();
  return (
    <Part legend="⑧ 双服务器同步">
      <label className="ui-field wide">
        同步目标（每行一个地址；本服务器保存后会把 UI 配置推送到这些地址，另一台服务器同样配置对端即可）
        <textarea
          rows={3}
          dir="ltr"
          translate="no"
          value={peers}
          placeholder={"例如：\nhttps://north.example.com\nhttp://south.example.com"}
          onChange={({ target }) => set("peers", target.value)}
        />
      </label>
      <small>同步密钥由服务器配置统一提供（BM_SYNC_SECRET，两台服务器需一致），无需在此填写。</small>
    </Part>
  );
}

interface FieldParts {
  label: string;
  path: string;
  value: string;
}

function Text({ label, path, value, placeholder }: FieldParts & { placeholder?: string }) {
  const set = useField();
  return (
    <label className="ui-field">
      {label}
      <input
        value={value}
        placeholder={placeholder}
        translate="no"
        onChange={({ target }) => set(path, target.value)}
      />
    </label>
  );
}

function Choice({ label, path, value, options }: FieldParts & { options: [value: string, label: string][] }) {
  const set = useField();
  return (
    <select aria-label={label} value={value} onChange={({ target }) => set(path, target.value)}>
      {options.map(([value, label]) => (
        <option key={value} value={value}>
          {label}
        </option>
      ))}
    </select>
  );
}

const Part = ({ legend, children }: { legend: string; children: ReactNode }) => (
  <fieldset>
    <legend>{legend}</legend>
    <div>{children}</div>
  </fieldset>
);

const Remove = ({ onClick }: { onClick(): void }) => <TextButton onClick={onClick}>移除</TextButton>;

interface ThumbnailParts {
  isFilm?: boolean;
  address: string;
  width: number;
  height: number;
}

const Thumbnail = ({ isFilm, address, ...size }: ThumbnailParts) =>
  isFilm ? <video src={address} muted {...size} /> : <img src={address} alt="" {...size} />;

/** A place of the look that a file can take. */
interface Place {
  path: string;
  /** What has been uploaded. */
  done: string;
  /** Stands before the reason. */
  failure: string;
  put(address: string, file: File): void;
}

interface UploadParts extends Place {
  accept: string;
  children: ReactNode;
}

function Upload({ accept, children, ...place }: UploadParts) {
  const admin = useAdmin();
  const { read } = use(FieldContext);
  const uploading = useAction((file: File) => perform(admin, () => putFile(place, file, read)));
  return (
    <FileButton
      accept={accept}
      className="wr-btn small"
      disabled={uploading.isBusy}
      onFile={file => void uploading.run(file)}
    >
      {uploading.isBusy ? "上传中…" : children}
    </FileButton>
  );
}

/** Where something else has been chosen meanwhile, that stays. */
async function putFile(
  { path, done, failure, put }: Place,
  file: File,
  read: Fields["read"],
): Promise<string | undefined> {
  const address = await lastChosen(`look ${path}`, uploadFile(file), () => read(path)).catch(error => {
    throw new Error(`${failure}${describeRequestError(error)}`, { cause: error });
  });
  if (address === undefined) return undefined;
  put(address, file);
  return `${done}已上传，记得点「保存并同步」`;
}

type Group = "icons" | "tools";

const iconGroups: { group: Group; images: "iconImgs" | "toolImgs"; label: string }[] = [
  { group: "icons", images: "iconImgs", label: "导航" },
  { group: "tools", images: "toolImgs", label: "工具" },
];

/** One for each place of the navigation, with a picture of its own or the sign that it has anyway. */
function Icons({ bench }: { bench: Workbench }) {
  const admin = useAdmin();
  const { set, read } = use(FieldContext);

  function uploadIconImage(path: string, file: File): void {
    const place = { path, done: "图标", failure: "图标上传失败：", put: (address: string) => set(path, address) };
    void perform(admin, () => putFile(place, file, read));
  }

  return (
    <div className="ad-icons">
      {iconGroups.flatMap(({ group, images, label }) =>
        Object.entries(bench[group]).map(([key, sign]) => {
          const picture = (bench[images] as Record<string, string>)[key];
          return (
            <div key={`${group} ${key}`}>
              <FileButton
                accept="image/png,image/jpeg,image/webp"
                className=""
                title={`${label}：${key}`}
                onFile={file => uploadIconImage(`${images}.${key}`, file)}
              >
                <i>{picture ? <img src={picture} alt="" width={24} height={24} /> : sign}</i>
                <small>{key}</small>
              </FileButton>
              {picture && <TextButton onClick={() => set(`${images}.${key}`, "")}>×恢复</TextButton>}
            </div>
          );
        }),
      )}
    </div>
  );
}

/** A browser may not know a film by its type. */
const isFilm = ({ name, type }: File): boolean => /\.(?:mp4|webm)$/i.test(name) || type.startsWith("video/");
