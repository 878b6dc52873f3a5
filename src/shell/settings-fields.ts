import { html, type Markup, nothing } from "../kit/markup";

export interface Option {
  value: string | number;
  label: string;
  /** Names by users aren't translated. */
  isName?: boolean;
}

type Attributes = Record<string, string>;

/** A labelled list. A value that isn't among the options shows as an empty choice. */
export function pick(label: string, options: Option[], chosen: string | number, attributes: Attributes): Markup {
  const isKnown = options.some(({ value }) => value === chosen);
  return html`
    <label class="ui-field"><span>${label}</span><select ${written(attributes)}>
      ${!isKnown && html`<option value="" hidden selected></option>`}
      ${options.map(
        ({ value, label, isName }) => html`
          <option value="${value}" ${value === chosen && "selected"} ${isName && html`translate="no"`}>${label}</option>`,
      )}
    </select></label>`;
}

export const tick = (label: string, isOn: boolean | undefined, attributes: Attributes): Markup => html`
  <label class="ui-tick">
    <input type="checkbox" ${isOn && "checked"} ${written(attributes)}><span>${label}</span>
  </label>`;

const written = (attributes: Attributes): Markup =>
  Object.entries(attributes).reduce((text, [name, value]) => html`${text} ${name}="${value}"`, nothing);
