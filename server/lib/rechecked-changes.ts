import { isDeepStrictEqual } from "node:util";
import { KeyedQueue } from "./keyed-queue.js";
import { logFailure } from "./log.js";

/**
 * How long to wait before checking whether a change is still there. Another machine that has read the old data may need
 * this long to write it.
 */
const RECHECK_AFTER_MS = 600;

/**
 * How often to repeat lost changes. A colleague may have removed our change on purpose, and their machine checks its
 * changes as well. Without a limit, both machines would go on forever.
 */
const MOST_REPAIRS = 3;

/** A change that was made, and how to make it again. */
export interface MadeChange<State> {
  /** The whole text that the change wrote, and whether it is still there, possibly with additions by others. */
  standing?: { text: string; isIn(state: State): boolean };
  read(): Promise<State>;
  /**
   * Applies the same change to what others have written since. Returns the state unchanged if the change is still in
   * it.
   */
  redo(state: State): Promise<State>;
  write(state: State, before: State): Promise<unknown>;
}

interface Waiting<State> {
  /** The latest changes in their order, because one may have undone another. */
  changes: (MadeChange<State> & { at: number })[];
  repairs: number;
  timer?: NodeJS.Timeout;
}

/**
 * Changes data that a service can only replace as a whole. Another machine may read the data before our change and
 * write it afterwards, so that our change is lost. So each change is checked again a moment later, in the background,
 * and repeated if necessary.
 */
export class RecheckedChanges<State> {
  private readonly queue = new KeyedQueue();
  private readonly waiting = new Map<string, Waiting<State>>();

  change<T>(key: string, change: () => Promise<{ result: T; made: MadeChange<State> }>): Promise<T> {
    return this.queue.run(key, async () => {
      // Check the earlier changes first, because the new one may build on them.
      await this.look(key);
      const { result, made } = await change();
      const waiting = this.waiting.get(key) ?? { changes: [], repairs: 0 };
      waiting.changes.push({ ...made, at: performance.now() });
      this.lookLater(key, waiting);
      return result;
    });
  }

  private lookLater(key: string, waiting: Waiting<State>): void {
    clearTimeout(waiting.timer);
    waiting.timer = setTimeout(() => void this.queue.run(key, () => this.look(key)), RECHECK_AFTER_MS);
    waiting.timer.unref();
    this.waiting.set(key, waiting);
  }

  private async look(key: string): Promise<void> {
    const waiting = this.waiting.get(key);
    if (!waiting) return;
    clearTimeout(waiting.timer);
    this.waiting.delete(key);
    try {
      const { changes, repairs } = waiting;
      const now = performance.now();
      const isRepaired = await repair(changes);
      // After a repair, check all changes again, because others may be writing right now.
      const left = isRepaired
        ? changes.map((change) => ({ ...change, at: now }))
        : changes.filter(({ at }) => now - at < RECHECK_AFTER_MS);
      const isEnough = isRepaired && repairs + 1 === MOST_REPAIRS;
      if (left.length === 0 || isEnough) return;
      this.lookLater(key, { changes: left, repairs: isRepaired ? repairs + 1 : 0 });
    } catch (error) {
      logFailure("cloud", "A change was not looked at again", error);
    }
  }
}

/** Repeats changes that got lost. Returns whether any was missing. */
async function repair<State>(changes: readonly MadeChange<State>[]): Promise<boolean> {
  const last = changes.at(-1);
  if (!last) return false;
  const before = await last.read();
  let state = before;
  // Each change wrote a whole text that includes the earlier changes. If that text is still there, repeating them would
  // add them twice.
  const missing = changes.filter(
    ({ standing }, at) =>
      !changes
        .slice(at)
        .some((later) => later.standing?.text === standing?.text && later.standing?.isIn(before)),
  );
  for (const { redo } of missing) {
    const earlier = state;
    // If this fails, a colleague has changed the same words since. Keep their version.
    state = await redo(earlier).catch(() => earlier);
  }
  if (isDeepStrictEqual(state, before)) return false;
  await last.write(state, before);
  return true;
}
