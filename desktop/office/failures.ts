const sentences: Record<string, string> = {
  ENOENT: "文件或文件夹已不在原处。",
  EACCES: "没有读写这个文件的权限。",
  // Also the answer of Windows when a document is to be replaced that is open in another program.
  EPERM: "文件可能正被其他程序打开，请关闭后重试；也可能没有读写它的权限。",
  EBUSY: "文件正被其他程序使用，请关闭后重试。",
  EROFS: "这个位置只能读取，不能写入。",
  ENOSPC: "磁盘已满，请腾出空间后重试。",
  EISDIR: "这里需要一个文件，而不是文件夹。",
  ENOTDIR: "文件或文件夹已不在原处。",
};

/** What the user is told: the office's own sentences as they are, those of the file system in plain words. */
export function plainMessage(error: unknown): string {
  const { code = "", syscall, message } = error as NodeJS.ErrnoException;
  return sentences[code] ?? (syscall ? UNREACHABLE : (message ?? String(error)));
}

/** Such as a drive that was taken out, or a file that its cloud doesn't bring. Each system has other codes for it. */
const UNREACHABLE = "文件暂时无法读写，请检查它所在的磁盘或网络位置。";

export const notJson = (what: string): string => `${what}不是有效的 JSON，请检查括号、引号和逗号。`;
