import { Component, type ReactNode, use } from "react";
import { Link } from "react-router";
import { useLanguage } from "../languages/use-language";
import { WordingContext } from "./wording";

interface Props {
  children: ReactNode;
  /** Called before what failed is drawn anew, now or the next time somebody comes here. */
  onRetry?(): void;
}

/** Keeps the rest of the window when something in it can't be drawn, or couldn't be fetched in time. */
export class RenderErrorBoundary extends Component<Props, { error: unknown }> {
  override state = { error: undefined };

  static getDerivedStateFromError(error: unknown) {
    return { error: error ?? new Error() };
  }

  override componentWillUnmount() {
    if (this.state.error) this.props.onRetry?.();
  }

  override render(): ReactNode {
    const { error } = this.state;
    if (!error) return this.props.children;
    const retry = () => {
      this.props.onRetry?.();
      this.setState({ error: undefined });
    };
    return <Failure error={error} onRetry={retry} />;
  }
}

function Failure({ error, onRetry }: { error: unknown; onRetry(): void }) {
  const { t } = useLanguage();
  const { describe, retry } = use(WordingContext);
  return (
    <main className="content wr-empty">
      <p role="alert">{describe(error)}</p>
      <div className="ui-actions">
        <button type="button" className="wr-btn primary" onClick={onRetry}>
          {retry}
        </button>
        <button type="button" className="wr-btn" onClick={() => location.reload()}>
          {t("frame.reload")}
        </button>
        <Link className="wr-btn" to="/" onClick={onRetry}>
          {t("frame.back_home")}
        </Link>
      </div>
    </main>
  );
}
