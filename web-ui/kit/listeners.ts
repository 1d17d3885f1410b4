/** A set of functions that are called when something changes. */
export class Listeners<News extends unknown[] = []> {
  private readonly all = new Set<(...news: News) => void>();

  /** Returns the function that removes the listener. */
  readonly add = (listener: (...news: News) => void): (() => void) => {
    this.all.add(listener);
    return () => {
      this.all.delete(listener);
    };
  };

  tell(...news: News): void {
    for (const listener of this.all) listener(...news);
  }
}
