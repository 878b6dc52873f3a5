import { type ReactNode, type SyntheticEvent, useEffect, useId, useState } from "react";
import type { ReplyMedia, ScenePerson } from "../../contract/library";
import { pictureTypes, typeOfFile } from "../../contract/media-path";
import { LARGEST_MEDIUM, longestOrder, type MediaAnswer, type MessageRow, STYLE_OF_WORK } from "../../contract/play";
import { speechCost } from "../../contract/speech";
import { dayAndTime } from "../../kit/dates";
import { failureText } from "../../kit/failures";
import { needPicture } from "../../kit/need-picture";
import { sayAloud } from "../../kit/system-voices";
import { fileName, startOf } from "../../story/plain-text";
import { ask } from "../controls/ask";
import { byOwnModel, useByokSelection } from "../controls/byok";
import { Dialog } from "../controls/dialog";
import { downloadMedium } from "../controls/download";
import { FileButton } from "../controls/file-button";
import { Button, TextButton } from "../controls/pieces";
import { useKept } from "../controls/reader";
import { change, type Store, usePart } from "../controls/store";
import { type Action, useAction, useTold } from "../controls/use-action";
import { useLoaded } from "../controls/use-loaded";
import { listen } from "../requests/listen";
import { siteApi } from "../requests/site-api";
import { readDataUrl } from "../requests/uploads";
import { placeMedia } from "./conversations";
import { placeFields } from "./play-place";
import type { Play } from "./play-state";
import { mergePeople, SceneCast } from "./scene-cast";
import "./media-panel.css";

/** What is to be painted. */
interface Picture {
  style: string;
  prompt: string;
  people: ScenePerson[];
}

/** What is to be read out, and how. */
interface Spoken {
  /** Stands in place of the reply's own text, as long as that is the same. */
  written?: { text: string; scene: string };
  voice: string;
  speed: number;
}

interface MediaPanelProps {
  play: Play;
  kind: ReplyMedia["kind"];
  row: MessageRow;
  onClose(): void;
}

const kinds = {
  image: {
    title: "沉浸生图",
    name: "图片",
    types: pictureTypes,
    accept: pictureTypes.join(),
  },
  audio: {
    title: "沉浸语音",
    name: "音频",
    types: ["audio/mpeg", "audio/mp4", "audio/wav", "audio/ogg"],
    accept: ".mp3,.m4a,.wav,.ogg",
  },
} as const;

const styles = [STYLE_OF_WORK, "写实电影", "日系动画", "东方幻想", "现代都市", "中世纪奇幻", "水彩手绘"] as const;
const voices = ["alloy", "nova", "shimmer", "onyx", "echo", "fable"];

const noPicture: Picture = { style: styles[0], prompt: "", people: [] };
const usualVoice: Spoken = { voice: "", speed: 1 };

type Answer = { items: ReplyMedia[] };

/** One piece of work on a reply's pictures or sounds: what is being done, and what came of it. */
interface MediaWork extends Action<[working: string, task: () => Promise<string>]> {
  working: string;
}

/**
 * It goes on while the panel is closed or the reply far from what is being read, and is seen there again under its name: what
 * is made a second time is paid for a second time.
 */
function useMediaWork(name: string): MediaWork {
  const store = useKept(name, () => ({ state: { working: "" }, listeners: new Set<() => void>() }));
  const working = usePart(store, state => state.working);
  const told = useTold(`outcome of ${name}`);
  const action = useAction(async (working: string, task: () => Promise<string>) => {
    change(store, { working });
    // A picture is paid for even when its window closes, so the host asks first.
    const end = listen({ beforeunload: event => event.preventDefault() });
    try {
      return await task();
    } finally {
      end();
      change(store, { working: "" });
    }
  }, told);
  return { ...action, notice: told.notice, failure: told.failure, working, isBusy: !!working };
}

/**
 * Pictures or sounds of one reply: how to make one stands first, what there is beside it. The panel stays open when the reply is
 * no longer on the page.
 */
