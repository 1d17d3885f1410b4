/** The direction in which a list runs. */
export type Axis = "vertical" | "horizontal";

export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** A list as it is on the screen, its items in the order shown. */
export interface ShownList {
  id: string;
  box: Box;
  items: readonly { id: string; box: Box }[];
}

/**
 * Where an item would be dropped. It is described by the item's new neighbours, because an index would become wrong if
 * the list changed during the drag.
 */
export interface DropPosition {
  list: string;
  /** The item before which the dragged one would be placed. Null at the end of the list. */
  before: string | null;
  /** The item after which the dragged one would be placed. Null at the beginning of the list. */
  after: string | null;
}

export type ArrowKey = "ArrowUp" | "ArrowDown" | "ArrowLeft" | "ArrowRight";

/** Returns the drop position for a point. The first half of an item means before it, the second half after it. */
export function positionAt(
  list: ShownList,
  axis: Axis,
  point: { x: number; y: number },
  dragged: string,
): DropPosition {
  const { items, rowStarts } = inOneRow(list, axis);
  const row = rowStarts.filter((top) => top <= point.y).length;
  const position = axis === "vertical" ? point.y : point.x + row * widthOf(list);
  const others = items.filter((item) => item.id !== dragged);
  const passed = others.filter(({ box }) => middle(spanOf(box, axis)) <= position).length;
  return positionAmong(list.id, others, passed);
}

/** Returns an item's current position. Null if it isn't in this list. */
export function currentPosition(list: ShownList, dragged: string): DropPosition | null {
  const at = list.items.findIndex((item) => item.id === dragged);
  if (at === -1) return null;
  return positionAmong(
    list.id,
    list.items.filter((item) => item.id !== dragged),
    at,
  );
}

export function isSamePosition(a: DropPosition | null, b: DropPosition | null): boolean {
  return !!a && !!b && a.list === b.list && a.before === b.before && a.after === b.after;
}

/**
 * Returns the whole order after a drop, including items that a search hides. The moved item comes directly before
 * `before`. If that doesn't exist, it comes directly after `after`, or at the end. Nothing else moves.
 */
export function orderAfterDrop(
  order: readonly string[],
  id: string,
  { before, after }: Pick<DropPosition, "before" | "after">,
): string[] {
  const rest = order.filter((other) => other !== id);
  const next = before === null ? -1 : rest.indexOf(before);
  const last = after === null ? -1 : rest.indexOf(after);
  const at = next !== -1 ? next : last !== -1 ? last + 1 : rest.length;
  return rest.toSpliced(at, 0, id);
}

/**
 * Returns the next drop position in the direction of an arrow key. Null if there is none. In a vertical list, up and
 * down move through the list and on into the lists above and below it, while left and right lead to the nearest list
 * beside it, at the same height. In a horizontal list, it is the other way round.
 */
export function nextPosition(
  lists: readonly ShownList[],
  axis: Axis,
  current: DropPosition,
  dragged: string,
  arrow: ArrowKey,
): DropPosition | null {
  const gaps = lists.flatMap((list) => gapsIn(list, axis, dragged));
  const here = gaps.find((gap) => isSamePosition(gap.position, current));
  if (!here) return gaps[0]?.position ?? null;
  const step = arrow === "ArrowDown" || arrow === "ArrowRight" ? 1 : -1;
  const isAlong = (axis === "vertical") === (arrow === "ArrowUp" || arrow === "ArrowDown");
  if (isAlong) {
    const row = gaps.filter((gap) => distance(gap.across, here.across) < 0).sort((a, b) => a.at - b.at);
    return row[row.indexOf(here) + step]?.position ?? null;
  }
  const beside = gaps.filter(
    (gap) =>
      distance(gap.across, here.across) >= 0 && Math.sign(middle(gap.across) - middle(here.across)) === step,
  );
  const nearest = Math.min(...beside.map((gap) => distance(gap.across, here.across)));
  const [next] = beside
    .filter((gap) => distance(gap.across, here.across) === nearest)
    .sort((a, b) => Math.abs(a.at - here.at) - Math.abs(b.at - here.at));
  return next?.position ?? null;
}

interface Span {
  start: number;
  end: number;
}

/**
 * A drop position and where it is on the screen: `at` is its coordinate along the list, `across` is the list's extent
 * in the other direction.
 */
interface Gap {
  position: DropPosition;
  at: number;
  across: Span;
}

function gapsIn(list: ShownList, axis: Axis, dragged: string): Gap[] {
  const { items } = inOneRow(list, axis);
  const own = items.findIndex((item) => item.id === dragged);
  const others = items.filter((item) => item.id !== dragged);
  const across = spanOf(list.box, axis === "vertical" ? "horizontal" : "vertical");
  const positionOf = (index: number) => {
    const [last, next, itself] = [others[index - 1], others[index], items[own]];
    if (itself && index === own) return middle(spanOf(itself.box, axis));
    if (next) return spanOf(next.box, axis).start;
    return last ? spanOf(last.box, axis).end : middle(spanOf(list.box, axis));
  };
  return Array.from({ length: others.length + 1 }, (_, index) => ({
    position: positionAmong(list.id, others, index),
    at: positionOf(index),
    across,
  }));
}

/**
 * If a horizontal list has several rows, returns its items as if they were all in one row, and where each further row
 * begins.
 */
function inOneRow(list: ShownList, axis: Axis): Pick<ShownList, "items"> & { rowStarts: number[] } {
  const rowStarts: number[] = [];
  if (axis === "vertical") return { items: list.items, rowStarts };
  const items = list.items.map(({ id, box }, index) => {
    const last = list.items[index - 1];
    if (last && box.top >= last.box.bottom) rowStarts.push(box.top);
    const shift = rowStarts.length * widthOf(list);
    return { id, box: { ...box, left: box.left + shift, right: box.right + shift } };
  });
  return { items, rowStarts };
}

function widthOf({ box }: ShownList): number {
  return box.right - box.left;
}

function positionAmong(list: string, others: readonly { id: string }[], index: number): DropPosition {
  return { list, before: others[index]?.id ?? null, after: others[index - 1]?.id ?? null };
}

function spanOf(box: Box, axis: Axis): Span {
  return axis === "vertical" ? { start: box.top, end: box.bottom } : { start: box.left, end: box.right };
}

function middle({ start, end }: Span): number {
  return (start + end) / 2;
}

/** Returns the gap between two ranges. It is negative if they overlap. */
function distance(a: Span, b: Span): number {
  return Math.max(a.start - b.end, b.start - a.end);
}
