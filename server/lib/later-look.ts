import { isDeepStrictEqual } from "node:util";
import { KeyedQueue } from "./keyed-queue.js";
import { logFailure } from "./log.js";

/** For so long two machines that write at the same moment can miss each other. */
const LOOK_AGAIN_MS = 600;

/** Somebody may have taken out again on purpose what was written, and their machine looks after that as well. */
const MOST_REPAIRS = 3;

/** A change that was made, and what it takes to make it once more. */
export interface MadeChange<State> {
  /** Whether the text that it wrote as a whole still stands there, maybe among what others wrote. */
  standing?: { text: string; isIn(state: State): boolean };
  read(): Promise<State>;
  /** The same change of what others have made of it since; the state as it is where it still holds. */
  redo(state: State): Promise<State>;
  write(state: State, before: State): Promise<unknown>;
}

interface Waiting<State> {
  /** The latest changes, in their order: one may have taken back what another did. */
  changes: (MadeChange<State> & { at: number })[];
  repairs: number;
  timer?: NodeJS.Timeout;
}

/**
 * Changes of something that a service can only overwrite. Another machine may read it before a change and write
 * afterwards. So each change is looked at once more when such a write has arrived, while nobody waits for that.
 */
export class LookedAfter<State> {
  private readonly queue = new KeyedQueue();
  private readonly waiting = new Map<string, Waiting<State>>();

  change<T>(key: string, change: () => Promise<{ result: T; made: MadeChange<State> }>): Promise<T> {
    return this.queue.run(key, async () => {
      // Whoever goes on from their last change has to find it there.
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
    waiting.timer = setTimeout(() => void this.queue.run(key, () => this.look(key)), LOOK_AGAIN_MS);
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
      // Others may just be writing again.
      const left = isRepaired
        ? changes.map((change) => ({ ...change, at: now }))
        : changes.filter(({ at }) => now - at < LOOK_AGAIN_MS);
      const isEnough = isRepaired && repairs + 1 === MOST_REPAIRS;
      if (left.length === 0 || isEnough) return;
      this.lookLater(key, { changes: left, repairs: isRepaired ? repairs + 1 : 0 });
    } catch (error) {
      logFailure("cloud", "A change was not looked at again", error);
    }
  }
}

/** Gives whether anything of the changes was missing. */
async function repair<State>(changes: readonly MadeChange<State>[]): Promise<boolean> {
  const last = changes.at(-1);
  if (!last) return false;
  const before = await last.read();
  let state = before;
  // Each wrote a whole text, with the earlier changes in it. Made again where that stands, they would be there twice.
  const missing = changes.filter(
    ({ standing }, at) =>
      !changes
        .slice(at)
        .some((later) => later.standing?.text === standing?.text && later.standing?.isIn(before)),
  );
  for (const { redo } of missing) {
    const earlier = state;
    // Somebody has changed the very same words since.
    state = await redo(earlier).catch(() => earlier);
  }
  if (isDeepStrictEqual(state, before)) return false;
  await last.write(state, before);
  return true;
}
