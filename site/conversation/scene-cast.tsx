import type { ScenePerson } from "../../contract/library";
import { longestPerson, MOST_PEOPLE } from "../../contract/play";
import { TextButton } from "../controls/pieces";

interface Props {
  /** The people who are on stage. */
  people: ScenePerson[];
  /** The people whom the book keeps for all its scenes. */
  saved: ScenePerson[];
  disabled: boolean;
  onChange(people: ScenePerson[]): void;
  onExtract(): void;
  onSave(): void;
}

/** The people of one picture, and what they look like. */
export function SceneCast({ people, saved, disabled, onChange, onExtract, onSave }: Props) {
  const isFull = people.length >= MOST_PEOPLE;
  const change = (index: number, fields: Partial<ScenePerson>) =>
    onChange(people.map((person, place) => (place === index ? { ...person, ...fields } : person)));
  const unused = saved.filter(({ name }) => !people.some(person => person.name === name));
  return (
    <section>
      <h3>出场人物</h3>
      <div className="ui-actions">
        <TextButton disabled={disabled} onClick={onExtract}>
          AI 提取人物
        </TextButton>
        <TextButton disabled={disabled || isFull} onClick={() => onChange([...people, { name: "", appearance: "" }])}>
          手动添加人物
        </TextButton>
        {saved.length > 0 && (
          <select
            aria-label="使用已保存人物…"
            value=""
            disabled={disabled || isFull || unused.length === 0}
            onChange={event => {
              const person = unused.find(({ name }) => name === event.target.value);
              if (person) onChange([...people, person]);
            }}
          >
            <option value="">使用已保存人物…</option>
            {unused.map(({ name }) => (
              <option key={name} value={name}>
                {name}
              </option>
            ))}
          </select>
        )}
      </div>
      {isFull && <p className="l-muted">本幕最多可选择 {MOST_PEOPLE} 个人物。</p>}
      {people.map((person, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: names change while they are typed
        <div key={index} className="l-cast">
          <label className="ui-field">
            姓名
            <input
              maxLength={longestPerson.name}
              value={person.name}
              disabled={disabled}
              onChange={event => change(index, { name: event.target.value })}
            />
          </label>
          <label className="ui-field">
            人物形象
            <input
              maxLength={longestPerson.appearance}
              placeholder="外貌、服饰等"
              value={person.appearance}
              disabled={disabled}
              onChange={event => change(index, { appearance: event.target.value })}
            />
          </label>
          <TextButton disabled={disabled} onClick={() => onChange(people.filter((_, place) => place !== index))}>
            移除人物
          </TextButton>
        </div>
      ))}
      {people.length > 0 && (
        <TextButton disabled={disabled} onClick={onSave}>
          保存人物到本作品
        </TextButton>
      )}
    </section>
  );
}

/** Found people join those on stage as long as there is room. Who was there stays, and what was typed about them. */
export function mergePeople(found: ScenePerson[], people: ScenePerson[]): ScenePerson[] {
  const known = (one: ScenePerson) => people.find(({ name }) => name === one.name) ?? one;
  const merged = [...new Set([...found.map(known), ...people])];
  const isNew = (person: ScenePerson) => !people.includes(person);
  const surplus = merged.filter(isNew).slice(MOST_PEOPLE - people.length);
  return merged.filter(person => !surplus.includes(person));
}
