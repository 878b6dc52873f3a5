import type { ApiConfiguration } from "../../contract/online";
import type { ByokSelection } from "./byok";

/** Models that the reader has brought along, to choose one. */
export const OwnModels = ({ label, items }: { label: string; items: ApiConfiguration[] }) => (
  <optgroup label={label}>
    {items.map(({ id, name, model }) => (
      <option key={id} value={id} translate="no">
        {name || model}（{model}）
      </option>
    ))}
  </optgroup>
);

interface Props extends ByokSelection {
  eff: NonNullable<ByokSelection["eff"]>;
  title: string;
}

/** Which of the reader's own models writes. It stands in the place of the site's while one is in use. */
export const OwnModelSelect = ({ items, eff, setSel, title }: Props) => (
  <select aria-label="模型" title={title} value={eff.id} onChange={event => setSel(event.target.value)}>
    <OwnModels label="🌐 我的自定义文本模型" items={items} />
  </select>
);
