import { type FormEvent, useEffect, useRef, useState } from "react";
import { useNavigate } from "react-router";
import { studioRouteId } from "../../contract/guest";
import { type Fields, isRecord, textOf } from "../../contract/loose-values";
import type { EncounterForm } from "../../contract/studio";
import { Outcome } from "../controls/outcome";
import { Button } from "../controls/pieces";
import { useKept } from "../controls/reader";
import { useAction } from "../controls/use-action";
import { useHost } from "../requests/host";
import { dropMark, keepMark, readMark } from "../requests/lasting-marks";
import { remember } from "../requests/page-memory";
import { useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { Sheet } from "./fields";

/** A small world to begin with: one person, whom the player meets in one of two ways. */
export function FirstEncounter() {
  const { application } = useHost();
  const { user } = useSession();
  // Authors who share a browser see nothing of each other.
  const place = application ? KEPT : `${KEPT}:${user?.id}`;
  const navigate = useNavigate();
  const fold = useKept("first-encounter", () => ({ isOpen: false }));
  const form = useRef<HTMLFormElement>(null);
  const [preview, setPreview] = useState<EncounterForm | null>(null);
  const createEncounter = useAction(async (written: EncounterForm) => {
    const { id } = await siteApi.post<{ id: string }>("/my/encounter-template", written);
    dropMark(place);
    fold.isOpen = false;
    // Whoever is in another work by now stays there.
    if (!form.current) return;
    // The main window has opened it already.
    if (application) application.goBack();
    else await navigate(`/studio/${studioRouteId(id)}`);
  });
  useEffect(() => {
    void readKept(place).then(written => {
      // Somebody may be writing by now.
      for (const field of fieldsOf(form.current)) field.value ||= textOf(written[field.name]);
    });
  }, [place]);
  // It stands below the fields, and the next press saves what it shows.
  useEffect(() => {
    if (preview) form.current?.scrollIntoView({ block: "end" });
  }, [preview]);

  function reconsider(): void {
    const written = fieldsOf(form.current).map(({ name, value }) => [name, value]);
    keepMark(place, Object.fromEntries(written));
    // An earlier version has left it there.
    remember(place, null);
    setPreview(null);
    createEncounter.clear();
  }

  /** First the author sees what each way leaves behind, then it is saved. */
  function submit(event: FormEvent<HTMLFormElement>): void {
    event.preventDefault();
    const written = readForm(event.currentTarget);
    if (preview) void createEncounter.run(written);
    else setPreview(written);
  }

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
      <form ref={form} inert={createEncounter.isBusy} onInput={reconsider} onSubmit={submit}>
        <p className="l-muted">为同一个人写下两种初遇。玩家选择的那一幕会成为这条时间线的共同经历。</p>
        <div className="st-pair">
          <Line name="title" label="作品名" most={50} face="book" />
          <Line name="person" label="人物姓名" most={40} face="book" />
        </div>
        <Passage name="description" label="玩家已知道的人物特点" most={500} />
        <Passage name="opening" label="开场发生了什么？" most={2000} face="book" />
        <div className="st-forks">
          {branches.map((number, branch) => (
            <fieldset key={number}>
              <legend>时间线{number}</legend>
              <Line name={`choice${branch}`} label="玩家的选择" most={80} />
              <Passage name={`fact${branch}`} label="人物亲历的结果" most={2000} face="book" />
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
        <Outcome of={createEncounter} />
        <Button type="submit" className="primary" disabled={createEncounter.isBusy}>
          {createEncounter.isBusy ? "正在保存…" : preview ? "保存草稿并打开剧情编辑器" : "预览两条时间线"}
        </Button>
      </form>
    </details>
  );
}

const branches = ["一", "二"];

interface FieldParts {
  name: string;
  label: string;
  most: number;
  /** What the player reads stands in the book's face, what the author tells or the player may say in the hand's. */
  face?: "book";
}

const Line = ({ name, label, most, face }: FieldParts) => (
  <label className="ui-field">
    {label}
    <input name={name} className={`st-sheet ${face ?? ""}`} required maxLength={most} translate="no" />
  </label>
);

const Passage = ({ name, label, most, face }: FieldParts) => (
  <label className="ui-field">
    {label}
    <Sheet name={name} kind={face} rows={2} required maxLength={most} />
  </label>
);

/** What has been written and not saved, by the names of the fields. */
const KEPT = "ltxy-studio-encounter-v1";

async function readKept(place: string): Promise<Fields> {
  const mark = await readMark<Fields>(place);
  const kept: unknown = typeof mark === "string" ? JSON.parse(mark) : mark;
  return isRecord(kept) ? kept : {};
}

const fieldsOf = (form: HTMLFormElement | null) => [...(form?.querySelectorAll<HTMLInputElement>("[name]") ?? [])];

function readForm(form: HTMLFormElement): EncounterForm {
  const values = new Map(fieldsOf(form).map(({ name, value }) => [name, value]));
  const read = (name: string) => values.get(name) ?? "";
  return {
    title: read("title"),
    name: read("person"),
    description: read("description"),
    opening: read("opening"),
    branches: [0, 1].map(branch => ({ label: read(`choice${branch}`), text: read(`fact${branch}`) })),
  };
}
