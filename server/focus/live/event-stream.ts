import type { FocusLiveEvent } from "../../../common/focus/live-events.js";

/** If more events than this are waiting for a slow window, a single overview replaces them. */
const MAX_WAITING = 2_000;

/** Queues the events for one window until it reads them. */
export class EventStream {
  private waiting: FocusLiveEvent[] = [];
  private wake: () => void = () => undefined;

  /** `overview` returns the current state, for a window that has missed too many events. */
  constructor(private readonly overview: () => FocusLiveEvent) {}

  push(event: FocusLiveEvent): void {
    if (this.waiting.length >= MAX_WAITING) this.waiting = [this.overview()];
    else this.waiting.push(event);
    this.wake();
  }

  async *read(signal: AbortSignal): AsyncGenerator<FocusLiveEvent> {
    const stop = () => this.wake();
    signal.addEventListener("abort", stop);
    try {
      while (!signal.aborted) {
        if (this.waiting.length === 0) {
          await new Promise<void>((resolve) => {
            this.wake = resolve;
          });
          continue;
        }
        const events = this.waiting;
        this.waiting = [];
        for (const event of events) {
          if (signal.aborted) return;
          yield event;
        }
      }
    } finally {
      signal.removeEventListener("abort", stop);
    }
  }
}
