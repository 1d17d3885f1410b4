/**
 * Runs a task for several items in parallel, but never for more than `width` at once. Returns the results in the items'
 * order, because what a scan finds must not depend on which file was read first.
 */
export async function mapInParallel<Item, Result>(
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

/** How many files to access at once. More wouldn't be faster, because Node has only a few threads for this. */
export const FILES_AT_ONCE = 8;
/** How many git processes to run at once. More would slow down other work on this machine. */
export const GIT_CALLS_AT_ONCE = 4;
