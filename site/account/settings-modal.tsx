import { Dialog } from "../controls/dialog";

/** What the reader sets for themselves, on the whole site. */
export function SettingsModal({ open, onClose }: { open: boolean; onClose(): void }) {
  if (!open) return null;
  return (
    <Dialog title="个人资料" onClose={onClose}>
      <div className="dlg-body">
        <p className="empty">个人资料还没有开放。</p>
      </div>
    </Dialog>
  );
}
