import { useLayoutEffect } from "react";
import type { SiteStats } from "../../contract/administration";
import { PageTitleRow } from "../controls/page-title";
import { useKept, useWords } from "../controls/reader";
import { usePart } from "../controls/store";
import { usePlace } from "../controls/use-place";
import { useReturn, useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { AdminContext, answersIn, createAdminData, forgetOutcome, noAnswers, useAdmin, useCard } from "./admin-data";
import { Announcements } from "./announcements";
import { Feedback } from "./feedback";
import { ForcedWords } from "./forced-words";
import { ModelManagement } from "./model-management";
import { QuestionDialog } from "./question-dialog";
import { RealNames } from "./real-names";
import { Reports } from "./reports";
import { SyntheticVoices } from "./synthetic-voices";
import { UiWorkbench } from "./ui-workbench";
import { Figure, UsageBoard } from "./usage-board";
import { UserManagement } from "./user-management";
import { Violators } from "./violators";
import { WeeklyPicks } from "./weekly-picks";
import { WorkReview } from "./work-review";
import "./console.css";

/** Whom others are to ask. */
const KEEPER = "admin@example.com";

/** Where the site's keepers do everything, on one page. */
export function AdminConsolePage() {
  const { user } = useSession();
  return (
    <main id="l-main" className="content ad-console" lang="zh-Hans" dir="ltr">
      <PageTitleRow>审核中心</PageTitleRow>
      {user?.is_admin ? <Console /> : <p className="empty">无权限（管理员账号 {KEEPER}）</p>}
    </main>
  );
}

function Console() {
  const unsent = useWords("answers of console", noAnswers, answersIn);
  const admin = useKept("console", () => createAdminData(unsent));
  // Whoever comes back finds the cards as they were, and stands at the same one.
  usePlace(admin.place);
  // That one must sign in has been heeded.
  useReturn(() => forgetOutcome(admin));
  useLayoutEffect(() => () => forgetOutcome(admin), [admin]);

  return (
    <AdminContext value={admin}>
      <StatusLine />
      <Statistics />
      <UsageBoard />
      <WeeklyPicks />
      <UserManagement />
      <SyntheticVoices />
      <ModelManagement />
      <UiWorkbench />
      <Feedback />
      <Announcements />
      <RealNames />
      <Reports />
      <Violators />
      <ForcedWords />
      <WorkReview />
      <QuestionDialog />
    </AdminContext>
  );
}

/** At the foot of the window, so that an answer is seen at whichever card it was asked for. */
function StatusLine() {
  const { info, error } = usePart(useAdmin(), state => state);
  return (
    <div className="ad-notices">
      <p role="status">{info}</p>
      <p role="alert" className="error">
        {error}
      </p>
    </div>
  );
}

function Statistics() {
  const { value } = useCard("stats", () => siteApi.get<SiteStats>("/admin/stats"));
  if (!value) return null;
  return (
    <dl className="ad-figures ad-stats">
      <Figure label="用户" value={value.users} />
      <Figure label="作品总数" value={value.apps} />
      <Figure label="已发布" value={value.published} />
      <Figure label="待审核" value={value.pending} isDue />
      <Figure label="消息总数" value={value.messages} />
    </dl>
  );
}
