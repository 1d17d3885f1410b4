/**
 * Runs work for an item that takes minutes and costs money. A second call with the same input joins the first, so that
 * a user who closes the screen and returns pays only once.
 */
export class PaidRuns<T> {
  private readonly runs = new Map<string, Promise<T>>();
  /** The keys of the unfinished runs, by item. */
  private readonly busy = new Map<string, Set<string>>();

  join(itemId: string, input: unknown, start: (status: EndStatus) => Promise<T>): Promise<T> {
    const key = JSON.stringify([itemId, input]);
    const underWay = this.runs.get(key);
    if (underWay) return underWay;
    const ofItem = this.busy.get(itemId) ?? new Set();
    this.busy.set(itemId, ofItem.add(key));
    const end: EndStatus = (status) => {
      ofItem.delete(key);
      return ofItem.size > 0 ? "generating" : status;
    };
    const run = start(end).finally(() => this.runs.delete(key));
    this.runs.set(key, run);
    return run;
  }
}

/**
 * Called by a run when it ends. Returns the item's new status, which remains "generating" while another run continues.
 */
export type EndStatus = (status: "ready" | "failed") => "ready" | "failed" | "generating";
