/** Says when a field takes only the beginning of what is pasted: the browser drops the rest without a word. */
export function tellOfCutPaste(say: (sentence: string) => void, wording = inChinese): void {
  document.addEventListener("paste", ({ target, clipboardData }) => {
    const isField = target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement;
    if (!isField || target.readOnly || target.maxLength < 0) return;
    const { value, maxLength, selectionStart, selectionEnd } = target;
    const replaced = (selectionEnd ?? 0) - (selectionStart ?? 0);
    const text = clipboardData?.getData("text/plain").replace(/\r\n/g, "\n") ?? "";
    // Whoever copies a whole line has its end with it, which has no place in a field of one line.
    const taken = target instanceof HTMLInputElement ? text.replace(/\n+$/, "") : text;
    if (value.length - replaced + taken.length > maxLength) say(wording(maxLength));
  });
}

const inChinese = (most: number): string => `这里最多 ${most} 字，粘贴内容超出的部分没有放进来。`;
