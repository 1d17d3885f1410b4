/** Runs tasks with the same key one after another. Tasks with different keys run independently. */
export class KeyedQueue {
  private readonly tails = new Map<string, Promise<void>>();

  run<T>(key: string, task: () => Promise<T> | T): Promise<T> {
    const earlier = this.tails.get(key) ?? Promise.resolve();
    const result = earlier.then(task);
    const tail = result.then(
      () => undefined,
      () => undefined,
    );
    this.tails.set(key, tail);
    void tail.then(() => {
      if (this.tails.get(key) === tail) this.tails.delete(key);
    });
    return result;
  }

  /** Resolves when no task is left, including those that were added in the meantime. */
  async idle(): Promise<void> {
    while (this.tails.size > 0) await Promise.all(this.tails.values());
  }

  isBusy(key: string): boolean {
    return this.tails.has(key);
  }
}
