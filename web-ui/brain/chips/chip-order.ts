/**
 * Moves a row among those that are shown. Hidden rows keep their positions in the whole list. Null if the row can't
 * move that way.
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

interface Row {
  id: string;
  sortOrder?: number | null;
}

/**
 * Sorts rows by `order`, which the registry may not have yet. Rows that aren't in it come last. Without an order, sorts
 * them as the pickers do.
 */
export function inOrder<Listed extends Row>(
  rows: readonly Listed[],
  order: readonly string[] | null,
): readonly Listed[] {
  if (!order) return rows.toSorted((a, b) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0));
  const positions = new Map(order.map((id, at) => [id, at]));
  const positionOf = ({ id }: Row) => positions.get(id) ?? order.length;
  return rows.toSorted((a, b) => positionOf(a) - positionOf(b));
}