export function MediaPanel({ play, kind, row, onClose }: MediaPanelProps) {
  const { title, name, types, accept } = kinds[kind];
  const work = useMediaWork(`${kind} for ${row.id}`);
  const picture = useKept(`picture of ${row.id}`, (): Store<Picture> => ({ state: noPicture, listeners: new Set() }));
  const spoken = useKept(`sound of ${row.id}`, (): Store<Spoken> => ({ state: usualVoice, listeners: new Set() }));
  const scope = { conversation_id: row.conversation_id, ...placeFields(play.place) };
  const path = `/messages/${encodeURIComponent(row.id)}`;
  const media = useLoaded(() => siteApi.get<MediaAnswer>(`${path}/media`, scope), row.id, {
    shows: ({ id }) => id === scope.conversation_id,
    keptAs: `media of ${row.id}`,
  });
  const answer = media.value;
  const [hasNew, setNew] = useState(false);
  const { run, isBusy, working, notice, failure } = work;
  const status = isBusy ? working : notice || failure || media.failure || (answer ? "" : "读取中…");

  async function change(operation: string, fields: object): Promise<ReplyMedia[]> {
    const { items } = await siteApi.post<Answer>(`${path}/${operation}`, { ...scope, ...fields }).catch(async error => {
      // Others may have changed what there is.
      await media.reload();
      throw error;
    });
    media.change(answer => ({ ...answer, items }));
    return items;
  }

  const { eff: own } = useByokSelection(kind === "image" ? "image" : "tts");
  const make = (operation: "illustrate" | "narrate", working: string, fields: object) =>
    run(working, async () => {
      await change(operation, { ...fields, ...byOwnModel(own) });
      setNew(true);
      return "已保存到本条消息的历史。";
    });

  const attach = (file: File) =>
    run("正在导入…", async () => {
      const type = typeOfFile(file);
      if (file.size > LARGEST_MEDIUM || !(types as readonly string[]).includes(type))
        throw new Error("请选择支持的格式，单个文件上限为 8 MiB。");
      await needPicture(file);
      const url = await readDataUrl(file.slice(0, file.size, type), "文件读取失败，请重新选择。");
      await change("media", { action: "attach", kind, name: file.name, url });
      setNew(true);
      return "已添加到本条消息。";
    });

  const place = (item: ReplyMedia, placement: Placement) => {
    const enabled = !item[placement];
    const told = {
      illustration: enabled ? "已插入这条回复，可随小说导出。" : "已从正文撤下，原图仍在图片历史中。",
      backdrop: enabled ? "已设为这份存档的阅读背景。" : "已恢复作品背景。",
    };
    return run("正在保存…", async () => {
      const items = await change("media", { action: "place", kind, itemId: item.id, placement, enabled });
      placeMedia(play, row, items, placement === "backdrop" && enabled);
      return told[placement];
    });
  };

  async function remove({ id, name }: ReplyMedia): Promise<void> {
    if (!(await ask(`从本条消息中移除「${name}」？`, "移除"))) return;
    await run("正在移除…", async () => {
      const items = await change("media", { action: "remove", kind, itemId: id });
      if (kind === "image") placeMedia(play, row, items, false);
      return "已移除。";
    });
  }

  const isResting = isBusy || !answer;
  const importButton = (
    <FileButton accept={accept} disabled={isResting} onFile={file => void attach(file)}>
      导入{name}
    </FileButton>
  );
  const items = answer?.items.filter(item => item.kind === kind).reverse() ?? [];
  /** The pictures that the player sent with the question. */
  const sourceImages = play.state.messages.find(({ id }) => id === row.parent_id)?.images ?? [];
  function close(): void {
    // What comes of the rest is said when it is opened again.
    work.clear();
    onClose();
  }
  return (
    <Dialog title={title} className="l-settings l-media" onClose={close}>
      <div className="dlg-body">
        <div className="l-making">
          {kind === "image" ? (
            <PictureForm
              answer={answer}
              isResting={isResting}
              run={run}
              path={path}
              scope={scope}
              picture={picture}
              importButton={importButton}
              hasOwnModel={!!own}
              onMake={make}
            />
          ) : (
            <VoiceForm
              answer={answer}
              spoken={spoken}
              isResting={isResting}
              importButton={importButton}
              hasOwnModel={!!own}
              onMake={make}
            />
          )}
          <p role="status">{status}</p>
          {isBusy && answer && <div className="ui-tide" />}
        </div>
        <section className="l-made">
          <h3>本条消息的{name}历史</h3>
          {answer && items.length === 0 && <p className="l-muted">暂无记录</p>}
          {items.map((item, index) => (
            <Made
              key={item.id}
              item={item}
              isNew={hasNew && index === 0}
              isBusy={isBusy}
              onPlace={placement => place(item, placement)}
              onRemove={() => remove(item)}
              onExport={() => run("正在导出…", () => saveSound(item))}
            />
          ))}
          {kind === "image" && sourceImages.length > 0 && (
            <details>
              <summary>玩家随本次行动发送的图片</summary>
              {sourceImages.map((address, index) => (
                <img key={address} src={address} alt={`行动配图 ${index + 1}`} loading="lazy" />
              ))}
            </details>
          )}
        </section>
      </div>
    </Dialog>
  );
}

interface MadeParts {
  item: ReplyMedia;
  /** In a narrow window it would come in below what is seen. */
  isNew: boolean;
  isBusy: boolean;
  onPlace(placement: Placement): Promise<void>;
  onRemove(): Promise<void>;
  onExport(): Promise<void>;
}

