/** A medium that a text carries with it. */
export interface DataAddress {
  /** As written, such as "image/png". */
  type: string;
  /** The bytes; `isBase64` tells whether they are well formed. */
  base64: string;
}

export function readDataAddress(value: unknown): DataAddress | null {
  if (typeof value !== "string") return null;
  const [head, type] = /^data:([a-z]{1,20}\/[\w.+-]{1,100});base64,/i.exec(value) ?? [];
  return head && type ? { type, base64: value.slice(head.length) } : null;
}

export const isBase64 = (text: string): boolean => /^[A-Za-z0-9+/]+={0,2}$/.test(text);
