/**
 * Moves a row among those that are shown. The rows that are not shown keep their places in the whole list. Null when it
 * stands at the end already.
 */
export function reorderWithin(
  all: readonly string[],
  shown: readonly string[],
  id: string,
  by: 1 | -1,
): string[] | null {
  const order = [...shown];
  const at = order.indexOf(id);
  const neighbour = order[at + by];
  if (at === -1 || neighbour === undefined) return null;
  order[at] = neighbour;
  order[at + by] = id;
  const isShown = new Set(shown);
  let next = 0;
  return all.map((other) => (isShown.has(other) ? (order[next++] ?? other) : other));
}

/** Rows that the order doesn't name come last, as they were. */
export function inOrder<Row extends { id: string }>(
  rows: readonly Row[],
  order: readonly string[] | null,
): readonly Row[] {
  if (!order) return rows;
  const places = new Map(order.map((id, at) => [id, at]));
  const placeOf = ({ id }: Row) => places.get(id) ?? order.length;
  return rows.toSorted((a, b) => placeOf(a) - placeOf(b));
}