type Placement = "illustration" | "backdrop";

/** A picture or sound that the reply already has. */
const Made = ({ item, isNew, isBusy, onPlace, onRemove, onExport }: MadeParts) => (
  <figure>
    {item.kind === "image" ? (
      <img src={item.url} alt={item.name} loading="lazy" onLoad={isNew ? showWhole : undefined} />
    ) : (
      // biome-ignore lint/a11y/useMediaCaption: it reads out what stands in the reply
      <audio src={item.url} controls preload="metadata" onLoadedMetadata={isNew ? showWhole : undefined} />
    )}
    <figcaption>
      <b translate="no">{item.name}</b>
      {item.createdAt && <time dateTime={item.createdAt}>{localTime(item.createdAt)}</time>}
    </figcaption>
    <div className="ui-actions">
      {item.kind === "image" ? (
        <>
          <TextButton aria-pressed={!!item.illustration} disabled={isBusy} onClick={() => void onPlace("illustration")}>
            {item.illustration ? "撤下插图" : "插入这条回复"}
          </TextButton>
          <TextButton aria-pressed={!!item.backdrop} disabled={isBusy} onClick={() => void onPlace("backdrop")}>
            {item.backdrop ? "恢复作品背景" : "设为阅读背景"}
          </TextButton>
        </>
      ) : (
        extensions.has(item.type) && (
          <TextButton disabled={isBusy} onClick={() => void onExport()}>
            导出音频
          </TextButton>
        )
      )}
      <TextButton disabled={isBusy} onClick={() => void onRemove()}>
        移除
      </TextButton>
    </div>
  </figure>
);

/** With what can be done with it. */
const showWhole = ({ currentTarget }: SyntheticEvent<HTMLElement>): void =>
  currentTarget.closest("figure")?.scrollIntoView({ block: "nearest" });

interface FormProps {
  answer: MediaAnswer | undefined;
  isResting: boolean;
  importButton: ReactNode;
  /** It makes what the site's would make for points. */
  hasOwnModel: boolean;
  onMake(operation: "illustrate" | "narrate", working: string, fields: object): Promise<void>;
}

interface PictureFormProps extends FormProps {
  run: MediaWork["run"];
  path: string;
  /** What the requests of this page carry: the conversation, and the preview in a draft. */
  scope: Record<string, string>;
  picture: Store<Picture>;
}

/** What making it costs, where models are paid with points. */
const Cost = ({ points, hasOwnModel, also = "" }: { points?: number; hasOwnModel: boolean; also?: string }) =>
  points !== undefined && (
    <p className="l-muted">{(hasOwnModel ? "使用自定义接口，不扣积分" : `消耗 ${Math.ceil(points)} 积分`) + also}</p>
  );

function PictureForm(props: PictureFormProps) {
  const { answer, isResting, importButton, hasOwnModel, onMake, run, path, scope, picture } = props;
  const { style, prompt, people } = usePart(picture, state => state);
  /** The people whom the book's scenes share, once the panel has changed them. */
  const [saved, setSaved] = useState<ScenePerson[]>();

  const { eff: ownWriter } = useByokSelection();
  const extract = () =>
    run("正在从剧情中提取人物…", async () => {
      const { characters } = await siteApi.post<Pick<MediaAnswer, "characters">>(`${path}/characters`, {
        ...scope,
        ...byOwnModel(ownWriter),
        action: "extract",
      });
      change(picture, { people: mergePeople(characters, picture.state.people) });
      return characters.length > 0 ? "已提取，可修改人物形象。" : "这段剧情中没有识别到具体人物。";
    });
  const save = () =>
    run("正在保存人物…", async () => {
      const { characters } = await siteApi.post<Pick<MediaAnswer, "characters">>(`${path}/characters`, {
        ...scope,
        action: "save",
        characters: people,
      });
      setSaved(characters);
      return "已保存，可在本作品其他场景使用。";
    });

  return (
    <>
      <label className="ui-field">
        画面风格
        <select value={style} disabled={isResting} onChange={event => change(picture, { style: event.target.value })}>
          {styles.map(name => (
            <option key={name} value={name}>
              {name}
            </option>
          ))}
        </select>
      </label>
      <label className="ui-field">
        补充画面描述
        <textarea
          className="l-writing"
          rows={3}
          maxLength={longestOrder.prompt}
          placeholder="可填写镜头、光线和氛围，生成时会结合这条剧情。"
          value={prompt}
          disabled={isResting}
          onChange={event => change(picture, { prompt: event.target.value })}
        />
      </label>
      <SceneCast
        people={people}
        saved={saved ?? answer?.characters ?? []}
        disabled={isResting}
        onChange={people => change(picture, { people })}
        onExtract={() => void extract()}
        onSave={() => void save()}
      />
      <div className="ui-actions">
        <Button
          className="primary"
          disabled={isResting}
          onClick={() => void onMake("illustrate", "正在生成这一幕的插画…", { prompt, characters: people, style })}
        >
          生成场景图
        </Button>
        {importButton}
      </div>
      <Cost
        points={answer?.prices?.image}
        hasOwnModel={hasOwnModel}
        also={ownWriter ? "" : `；提取人物 ${answer?.prices?.text} 积分/千Token`}
      />
    </>
  );
}

