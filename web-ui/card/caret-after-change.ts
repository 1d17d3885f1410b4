/** How many lines or letters on each side of the caret are compared to find its position in the changed text. */
const NEAR = 50;

/**
 * Returns the caret's position after others have changed the text. It stays next to the same letter of the same line,
 * or as near to it as possible.
 */
export function caretAfterChange(old: string, now: string, caret: number): number {
  const before = old.slice(0, caret).split("\n");
  const line = before.length - 1;
  const column = before[line]?.length ?? 0;
  const [oldLines, lines] = [old.split("\n"), now.split("\n")];
  const position = findItem(oldLines, lines, line);
  const start = lines.slice(0, position).reduce((sum, { length }) => sum + length + 1, 0);
  return start + (column && findItem(oldLines[line] ?? "", lines[position] ?? "", column - 1) + 1);
}

/**
 * Returns where an item is after its list was changed. An item is a line of the text, or a letter of a line. If it is
 * gone, returns the index of the item in its place. -1 if the list is empty.
 */
function findItem(old: ArrayLike<string>, now: ArrayLike<string>, at: number): number {
  const added = now.length - old.length;
  let start = 0;
  while (start < now.length && now[start] === old[start]) start += 1;
  if (at < start) return at;
  let end = old.length;
  while (end > start && end + added > start && now[end + added - 1] === old[end - 1]) end -= 1;
  if (at >= end) return at + added;

  // The item is in the part that was changed. Find the position there that fits best: the same item if it still exists,
  // with neighbours that are most like the old ones.
  const countSame = (position: number, step: 1 | -1) => {
    let count = 0;
    const isSame = (far: number) => old[at + far] !== undefined && now[position + far] === old[at + far];
    while (count < NEAR && isSame((count + 1) * step)) count += 1;
    return count;
  };
  let best = { position: Math.min(at, now.length - 1), likeness: 0 };
  for (let place = start; place < end + added; place += 1) {
    const own = now[place] === old[at] ? 2 * NEAR : 0;
    const likeness = own + countSame(place, -1) + countSame(place, 1);
    if (likeness > best.likeness) best = { position: place, likeness };
  }
  return best.position;
}
