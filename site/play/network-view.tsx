import { Activity, type CSSProperties, type RefObject, useId, useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { GraphEvent, RelationshipGraph } from "../../contract/play";
import { PageTurner } from "../controls/page-turner";
import { TextButton } from "../controls/pieces";
import { useFinding } from "../controls/use-finding";
import { NetworkChart } from "./network-chart";
import { indexNetwork, type Network, placesAround, textKey } from "./people-network";

interface Props {
  graph: RelationshipGraph;
  view: PeopleView;
  onView(view: PeopleView): void;
  onReveal(messageId: string): void;
}

const AROUND = 6;
const FOUND = 20;
const FIRST_EVENTS = 8;
const MORE_EVENTS = 12;

/** What is shown of one person. */
interface Focus {
  person: string;
  /** Only what this neighbour had to do with it. */
  pair: string;
  page: number;
  events: number;
}

const focusOn = (person: string): Focus => ({ person, pair: "", page: 1, events: FIRST_EVENTS });

/** Whom the reader looks at, all or one. */
export interface PeopleView {
  isWhole: boolean;
  focus: Focus;
}

export const everybody: PeopleView = { isWhole: true, focus: focusOn("") };

/** The people met so far, as a chart of all or as one with those around them, and what happened between them. */
export function NetworkView({ graph, view: { isWhole, focus }, onView, onReveal }: Props) {
  const network = useMemo(() => indexNetwork(graph), [graph]);
  const [first] = graph.nodes;
  const person = network.people.get(focus.person) ?? graph.nodes.find(({ isPlayer }) => isPlayer) ?? first;
  const around = network.neighbours.get(person?.id ?? "") ?? [];
  const page = Math.min(focus.page, Math.ceil(around.length / AROUND) || 1);
  const shown = around.slice((page - 1) * AROUND, page * AROUND);

  const show = (person: string) => onView({ isWhole: false, focus: focusOn(person) });
  const centre = useRef<HTMLButtonElement>(null);
  /** The chart goes, and the focus with it. */
  function goTo(person: string): void {
    flushSync(() => show(person));
    centre.current?.focus();
  }
  const setWhole = (isWhole: boolean) => onView({ isWhole, focus });
  const setFocus = (focus: Focus) => onView({ isWhole, focus });

  return (
    <div className="l-network">
      <PeopleSearch graph={graph} chosen={person?.id ?? ""} onChoose={show} />
      {graph.events.length === 0 || !person ? (
        <p className="l-muted">剧情中出现有据可查的相遇或互动后，人物和经历会出现在这里。</p>
      ) : (
        <>
          <div className="l-view">
            <div className="wr-tabs" role="group" aria-label="关系图视角">
              <button type="button" aria-pressed={isWhole} onClick={() => setWhole(true)}>
                关系全图
              </button>
              <button type="button" aria-pressed={!isWhole} onClick={() => setWhole(false)}>
                聚焦人物
              </button>
            </div>
            {!isWhole && (
              <PageTurner
                page={page}
                total={around.length}
                size={AROUND}
                labels={["上一组", "下一组"]}
                className="text small"
                turnTo={page => setFocus({ ...focus, page })}
              />
            )}
          </div>
          {/* Whoever comes back from one person finds the chart as large as it was, and at the same place. */}
          <Activity mode={isWhole ? "visible" : "hidden"}>
            <NetworkChart graph={graph} network={network} chosen={person.id} onChoose={goTo} />
          </Activity>
          {!isWhole && (
            <FocusChart
              centreButton={centre}
              network={network}
              person={person}
              shown={shown}
              pair={focus.pair}
              onChoose={show}
              onAll={() => setFocus({ ...focus, pair: "", events: FIRST_EVENTS })}
            />
          )}
          <Events
            network={network}
            person={person}
            shown={shown}
            focus={focus}
            onReveal={onReveal}
            onPair={pair => setFocus({ ...focus, pair, events: FIRST_EVENTS })}
            onMore={() => setFocus({ ...focus, events: focus.events + MORE_EVENTS })}
          />
        </>
      )}
    </div>
  );
}

interface SearchProps {
  graph: RelationshipGraph;
  chosen: string;
  onChoose(id: string): void;
}

function PeopleSearch({ graph: { nodes, edges }, chosen, onChoose }: SearchProps) {
  const [query, setQuery] = useState("");
  const [most, setMost] = useState(FOUND);
  const fieldId = useId();
  const finding = useFinding(query, search);
  const found = query.trim() ? nodes.filter(({ name }) => textKey(name).includes(textKey(query))) : [];

  function search(text: string): void {
    setQuery(text);
    setMost(FOUND);
  }
  function choose(id: string): void {
    search("");
    onChoose(id);
  }

  return (
    <div className="l-people">
      <h3>
        已遇人物
        <small>
          {nodes.length} 人 · {edges.length} 组关系
        </small>
      </h3>
      <label className="ui-hidden" htmlFor={fieldId}>
        查找人物
      </label>
      <input id={fieldId} type="search" maxLength={120} placeholder="输入姓名" {...finding} />
      <select
        aria-label="选择人物"
        translate="no"
        value={chosen}
        disabled={nodes.length === 0}
        onChange={event => choose(event.target.value)}
      >
        {nodes.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </select>
      {query.trim() && (
        <div className="l-matches">
          {found.slice(0, most).map(({ id, name }) => (
            <TextButton key={id} translate="no" onClick={() => choose(id)}>
              {name}
            </TextButton>
          ))}
          {found.length > most && <TextButton onClick={() => setMost(most + FOUND)}>显示更多人物</TextButton>}
          {found.length === 0 && <p className="l-muted">没有找到这个人物。</p>}
        </div>
      )}
    </div>
  );
}

type Person = RelationshipGraph["nodes"][number];
type Neighbour = { id: string; count: number };

interface FocusProps {
  centreButton: RefObject<HTMLButtonElement | null>;
  network: Network;
  person: Person;
  shown: Neighbour[];
  /** The neighbour whose events are shown alone. */
  pair: string;
  onChoose(id: string): void;
  onAll(): void;
}

function FocusChart({ centreButton, network, person, shown, pair, onChoose, onAll }: FocusProps) {
  const { centre, around } = placesAround(shown.length);
  const at = (point = centre) => ({ "--x": `${point.x}%`, "--y": `${point.y}%` }) as CSSProperties;
  return (
    <div className="l-focus" translate="no">
      <svg viewBox="0 0 100 100" preserveAspectRatio="none" aria-hidden="true">
        {shown.map(({ id }, index) => (
          <line
            key={id}
            className={id === pair ? "active" : undefined}
            x1={centre.x}
            y1={centre.y}
            x2={around[index]?.x}
            y2={around[index]?.y}
          />
        ))}
      </svg>
      <button
        ref={centreButton}
        type="button"
        className="centre"
        style={at()}
        title={person.name}
        aria-label={`当前人物：${person.name}`}
        onClick={onAll}
      >
        {person.name}
      </button>
      {shown.map(({ id }, index) => {
        const name = network.people.get(id)?.name;
        return (
          <button
            key={id}
            type="button"
            style={at(around[index])}
            title={name}
            aria-label={`查看人物：${name}`}
            onClick={() => onChoose(id)}
          >
            {name}
          </button>
        );
      })}
    </div>
  );
}

interface EventsProps {
  network: Network;
  person: Person;
  shown: Neighbour[];
  focus: Focus;
  onPair(id: string): void;
  onMore(): void;
  onReveal(messageId: string): void;
}

function Events({ network, person, shown, focus, onPair, onMore, onReveal }: EventsProps) {
  const nameOf = (id: string) => network.people.get(id)?.name ?? "";
  const isWanted = ({ source, target }: GraphEvent) => !focus.pair || source === focus.pair || target === focus.pair;
  const events = network.histories.get(person.id)?.filter(isWanted) ?? [];
  return (
    <section className="l-events">
      <h3>
        <span translate="no">{person.name}</span>的经历
        <small>{events.length} 条事件</small>
      </h3>
      <div className="l-pairs" role="group" aria-label="筛选双方关系">
        <button type="button" aria-pressed={!focus.pair} onClick={() => onPair("")}>
          全部
        </button>
        {shown.map(({ id, count }) => (
          <button key={id} type="button" aria-pressed={focus.pair === id} onClick={() => onPair(id)}>
            <span translate="no">{nameOf(id)}</span> · {count} 条
          </button>
        ))}
      </div>
      <ol>
        {events.slice(0, focus.events).map(({ id, turn, storyTime, source, target, label, evidence, messageId }) => (
          <li key={id}>
            <small>
              第 {turn} 回合
              {storyTime && (
                <>
                  {" · "}
                  <span translate="no">{storyTime}</span>
                </>
              )}
            </small>
            {/* Each name by itself, or the arrow would point back between two that run from right to left. */}
            <b>
              <span translate="no">{nameOf(source)}</span> → <span translate="no">{nameOf(target)}</span> ·{" "}
              <span translate="no">{label}</span>
            </b>
            <blockquote translate="no">{evidence}</blockquote>
            {messageId && (
              <TextButton className="small" onClick={() => onReveal(messageId)}>
                定位剧情
              </TextButton>
            )}
          </li>
        ))}
      </ol>
      {events.length > focus.events && <TextButton onClick={onMore}>查看更多事件</TextButton>}
    </section>
  );
}
