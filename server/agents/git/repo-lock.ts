import { AsyncLocalStorage } from "node:async_hooks";
import { resolve } from "node:path";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { findRepository } from "../../store/trust/git-scan/git-folders.js";

interface Hold {
  key: string;
  isOpen: boolean;
}

const queue = new KeyedQueue();
const holds = new AsyncLocalStorage<readonly Hold[]>();

/**
 * Runs changes to a repository's branches and worktrees one after another: base updates, merges, `worktree add` and
 * `remove`, branch deletions. All checkouts of a repository share the lock. Fetches, pushes and commits don't take it,
 * because they may run for minutes and git itself keeps them apart. The lock is reentrant: a task that holds it may
 * call others that take it.
 */
export async function withRepoLock<T>(folder: string, task: () => Promise<T>): Promise<T> {
  const key = await repositoryKey(folder);
  const outer = holds.getStore() ?? [];
  if (outer.some((hold) => hold.isOpen && hold.key === key)) return task();
  return queue.run(key, async () => {
    // `isOpen` becomes false when the task ends, because work that it leaves running in the background no longer holds
    // the lock.
    const hold: Hold = { key, isOpen: true };
    try {
      return await holds.run([...outer, hold], task);
    } finally {
      hold.isOpen = false;
    }
  });
}

async function repositoryKey(folder: string): Promise<string> {
  const path = resolve(folder);
  return (await findRepository(path)).folders?.commonDir ?? path;
}
