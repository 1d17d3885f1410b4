interface Placed {
  name: string;
  position?: number;
}

/** The sidebar's order: whoever has no place yet comes last, and equals go by name. */
export function inOrder(a: Placed, b: Placed): number {
  const first = a.position ?? Number.POSITIVE_INFINITY;
  const second = b.position ?? Number.POSITIVE_INFINITY;
  return first === second ? a.name.localeCompare(b.name) : first < second ? -1 : 1;
}

/** The place behind all siblings. */
export function nextPosition(siblings: readonly Placed[]): number {
  return siblings.reduce((highest, { position = -1 }) => Math.max(highest, position), -1) + 1;
}
