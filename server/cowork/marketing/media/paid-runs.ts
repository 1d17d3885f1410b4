/**
 * Work for an item that runs for minutes and costs money. A further call with the same input joins the run under way:
 * whoever closed the screen and came back pays once.
 */
export class PaidRuns<T> {
  private readonly runs = new Map<string, Promise<T>>();
  /** By item: the runs that still have something to make. */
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

/** Asked by a run that ends: how the item stands now. It goes on generating while another run does. */
export type EndStatus = (status: "ready" | "failed") => "ready" | "failed" | "generating";
