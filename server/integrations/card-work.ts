import { KeyedQueue } from "../lib/keyed-queue.js";
import { wait } from "../lib/wait.js";

/** What is left of the limit for telling people what was cut off. */
const NOTICE_MS = 700;

/** Whoever moved the card gets the answer first. */
const AFTER_MS = 25;

const ends = new WeakMap<AbortSignal, Promise<void>>();

/** One listener does for all who wait: a signal may live as long as the server. */
export function untilAborted(signal: AbortSignal | undefined): Promise<void> {
  if (!signal) return new Promise(() => {});
  const known = ends.get(signal);
  if (known) return known;
  const end = new Promise<void>((resolve) => {
    if (signal.aborted) resolve();
    else signal.addEventListener("abort", () => resolve(), { once: true });
  });
  ends.set(signal, end);
  return end;
}

/** What follows the changes of cards, in order for each card, while nobody waits for it. */
export class CardWork {
  private readonly queue = new KeyedQueue();
  private readonly end = new AbortController();

  /** Ends the requests of all work that takes too long for a process that is about to end. */
  readonly signal = this.end.signal;

  run<T>(slug: string, cardId: string, task: () => Promise<T>): Promise<T> {
    return this.queue.run(`${slug}/${cardId}`, async () => {
      await wait(AFTER_MS);
      return task();
    });
  }

  /** Resolves when nothing is under way. With a limit, what is not through by then fails, as if nobody had answered. */
  async idle(limitMs?: number): Promise<void> {
    const idle = this.queue.idle();
    if (limitMs === undefined) return idle;
    let isIdle = false;
    const done = idle.then(() => {
      isIdle = true;
    });
    const within = (ms: number) => Promise.race([done, wait(ms, { unref: true })]);
    await within(Math.max(0, limitMs - NOTICE_MS));
    if (isIdle) return;
    this.end.abort(new Error("Plenara ended before an answer came"));
    await within(Math.min(limitMs, NOTICE_MS));
  }
}
