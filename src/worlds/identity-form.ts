import type { IdentityField } from "../../contract/library";
import type { WorkConfig } from "../../contract/site-config";
import { textField } from "../../kit/form-fields";
import { html, type Markup } from "../../kit/markup";
import type { WidgetFields } from "../../kit/site-widget";

export function identityInput(field: IdentityField, name: string, config: WorkConfig | null): Markup {
  const { label, required, options, defaultValue } = field;
  const title = html`<span translate="no">${label}</span>${required && " *"}`;
  if (options?.length)
    return html`<label class="ui-field"><span>${title}</span>
      <select name="${name}" ${required && "required"}><option value="">请选择</option>${options.map(
        option => html`<option translate="no" ${option === defaultValue && "selected"}>${option}</option>`,
      )}</select></label>`;
  return textField(name, title, { value: defaultValue, required, max: 700, placeholder: placeholderOf(field, config) });
}

const placeholderOf = ({ id, sourceKey }: IdentityField, config: WorkConfig | null): string | undefined =>
  config?.pre_chat_form?.find(row => row.key === (sourceKey || id))?.placeholder;

/** Authors name the same answer differently. */
const aliases = [
  ["name", "player_name", "playerName"],
  ["gender", "role_gender", "playerGender"],
  ["age", "role_age", "playerAge"],
  ["role", "script_role"],
];

export function fillIdentity(
  form: HTMLFormElement,
  fields: IdentityField[],
  inputs: (HTMLInputElement | HTMLSelectElement)[],
  values: WidgetFields,
): void {
  const find = (keys: string[]) => keys.map(key => values.get(key)?.trim()).find(Boolean);
  fields.forEach(({ id, sourceKey, label, options }, index) => {
    const key = sourceKey || id;
    const value = find([key, label, ...(aliases.find(names => names.includes(key)) ?? [])]);
    const input = inputs[index];
    if (value && input && (!options?.length || options.includes(value))) input.value = value;
  });
  const name = find(["name", "player_name", "playerName", "姓名", "名字"]);
  if (name) (form.elements.namedItem("identity") as HTMLInputElement).value = name;
}
