/** Offers a file that the page has made; the host asks where to keep it. */
export function download(name: string, file: Blob): void {
  const address = URL.createObjectURL(file);
  followDownload(name, address);
  setTimeout(() => URL.revokeObjectURL(address), 60_000);
}

/** Offers a picture or a sound by its address. */
export async function downloadMedium(name: string, address: string): Promise<void> {
  // The page may not fetch what it holds itself, and the host hands over nothing else.
  if (address.startsWith("data:")) return followDownload(name, address);
  const response = await fetch(address);
  if (!response.ok) throw new Error("素材读取失败，请重试。");
  download(name, await response.blob());
}

function followDownload(name: string, address: string): void {
  const link = document.createElement("a");
  link.href = address;
  link.download = name;
  link.click();
}
