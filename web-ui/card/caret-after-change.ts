/** How many lines or letters around a caret tell where it belongs. */
const NEAR = 50;

/** Returns the caret's place in a text that others have changed: beside the same letter of the same line. */
export function caretAfterChange(old: string, now: string, caret: number): number {
  const before = old.slice(0, caret).split("\n");
  const line = before.length - 1;
  const column = before[line]?.length ?? 0;
  const [oldLines, lines] = [old.split("\n"), now.split("\n")];
  const place = findItem(oldLines, lines, line);
  const start = lines.slice(0, place).reduce((sum, { length }) => sum + length + 1, 0);
  return start + (column && findItem(oldLines[line] ?? "", lines[place] ?? "", column - 1) + 1);
}

/** Returns where an item of a list is in the changed list, or the item that took its place. -1 if the list is empty. */
function findItem(old: ArrayLike<string>, now: ArrayLike<string>, at: number): number {
  const added = now.length - old.length;
  let start = 0;
  while (start < now.length && now[start] === old[start]) start += 1;
  if (at < start) return at;
  let end = old.length;
  while (end > start && end + added > start && now[end + added - 1] === old[end - 1]) end -= 1;
  if (at >= end) return at + added;

  // Others have changed something before it and behind it.
  const countSame = (place: number, step: 1 | -1) => {
    let count = 0;
    const isSame = (far: number) => old[at + far] !== undefined && now[place + far] === old[at + far];
    while (count < NEAR && isSame((count + 1) * step)) count += 1;
    return count;
  };
  let best = { place: Math.min(at, now.length - 1), likeness: 0 };
  for (let place = start; place < end + added; place += 1) {
    const own = now[place] === old[at] ? 2 * NEAR : 0;
    const likeness = own + countSame(place, -1) + countSame(place, 1);
    if (likeness > best.likeness) best = { place, likeness };
  }
  return best.place;
}
