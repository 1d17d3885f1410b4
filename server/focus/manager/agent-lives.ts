import { KeyedQueue } from "../../lib/keyed-queue.js";

export class EndedBeforeStartError extends Error {
  constructor() {
    super("The session was ended before Claude started");
  }
}

/**
 * Runs the starts and ends of each session one after another. An end immediately aborts the starts before it, because
 * they may be waiting for something slow.
 */
export class AgentLives {
  private readonly steps = new KeyedQueue();
  private readonly ends = new Map<string, AbortController>();

  start<T>(id: string, step: (ended: AbortSignal) => Promise<T>): Promise<T> {
    const end = this.ends.get(id) ?? new AbortController();
    this.ends.set(id, end);
    return this.steps.run(id, () => step(end.signal));
  }

  end<T>(id: string, step: () => Promise<T>): Promise<T> {
    this.ends.get(id)?.abort();
    this.ends.delete(id);
    return this.steps.run(id, step);
  }

  isChanging(id: string): boolean {
    return this.steps.isBusy(id);
  }
}

/** Waits for `work`, but throws as soon as the session is ended. */
export function unlessEnded<T>(ended: AbortSignal, work: Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    const stop = () => reject(new EndedBeforeStartError());
    if (ended.aborted) stop();
    ended.addEventListener("abort", stop, { once: true });
    work.then(resolve, reject).finally(() => ended.removeEventListener("abort", stop));
  });
}
