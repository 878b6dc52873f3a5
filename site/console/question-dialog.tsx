import { Dialog } from "../controls/dialog";
import { Failure } from "../controls/outcome";
import { Button, Form } from "../controls/pieces";
import { change, usePart } from "../controls/store";
import { useAction } from "../controls/use-action";
import { carryOut, type Question, useAdmin } from "./admin-data";

/** The question that is being asked, in front of all cards: none of them can take away what is being written. */
export function QuestionDialog() {
  const asked = usePart(useAdmin(), state => state.asked);
  return asked && <Asked key={`${asked.name} ${asked.title}`} question={asked} />;
}

function Asked({ question }: { question: Question }) {
  const admin = useAdmin();
  const { title, name, type, most } = question;
  const text = usePart(admin.unsent, answers => answers[name]) ?? question.text ?? "";
  const close = () => {
    if (admin.state.asked === question) change(admin, { asked: undefined });
  };
  const send = async () => {
    const told = await question.send(text);
    // Whoever closes the next question comes back to this one, and to what they have written since.
    if (admin.state.asked === question && admin.unsent.state[name] === text)
      change(admin.unsent, { [name]: undefined });
    close();
    return told;
  };
  const sending = useAction(() => carryOut(admin, send, true));
  const field = {
    value: text,
    translate: "no" as const,
    onChange: ({ target }: { target: { value: string } }) => change(admin.unsent, { [name]: target.value }),
  };
  return (
    <Dialog
      title={title}
      className="l-small ad-question"
      closeLabel=""
      staysOpen
      isUnsaved={text !== (question.text ?? "")}
      onClose={() => sending.isBusy || close()}
    >
      <Form onSend={() => sending.run()}>
        <div className="dlg-body">
          {type === "price" ? (
            <input {...field} type="number" step="any" aria-label={title} />
          ) : type === "line" ? (
            <input {...field} aria-label={title} />
          ) : (
            <textarea {...field} className="ui-sheet" maxLength={most} aria-label={title} />
          )}
          {sending.failure && <Failure text={sending.failure} />}
        </div>
        <footer>
          <Button disabled={sending.isBusy} onClick={close}>
            取消
          </Button>
          <Button type="submit" className="primary" disabled={sending.isBusy}>
            {sending.isBusy ? "提交中…" : "确定"}
          </Button>
        </footer>
      </Form>
    </Dialog>
  );
}
