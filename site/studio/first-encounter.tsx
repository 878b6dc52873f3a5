import { type FormEvent, useEffect, useRef, useState } from "react";
import { studioRouteId } from "../../contract/guest";
import { type EncounterForm, longestEncounter as longest } from "../../contract/studio";
import { Outcome } from "../controls/outcome";
import { Button } from "../controls/pieces";
import { useKept, useWords } from "../controls/reader";
import { change, usePart } from "../controls/store";
import { useAction, useTold } from "../controls/use-action";
import { useHost } from "../requests/host";
import { siteApi } from "../requests/site-api";
import { Sheet } from "./fields";

interface Encounter {
  /** By the names of the fields. */
  written: Record<string, string>;
  /** Until it is known what comes of that, nothing is written on, also where its author comes back to it. */
  isSaving: boolean;
}

const nothing: Encounter = { written: {}, isSaving: false };

const wordsIn = ({ written }: Encounter): Encounter | undefined =>
  Object.values(written).some(Boolean) ? { written, isSaving: false } : undefined;

interface EncounterParts {
  /** Goes on in the new work. */
  onMade(id: string): Promise<void>;
}

/** A small world to begin with: one person, whom the player meets in one of two ways. */
export function FirstEncounter({ onMade }: EncounterParts) {
  const { application } = useHost();
  const fold = useKept("fold of the first encounter", () => ({ isOpen: false }));
  const encounter = useWords("first encounter", nothing, wordsIn);
  const { written, isSaving } = usePart(encounter, state => state);
  const form = useRef<HTMLFormElement>(null);
  const [preview, setPreview] = useState<EncounterForm | null>(null);
  const told = useTold("outcome of the first encounter");
  const createEncounter = useAction(async (written: EncounterForm) => {
    change(encounter, { isSaving: true });
    const { id } = await siteApi
      .post<{ id: string }>("/my/encounter-template", written)
      .finally(() => change(encounter, { isSaving: false }));
    fold.isOpen = false;
    change(encounter, nothing);
    // The main window has opened it already.
    if (application && form.current) application.goBack();
    else await onMade(studioRouteId(id));
  }, told);
  // It stands below the fields, and the next press saves what it shows.
  useEffect(() => {
    if (preview) form.current?.scrollIntoView({ block: "end" });
  }, [preview]);

  function write(name: string, text: string): void {
    change(encounter, { written: { ...encounter.state.written, [name]: text } });
    setPreview(null);
    told.clear();
  }

  /** First the author sees what each way leaves behind, then it is saved. */
  function submit(event: FormEvent<HTMLFormElement>): void {
    event.preventDefault();
    if (preview) void createEncounter.run(preview);
    else setPreview(formOf(written));
  }

  const field = (name: string) => ({ name, value: written[name] ?? "", onWrite: write });
  return (
    <details
      className="st-encounter"
      open={fold.isOpen}
      onToggle={event => {
        fold.isOpen = event.currentTarget.open;
      }}
    >
      <summary>写第一场相遇</summary>
      {/* What is typed while it is saved would come neither into the draft nor back into the form. */}
      <form ref={form} inert={isSaving} onSubmit={submit}>
        <p className="l-muted">为同一个人写下两种初遇。玩家选择的那一幕会成为这条时间线的共同经历。</p>
        <div className="st-pair">
          <Line {...field("title")} label="作品名" most={longest.title} face="book" />
          <Line {...field("person")} label="人物姓名" most={longest.name} face="book" />
        </div>
        <Passage {...field("description")} label="玩家已知道的人物特点" most={longest.description} />
        <Passage {...field("opening")} label="开场发生了什么？" most={longest.opening} face="book" />
        <div className="st-forks">
          {branches.map((number, branch) => (
            <fieldset key={number}>
              <legend>时间线{number}</legend>
              <Line {...field(`choice${branch}`)} label="玩家的选择" most={longest.label} />
              <Passage {...field(`fact${branch}`)} label="人物亲历的结果" most={longest.text} face="book" />
            </fieldset>
          ))}
        </div>
        {preview && (
          <section className="st-memories" aria-label="邀请记忆预览">
            <h3>邀请时带走的经历</h3>
            {preview.branches.map(({ label, text }, branch) => (
              <p key={branches[branch]} translate="no">
                <b>{label} · </b>
                {preview.name}记得：{text}
              </p>
            ))}
          </section>
        )}
        <Outcome of={told} />
        <Button type="submit" className="primary" disabled={isSaving}>
          {isSaving ? "正在保存…" : preview ? "保存草稿并打开剧情编辑器" : "预览两条时间线"}
        </Button>
      </form>
    </details>
  );
}

const branches = ["一", "二"];

interface FieldParts {
  name: string;
  value: string;
  onWrite(name: string, text: string): void;
  label: string;
  most: number;
  /** What the player reads stands in the book's face, what the author tells or the player may say in the hand's. */
  face?: "book";
}

const Line = ({ name, value, onWrite, label, most, face }: FieldParts) => (
  <label className="ui-field">
    {label}
    <input
      name={name}
      className={`st-sheet ${face ?? ""}`}
      required
      maxLength={most}
      translate="no"
      value={value}
      onChange={event => onWrite(name, event.target.value)}
    />
  </label>
);

const Passage = ({ name, value, onWrite, label, most, face }: FieldParts) => (
  <label className="ui-field">
    {label}
    <Sheet
      name={name}
      kind={face}
      rows={2}
      required
      maxLength={most}
      value={value}
      onChange={text => onWrite(name, text)}
    />
  </label>
);

function formOf(written: Encounter["written"]): EncounterForm {
  const read = (name: string) => written[name] ?? "";
  return {
    title: read("title"),
    name: read("person"),
    description: read("description"),
    opening: read("opening"),
    branches: [0, 1].map(branch => ({ label: read(`choice${branch}`), text: read(`fact${branch}`) })),
  };
}
