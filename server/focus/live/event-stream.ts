import type { FocusLiveEvent } from "../../../common/focus/live-events.js";

/** How many events wait for a slow window before one takes the place of all. */
const MAX_WAITING = 2_000;

/** The events of one window, from whoever sends them to whoever fetches them. */
export class EventStream {
  private waiting: FocusLiveEvent[] = [];
  private wake: () => void = () => undefined;

  /** `overview` says how things stand, for a window that has missed too much. */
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