interface VoiceFormProps extends FormProps {
  spoken: Store<Spoken>;
}

function VoiceForm({ answer, isResting, importButton, hasOwnModel, onMake, spoken }: VoiceFormProps) {
  const { written, voice, speed } = usePart(spoken, state => state);
  const scene = answer?.scene ?? "";
  const text = written?.scene === scene ? written.text : startOf(scene, longestOrder.text);
  useEffect(
    () => () => {
      // Whoever has emptied it finds the reply's own text the next time.
      if (!spoken.state.written?.text.trim()) change(spoken, { written: undefined });
    },
    [spoken],
  );
  const listId = useId();
  const { isSpeaking, failure, toggle } = useSystemVoice();
  const isBlank = !text.trim();
  return (
    <>
      <label className="ui-field">
        朗读正文
        <textarea
          className="l-writing book"
          rows={6}
          maxLength={longestOrder.text}
          value={text}
          disabled={isResting}
          onChange={event => change(spoken, { written: { text: event.target.value, scene } })}
        />
      </label>
      <label className="ui-field">
        音色
        <input
          list={listId}
          maxLength={longestOrder.voice}
          placeholder="默认 alloy，可填写服务支持的音色"
          value={voice}
          disabled={isResting}
          onChange={event => change(spoken, { voice: event.target.value })}
        />
        <datalist id={listId}>
          {voices.map(name => (
            <option key={name}>{name}</option>
          ))}
        </datalist>
      </label>
      <details>
        <summary>高级配置</summary>
        <label className="l-range">
          <span>语速 × {speed.toFixed(2)}</span>
          <input
            type="range"
            min="0.25"
            max="4"
            step="0.05"
            value={speed}
            disabled={isResting}
            onChange={event => change(spoken, { speed: event.target.valueAsNumber })}
          />
        </label>
      </details>
      <div className="ui-actions">
        <Button
          className="primary"
          disabled={isResting || isBlank}
          onClick={() => void onMake("narrate", "正在生成这段剧情的语音…", { text, voice, speed })}
        >
          生成语音
        </Button>
        {"speechSynthesis" in window && (
          <Button disabled={isBlank} onClick={() => toggle(text, speed)}>
            {isSpeaking ? "停止试听" : "本机试听"}
          </Button>
        )}
        {importButton}
      </div>
      <Cost points={answer?.prices && speechCost(answer.prices.audio, text.trim())} hasOwnModel={hasOwnModel} />
      {failure && <p role="alert">{failure}</p>}
    </>
  );
}

/** Tries a text with the voice of the system, which costs nothing. */
function useSystemVoice() {
  const [failure, setFailure] = useState("");
  // The browser forgets an utterance that nothing refers to.
  const [words, setWords] = useState<SpeechSynthesisUtterance>();
  useEffect(() => () => window.speechSynthesis?.cancel(), []);

  function toggle(text: string, rate: number): void {
    if (words) {
      speechSynthesis.cancel();
      return;
    }
    const end = (problem?: string) => {
      setWords(undefined);
      if (problem) setFailure("本机语音不可用，请检查系统语音包。");
    };
    setFailure("");
    try {
      setWords(sayAloud(text, end, { rate }));
    } catch (error) {
      setFailure(failureText(error));
    }
  }
  return { isSpeaking: !!words, failure, toggle };
}

const extensions = new Map([
  ["audio/mpeg", "mp3"],
  ["audio/mp4", "m4a"],
  ["audio/ogg", "ogg"],
  ["audio/wav", "wav"],
]);

async function saveSound(item: ReplyMedia): Promise<string> {
  await downloadMedium(soundName(item), item.url);
  return "";
}

export function soundName({ id, name, type }: Pick<ReplyMedia, "id" | "name" | "type">): string {
  const base = startOf(fileName(name || "剧情配音").replace(/\.(?:mp3|m4a|wav|ogg)$/i, ""), 80);
  return `${base}-${id.slice(-8)}.${extensions.get(type)}`;
}

const localTime = (time: string): string => dayAndTime(new Date(time));
