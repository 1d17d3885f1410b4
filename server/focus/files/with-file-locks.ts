import { sep } from "node:path";

interface FileLock {
  paths: readonly string[];
  isOver: Promise<void>;
}

const openLocks = new Set<FileLock>();

/**
 * Runs a change while holding the locks of its files. Changes wait for each other if their real paths are equal or one
 * contains the other. So don't nest calls for the same files: the inner one would wait forever.
 */
export async function withFileLocks<T>(realPaths: readonly string[], change: () => Promise<T>): Promise<T> {
  const before = [...openLocks].filter((lock) =>
    lock.paths.some((one) => realPaths.some((two) => overlap(one, two))),
  );
  let end = () => {};
  const isOver = new Promise<void>((resolve) => {
    end = resolve;
  });
  const lock: FileLock = { paths: realPaths, isOver };
  openLocks.add(lock);
  try {
    await Promise.all(before.map((earlier) => earlier.isOver));
    return await change();
  } finally {
    openLocks.delete(lock);
    end();
  }
}

function overlap(one: string, two: string): boolean {
  return one === two || one.startsWith(two + sep) || two.startsWith(one + sep);
}
