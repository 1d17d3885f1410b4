/** Those who want to hear of a change. */
export class Listeners<News extends unknown[] = []> {
  private readonly all = new Set<(...news: News) => void>();

  /** Returns the function that ends it. */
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
