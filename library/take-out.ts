/** Removes items from a list in place. Gives what puts each back where it was. */
export function takeOut<Item>(list: Item[], test: (item: Item) => boolean): () => void {
  const taken = list.flatMap((item, place) => (test(item) ? [{ item, place }] : []));
  for (const { place } of taken.toReversed()) list.splice(place, 1);
  return () => {
    for (const { item, place } of taken) list.splice(place, 0, item);
  };
}
