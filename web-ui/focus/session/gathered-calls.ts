const QUIET_MS = 200;
const LATEST_MS = 1_000;

/**
 * Combines many calls into one run. It starts when the calls pause, or after a second if they don't. A new run waits
 * for the previous one, so that slow runs don't pile up.
 */
export class GatheredCalls {
  private timer: ReturnType<typeof setTimeout> | undefined;
  private firstAt: number | null = null;
  private isRunning = false;

  constructor(private readonly run: () => Promise<unknown>) {}

  readonly call = (): void => {
    this.firstAt ??= Date.now();
    if (this.isRunning) return;
    clearTimeout(this.timer);
    const rest = this.firstAt + LATEST_MS - Date.now();
    this.timer = setTimeout(() => void this.begin(), Math.max(0, Math.min(QUIET_MS, rest)));
  };

  stop(): void {
    clearTimeout(this.timer);
    this.firstAt = null;
  }

  private async begin(): Promise<void> {
    this.firstAt = null;
    this.isRunning = true;
    try {
      await this.run();
    } finally {
      this.isRunning = false;
      // If there were more calls during the run, run again.
      if (this.firstAt !== null) this.call();
    }
  }
}
