import { type ReactNode, useState } from "react";
import { Link, useLocation } from "react-router";
import type { Announcement } from "../../contract/online";
import { Arriving } from "../controls/arriving";
import { Dialog } from "../controls/dialog";
import { Outcome } from "../controls/outcome";
import { type Notices, readAllNotices } from "../controls/own-notices";
import { Button, ButtonLink } from "../controls/pieces";
import { Translated } from "../controls/translated";
import { useAction } from "../controls/use-action";
import type { Loaded } from "../controls/use-loaded";
import { useLanguage } from "../languages/use-language";
import { pathOf, signInPath } from "../requests/return-path";
import { faqEntries } from "./faq-entries";
import { dismissForToday, knowAnnouncements } from "./frame-news";
import "./news-dialogs.css";

interface DialogParts {
  onClose(): void;
}

interface AnnouncementsParts extends DialogParts {
  announcements: Loaded<Announcement[]>;
}

export function AnnouncementsDialog({ announcements, onClose }: AnnouncementsParts) {
  const { t } = useLanguage();
  const [isEnough, setEnough] = useState(false);
  return (
    <Dialog title={t("announce")} closeLabel="" onClose={onClose}>
      <div className="dlg-body l-notes">
        <Translated>
          <Arriving of={announcements} empty={t("frame.no_announcements")}>
            {items =>
              items.map(({ id, title, content, is_important }) => (
                <Note key={id} title={is_important ? `📌 ${title}` : title}>
                  {content}
                </Note>
              ))
            }
          </Arriving>
        </Translated>
      </div>
      <footer>
        <label>
          <input type="checkbox" checked={isEnough} onChange={event => setEnough(event.target.checked)} />
          {t("frame.not_today")}
        </label>
        <Button onClick={onClose}>{t("frame.dismiss")}</Button>
        <Button
          className="primary"
          onClick={() => {
            if (announcements.value) knowAnnouncements(announcements.value);
            if (isEnough) dismissForToday();
            onClose();
          }}
        >
          {t("frame.understood")}
        </Button>
      </footer>
    </Dialog>
  );
}

const Note = ({ title, isNew, children }: { title: string; isNew?: boolean; children: ReactNode }) => (
  <article data-new={isNew}>
    <h3 translate="no">{title}</h3>
    <p translate="no">{children}</p>
  </article>
);

interface MessagesParts extends DialogParts {
  notices: Loaded<Notices>;
  isSignedIn: boolean;
}

export function MessagesDialog({ notices, isSignedIn, onClose }: MessagesParts) {
  const { t } = useLanguage();
  const location = useLocation();
  const { items = [], unread = 0 } = notices.value ?? {};
  const readAll = useAction(() => readAllNotices(items));
  return (
    <Dialog
      title={t("message")}
      tools={unread > 0 && <span className="l-muted">{`${unread} ${t("frame.unread")}`}</span>}
      closeLabel={t("frame.dismiss")}
      onClose={onClose}
    >
      <div className="dlg-body l-notes">
        {isSignedIn ? (
          <Translated>
            <Arriving of={{ ...notices, value: notices.value?.items }} empty={t("frame.no_messages")}>
              {items =>
                items.map(({ id, title, content, is_read }) => (
                  <Note key={id} title={title} isNew={!is_read}>
                    {content}
                  </Note>
                ))
              }
            </Arriving>
          </Translated>
        ) : (
          <p className="empty">
            <Link to={signInPath(pathOf(location))} onClick={onClose}>
              {t("ip.label.login_required")}
            </Link>
          </p>
        )}
        <Outcome of={readAll} />
      </div>
      {isSignedIn && (
        <footer>
          <Button disabled={readAll.isBusy || !unread} onClick={() => void readAll.run()}>
            {t("frame.read_all")}
          </Button>
          <ButtonLink to="/user" state={{ tab: "notifs" }} onClick={onClose}>
            {t("frame.see_all")}
          </ButtonLink>
        </footer>
      )}
    </Dialog>
  );
}

export function FaqDialog({ onClose }: DialogParts) {
  const { t } = useLanguage();
  return (
    <Dialog title={t("faq")} closeLabel="" onClose={onClose}>
      <div className="dlg-body l-notes" lang="zh-Hans" dir="ltr">
        {faqEntries.map(({ q, a }) => (
          <Note key={q} title={`Q：${q}`}>
            {a}
          </Note>
        ))}
      </div>
      <footer>
        <Button onClick={onClose}>{t("frame.dismiss")}</Button>
      </footer>
    </Dialog>
  );
}
