import type { ReactNode } from "react";
import { Link, useLocation } from "react-router";
import { pathOf, signInPath } from "../requests/return-path";
import type { Action } from "./use-action";
import "./outcome.css";

interface OutcomeParts {
  of: Pick<Action, "notice" | "failure">;
  /** Whether what the notice says is still so. It may have changed since, here or in another window. */
  holds?: boolean;
}

/** What came of an action that several buttons share. */
export const Outcome = ({ of: { notice, failure }, holds = true }: OutcomeParts) => (
  <>
    {/* Only a region that was there before is read out when words come into it. */}
    <div role="status">{holds && notice}</div>
    {failure && <Failure text={failure} />}
  </>
);

/** Why something failed, and what can be done about it. Whoever must sign in first finds the way there and back. */
export function Failure({ text, children }: { text: string; children?: ReactNode }) {
  const [before, after] = text.split(SIGN_IN);
  return (
    <span ref={bringIntoView} role="alert" className="ui-error l-action-error">
      {before}
      {after !== undefined && <SignInLink />}
      {after}
      {children}
    </span>
  );
}

/** Those that were in view once. A tab that is opened again is drawn with them. */
const seen = new WeakSet<HTMLElement>();

/** It may stand at the head of a long list, or under a phone's bar. Whoever has gone on reading or writing stays there. */
function bringIntoView(reason: HTMLElement | null): void {
  if (!reason || seen.has(reason)) return;
  seen.add(reason);
  const isWriting = document.activeElement?.matches(":read-write");
  if (navigator.userActivation?.isActive && !isWriting) reason.scrollIntoView({ block: "nearest" });
}

const SIGN_IN = "请先登录";

/** In place of what only somebody with an account has. */
export const SignInFirst = () => (
  <p className="empty">
    <SignInLink className="wr-btn primary" />
  </p>
);

/** The way there and back. */
export function SignInLink({ children = SIGN_IN, className }: { children?: ReactNode; className?: string }) {
  const here = pathOf(useLocation());
  return (
    <Link className={className} to={signInPath(here)}>
      {children}
    </Link>
  );
}
