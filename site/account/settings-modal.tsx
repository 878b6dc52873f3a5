import { useNavigate } from "react-router";
import { Dialog } from "../controls/dialog";
import { useSession } from "../requests/session";

/** What the reader sets for themselves, on the whole site. */
export function SettingsModal({ open, onClose }: { open: boolean; onClose(): void }) {
  const { logout } = useSession();
  const navigate = useNavigate();
  if (!open) return null;

  function leave(): void {
    onClose();
    // First to a page for everybody: this one may lead guests to the sign-in.
    void navigate("/");
    logout();
  }

  return (
    <Dialog title="个人资料" onClose={onClose}>
      <div className="dlg-body">
        <p className="empty">个人资料还没有开放。</p>
      </div>
      <footer>
        <button type="button" className="wr-btn" onClick={leave}>
          登出
        </button>
      </footer>
    </Dialog>
  );
}
