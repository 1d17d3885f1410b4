/**
 * Lets callers that ask the same question share a run. A caller that asks during a run shares the next one with all
 * others that wait, because the current run may have read something before it changed.
 */
export class SharedRuns<T> {
  private readonly current = new Map<string, Promise<T>>();
  private readonly next = new Map<string, Promise<T>>();

  ask(key: string, run: () => Promise<T>): Promise<T> {
    const running = this.current.get(key);
    if (!running) return this.begin(key, run);
    const waiting = this.next.get(key) ?? this.beginAfter(running, key, run);
    this.next.set(key, waiting);
    return waiting;
  }

  private async beginAfter(running: Promise<T>, key: string, run: () => Promise<T>): Promise<T> {
    await running.catch(() => undefined);
    this.next.delete(key);
    return this.begin(key, run);
  }

  private begin(key: string, run: () => Promise<T>): Promise<T> {
    const running = run().finally(() => {
      if (this.current.get(key) === running) this.current.delete(key);
    });
    this.current.set(key, running);
    return running;
  }
}
