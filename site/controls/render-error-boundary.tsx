import { Component, type ReactNode, use } from "react";
import { authText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { beginAnew } from "../requests/begin-anew";
import { Dialog } from "./dialog";
import { Button, ButtonLink } from "./pieces";
import { WordingContext } from "./wording";

interface Props {
  children: ReactNode;
  /** Called when the reader turns away from what failed. */
  onLeave?(): void;
  /** Closes the dialog that failed. Absent, it is a page. */
  onClose?(): void;
}

/** Keeps the rest of the window when something in it can't be drawn, or couldn't be fetched in time. */
export class RenderErrorBoundary extends Component<Props, { error: unknown }> {
  override state = { error: undefined };

  static getDerivedStateFromError(error: unknown) {
    return { error: error ?? new Error() };
  }

  override componentWillUnmount() {
    if (this.state.error) this.props.onLeave?.();
  }

  override render(): ReactNode {
    const { error } = this.state;
    return error ? <Failure error={error} onClose={this.props.onClose} /> : this.props.children;
  }
}

function Failure({ error, onClose }: { error: unknown; onClose?(): void }) {
  const { lang, t } = useLanguage();
  const { describe } = use(WordingContext);
  const why = lang === "zh-Hans" ? describe(error) : authText("failure", lang);
  const again = (
    <Button className="primary" onClick={() => void beginAnew()}>
      {t("ip.action.retry")}
    </Button>
  );
  if (onClose)
    return (
      <Dialog title={why} closeLabel="" onClose={onClose}>
        <footer>
          <Button onClick={onClose}>{t("frame.dismiss")}</Button>
          {again}
        </footer>
      </Dialog>
    );
  return (
    <main className="content wr-empty">
      <p role="alert">{why}</p>
      <div className="ui-actions">
        {again}
        <Button onClick={() => location.reload()}>{t("frame.reload")}</Button>
        <ButtonLink to="/" onClick={() => location.pathname === "/" && void beginAnew()}>
          {t("frame.back_home")}
        </ButtonLink>
      </div>
    </main>
  );
}
