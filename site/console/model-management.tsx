import type { FoundModel, KeptModel } from "../../contract/administration";
import { ask } from "../controls/ask";
import { Table, TextButton } from "../controls/pieces";
import { secretField } from "../controls/secret-field";
import { change, type Store, usePart } from "../controls/store";
import { useEdits } from "../controls/use-edits";
import type { Loaded } from "../controls/use-loaded";
import { siteApi } from "../requests/site-api";
import { type AdminData, useAdmin, useCard, useCardState } from "./admin-data";
import { Decision, Deed } from "./console-pieces";

/** The models that readers can choose from, and what they pay. */
export function ModelManagement() {
  const admin = useAdmin();
  const { value, change: show } = useCard("models", loadModels);
  return (
    <section className="ad-card" id="models">
      <header>
        <h2>🤖 模型管理（语言 / 语音 / 生图 · 计费单位不同，分开标注）</h2>
        <div className="ad-tools">
          <TextButton onClick={() => addModel(admin)}>＋ 新增语言模型</TextButton>
          <TextButton
            onClick={() => document.getElementById("scan")?.scrollIntoView({ behavior: "smooth", block: "center" })}
          >
            📡 扫描 API 添加
          </TextButton>
        </div>
      </header>
      <Table className="ad-table" heads={["模型", "类型", "计费单位", "单价", "推荐", "状态（游玩选择）", "操作"]}>
        {value?.map(model => (
          <ModelRow key={model.id} model={model} show={show} />
        ))}
      </Table>
      <p className="ad-line">
        改价立即生效：语言模型按 1k tokens 计费、语音模型按字符计费（1 汉字=2 字符）、生图模型按张计费。
      </p>
      <ModelScan />
    </section>
  );
}

async function loadModels(): Promise<KeptModel[]> {
  const { models = [] } = await siteApi.get<{ models?: KeptModel[] }>("/admin/models");
  return models;
}

const units = {
  char: { type: "🎙 语音", unit: "积分/字符（1汉字=2字符）" },
  image: { type: "🖼 生图", unit: "积分/张" },
  tokens: { type: "💬 语言", unit: "积分/1k tokens" },
};

const unitOf = ({ unit, provider }: KeptModel): keyof typeof units =>
  unit ?? (provider === "tts" ? "char" : provider === "image" ? "image" : "tokens");

const isEnabled = ({ is_enabled }: KeptModel): boolean => is_enabled ?? true;

interface RowParts {
  model: KeptModel;
  /** Changes what the card shows. */
  show: Loaded<KeptModel[]>["change"];
}

function ModelRow({ model, show }: RowParts) {
  // The price is as it is typed.
  const stored = { price: String(model.price), is_recommend: model.is_recommend };
  const { fields, changed, isChanged, edit, drop } = useEdits(stored, `edits of model ${model.id}`);
  const { type, unit } = units[unitOf(model)];
  const isOn = isEnabled(model);

  /** What somebody else has changed of the model since stays. */
  async function sendModel(is_enabled?: boolean): Promise<void> {
    const models = await loadModels();
    show(() => models);
    const newest = models.find(({ id }) => id === model.id);
    if (!newest) throw new Error("这个模型已经被删除。");
    const sent = {
      price: readPrice(changed.price ?? String(newest.price)),
      is_recommend: changed.is_recommend ?? newest.is_recommend,
      is_enabled: is_enabled ?? isEnabled(newest),
    };
    const { id, is_stable } = newest;
    await siteApi.put("/admin/models", { id, is_stable, ...sent, is_enabled: sent.is_enabled ? 1 : 0 });
    show(models => models.map(one => (one.id === id ? { ...one, ...sent } : one)));
    drop(changed);
  }

  async function saveModel(): Promise<string> {
    await sendModel();
    return "模型已更新";
  }

  async function toggleModelEnabled(): Promise<string> {
    await sendModel(!isOn);
    return isOn ? `已关闭「${model.label}」——不再出现在游玩选择中` : `已开启「${model.label}」——将出现在游玩选择中`;
  }

  return (
    <tr className={isChanged ? "changed" : undefined}>
      <td translate="no">
        <b>{model.label}</b>
        <small>{model.model}</small>
      </td>
      <td>{type}</td>
      <td>{unit}</td>
      <td>
        <input
          type="number"
          step="0.01"
          min="0"
          aria-label={`${model.label} 单价`}
          value={fields.price}
          onChange={({ target }) => edit({ price: target.value })}
        />
      </td>
      <td>
        <input
          type="checkbox"
          aria-label={`推荐 ${model.label}`}
          checked={fields.is_recommend}
          onChange={({ target }) => edit({ is_recommend: target.checked })}
        />
      </td>
      <td>
        <Deed className={`text ${isOn ? "good" : "bad"}`} act={toggleModelEnabled}>
          {isOn ? "✅ 开启" : "⭕ 关闭"}
        </Deed>
      </td>
      <td>
        <Deed act={saveModel}>保存</Deed>
        <Decision act={() => deleteModel(model)}>删除</Decision>
      </td>
    </tr>
  );
}

