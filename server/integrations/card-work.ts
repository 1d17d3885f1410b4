import { KeyedQueue } from "../lib/keyed-queue.js";
import { wait } from "../lib/wait.js";

/** The last part of `idle`'s limit. It is reserved for telling users which work was interrupted. */
const NOTICE_MS = 700;

/** Delays the work so that the request that moved the card is answered first. */
const AFTER_MS = 25;

const ends = new WeakMap<AbortSignal, Promise<void>>();

/**
 * Resolves when the signal aborts. Never resolves without a signal. All callers share one listener, because a signal
 * may live as long as the server.
 */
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

/**
 * Runs the work that follows a card's changes, such as updating its ticket. Requests don't wait for it, and the work of
 * each card runs in order.
 */
export class CardWork {
  private readonly queue = new KeyedQueue();
  private readonly end = new AbortController();

  /** Aborts when the process is about to end and the work takes too long. */
  readonly signal = this.end.signal;

  run<T>(slug: string, cardId: string, task: () => Promise<T>): Promise<T> {
    return this.queue.run(`${slug}/${cardId}`, async () => {
      await wait(AFTER_MS);
      return task();
    });
  }

  /**
   * Resolves when no work is left. With a limit, work that isn't finished by then fails as if the service hadn't
   * answered.
   */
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
