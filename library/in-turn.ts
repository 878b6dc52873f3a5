/** The end of each owner's last task, for which the next one waits. It never fails. */
const ends = new WeakMap<object, Promise<unknown>>();

/** Runs the tasks of one owner strictly one after another. One that fails doesn't stop those behind it. */
export function inTurn<Result>(owner: object, task: () => Promise<Result>): Promise<Result> {
  const result = (ends.get(owner) ?? Promise.resolve()).then(task);
  ends.set(
    owner,
    result.catch(() => {}),
  );
  return result;
}
