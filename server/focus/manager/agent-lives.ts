import { KeyedQueue } from "../../lib/keyed-queue.js";

/** A start that was overtaken by the session's end. */
export class EndedBeforeStartError extends Error {
  constructor() {
    super("The session was ended before Claude started");
  }
}

/**
 * Starts and ends each session one step after another. An end is known at once to the starts that are ahead of it,
 * which may be waiting for something that takes long.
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

/** Waits for something, but not beyond the session's end. */
export function beforeEnd<T>(ended: AbortSignal, work: Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    const stop = () => reject(new EndedBeforeStartError());
    if (ended.aborted) stop();
    ended.addEventListener("abort", stop, { once: true });
    work.then(resolve, reject).finally(() => ended.removeEventListener("abort", stop));
  });
}
