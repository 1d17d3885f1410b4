interface Placed {
  name: string;
  position?: number;
}

/** Sorts as the sidebar does: by position, then by name. Entries without a position come last. */
export function inOrder(a: Placed, b: Placed): number {
  const first = a.position ?? Number.POSITIVE_INFINITY;
  const second = b.position ?? Number.POSITIVE_INFINITY;
  return first === second ? a.name.localeCompare(b.name) : first < second ? -1 : 1;
}

/** Returns the position after all siblings. */
export function nextPosition(siblings: readonly Placed[]): number {
  return siblings.reduce((highest, { position = -1 }) => Math.max(highest, position), -1) + 1;
}
