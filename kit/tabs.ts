/** The tab to which a key leads from the selected one. Past either end it may be outside, to go on at the other. */
export function tabByKey(key: string, selected: number, count: number): number | undefined {
  const onwards = document.documentElement.dir === "rtl" ? -1 : 1;
  const steps = new Map([
    ["ArrowDown", selected + 1],
    ["ArrowUp", selected - 1],
    ["ArrowRight", selected + onwards],
    ["ArrowLeft", selected - onwards],
    ["Home", 0],
    ["End", count - 1],
  ]);
  return steps.get(key);
}
