/**
 * Works on several items at once, never on more than `width`, and gives the results in the items' order: what
 * a scan finds must not depend on which file was read first.
 */
export async function mapSideBySide<Item, Result>(
  items: readonly Item[],
  width: number,
  task: (item: Item, index: number) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  const rest = items.entries();
  async function work(): Promise<void> {
    for (const [index, item] of rest) results[index] = await task(item, index);
  }
  await Promise.all(Array.from({ length: Math.min(width, items.length) }, work));
  return results;
}

/** For file access: the system's own thread pool is not wider than this by much. */
export const FILES_AT_ONCE = 8;
/** For git processes, which other work on this machine should survive. */
export const GIT_CALLS_AT_ONCE = 4;