function readPrice(text: string): number {
  const price = text.trim() === "" ? Number.NaN : Number(text);
  if (!(price >= 0)) throw new Error("请填写单价，不能为空或小于 0。");
  return price;
}

async function deleteModel({ id, label }: KeptModel): Promise<string | undefined> {
  if (!(await ask(`确认删除模型 ${label}？`, "删除"))) return undefined;
  await siteApi.del("/admin/models", { id });
  return "模型已删除";
}

function addModel(admin: AdminData): void {
  const askName = () =>
    change(admin, {
      asked: {
        title: "模型名称（如 deepseek-v3.3）",
        name: "model name",
        type: "line",
        async send(text) {
          if (text.trim()) askPrice(text.trim());
        },
      },
    });
  const askPrice = (model: string) =>
    change(admin, {
      asked: {
        title: "单价（积分/1k tokens）",
        name: `price of ${model}`,
        text: "0.05",
        type: "price",
        async send(text) {
          await siteApi.post("/admin/models", { provider: "custom", model, label: model, price: readPrice(text) });
          change(admin.unsent, { "model name": undefined });
          return "模型已添加";
        },
      },
    });
  askName();
}

// what another service offers

interface Scan {
  address: string;
  key: string;
  /** As it is typed. */
  price: string;
  service: string;
  found: FoundModel[];
  chosen: string[];
}

const noneFound = { service: "", found: [], chosen: [] };
const nothing: Scan = { address: "", key: "", price: "0.05", ...noneFound };

function ModelScan() {
  const scan = useCardState("scan", nothing);
  const { address, key, price, service, found, chosen } = usePart(scan, state => state);
  const write = (fields: Partial<Scan>) => change(scan, fields);
  return (
    <div className="ad-scan" id="scan">
      <h3>
        📡 自动扫描 API 添加语言模型
        <small>　输入任意 OpenAI 兼容接口（DeepSeek / 智谱 / Kimi / 通义 / 中转等），自动列出可添加的模型</small>
      </h3>
      <div>
        <input
          dir="ltr"
          value={address}
          placeholder="接口地址，如 https://models.example.com/v1"
          aria-label="接口地址"
          autoComplete="off"
          spellCheck={false}
          onChange={({ target }) => write({ address: target.value })}
        />
        <input
          {...secretField}
          value={key}
          placeholder="API Key"
          aria-label="API Key"
          onChange={({ target }) => write({ key: target.value })}
        />
        <input
          type="number"
          step="0.01"
          min="0"
          value={price}
          placeholder="单价"
          title="单价（积分/1k tokens）"
          onChange={({ target }) => write({ price: target.value })}
        />
        <Deed className="small" busy="扫描中…" act={() => scanModelApi(scan)}>
          🔍 扫描
        </Deed>
      </div>
      {service && (
        <p className="good">
          已识别服务商：{service} · 扫描到 {found.length} 个模型
        </p>
      )}
      {found.length > 0 && (
        <>
          <p>勾选要添加的模型（作为语言模型）：</p>
          <div className="ad-chips">
            {found.map(({ model, label }) => (
              <label key={model} translate="no">
                <input
                  type="checkbox"
                  checked={chosen.includes(model)}
                  onChange={({ target }) =>
                    write({ chosen: target.checked ? [...chosen, model] : chosen.filter(one => one !== model) })
                  }
                />
                {label}
              </label>
            ))}
            <Decision className="small" disabled={chosen.length === 0} act={() => addScannedModels(scan)}>
              ＋ 添加选中（{chosen.length}）
            </Decision>
            <TextButton onClick={() => write(noneFound)}>取消</TextButton>
          </div>
        </>
      )}
    </div>
  );
}

async function scanModelApi(scan: Store<Scan>): Promise<string> {
  const { address, key } = scan.state;
  const [base_url, api_key] = [address.trim(), key.trim()];
  if (!base_url || !api_key) throw new Error("请填写接口地址与 API Key");
  change(scan, noneFound);
  const answer = await siteApi.post<{ items?: FoundModel[]; service?: string; total?: number }>("/admin/models/scan", {
    base_url,
    api_key,
  });
  const { items = [], service = "", total = 0 } = answer;
  change(scan, { found: items, service });
  return `扫描到 ${total} 个可用模型，勾选后点「添加选中」`;
}

async function addScannedModels(scan: Store<Scan>): Promise<string> {
  const { found, chosen, price, address, key } = scan.state;
  const models = found.filter(({ model }) => chosen.includes(model));
  if (models.length === 0) throw new Error("请先勾选要添加的模型");
  const { added } = await siteApi.post<{ added: number }>("/admin/models/batch", {
    models,
    price: readPrice(price),
    provider: "custom",
    context: 32_000,
  });
  const { state } = scan;
  // The next service may be there already, or be typed.
  if (state.found === found) change(scan, noneFound);
  if (state.address === address && state.key === key) change(scan, { address: "", key: "" });
  return added > 0 ? `已添加 ${added} 个语言模型` : "这些模型都已存在，未重复添加";
}
