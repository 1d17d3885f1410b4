/*
 * Packs the facts and refusals of items into requests limited by count and size. Adding an item
 * may send what is already waiting, and the results of a request are matched by index to its
 * entries and stored on the items that own them. Items are settled after the request that names
 * them, when the results of their earlier requests are in too, as long as calls are awaited in
 * turn. What remains after the last item goes out only when the caller calls `send`.
 */
import type { BrainLoadOutcome } from "../../../common/records/brain-load.js";
import type { IngestPayload, IngestResult } from "./brain-load-client.js";
import type { Entry, Refusal } from "./extract/candidates.js";
import type { BrainLoadItem } from "./item.js";

const MAX_ENTRIES = 50;
const MAX_REFUSALS = 200;
const MAX_ITEMS = 200;
/**
 * Counts the JSON of entries and refusals only, not the items or the wrapping of the request.
 */
const MAX_BYTES = 900_000;

export type IngestRequest = Pick<IngestPayload, "items" | "entries" | "refused">;

/** An item that the team cloud has received, with the results of all its facts. */
export interface IngestedItem {
  item: BrainLoadItem;
  outcomes: BrainLoadOutcome[];
}

interface IngestHandlers {
  send(request: IngestRequest): Promise<IngestResult[]>;
  /** Called for each result, with the title of its entry. */
  taken(title: string, result: IngestResult): void;
  settled(items: readonly IngestedItem[]): Promise<void>;
}

/**
 * Collects the facts of many items into few requests. If an item's facts need several requests, only the last one
 * contains the item itself, because that marks it as read in the team cloud.
 */
export class IngestBatch {
  private readonly handlers: IngestHandlers;
  private items: IngestedItem[] = [];
  private entries: { entry: Entry; owner: IngestedItem }[] = [];
  private refusals: Refusal[] = [];
  private bytes = 0;

  constructor(handlers: IngestHandlers) {
    this.handlers = handlers;
  }

  async add(
    item: BrainLoadItem,
    entries: readonly Entry[],
    refusals: readonly Refusal[],
    outcomes: readonly BrainLoadOutcome[],
  ): Promise<void> {
    const owner: IngestedItem = { item, outcomes: [...outcomes] };
    const size = [...entries, ...refusals].reduce((sum, value) => sum + sizeOf(value), 0);
    // Keeps an item's facts in one request if they fit. With 30 entries waiting and 30 more
    // coming, 60 is over 50, so the first 30 go out now. An item with 120 entries is still split
    // into 50, 50 and 20.
    const isOver =
      this.entries.length + entries.length > MAX_ENTRIES ||
      this.refusals.length + refusals.length > MAX_REFUSALS ||
      this.bytes + size > MAX_BYTES;
    if (isOver) await this.send();
    for (const refusal of refusals) {
      await this.makeRoom(refusal, this.refusals.length >= MAX_REFUSALS);
      this.refusals.push(refusal);
    }
    for (const entry of entries) {
      await this.makeRoom(entry, this.entries.length >= MAX_ENTRIES);
      this.entries.push({ entry, owner });
    }
    if (this.items.length >= MAX_ITEMS) await this.send();
    this.items.push(owner);
    // Must come after the item is added, so that a full batch leaves together with the item that
    // its last entries belong to.
    if (this.entries.length >= MAX_ENTRIES) await this.send();
  }

  private async makeRoom(value: object, isFull: boolean): Promise<void> {
    const size = sizeOf(value);
    // A value that is larger than the limit on its own still goes out, as the first one of an
    // empty batch.
    if (isFull || (this.bytes > 0 && this.bytes + size > MAX_BYTES)) await this.send();
    this.bytes += size;
  }

  async send(): Promise<void> {
    const { items, entries, refusals } = this;
    // Facts can wait without their item while `add` is still splitting it, so the bytes count too.
    if (items.length === 0 && this.bytes === 0) return;
    // Empties the batch before waiting for the answer, so that nothing is sent twice. A failed
    // request doesn't put its contents back.
    this.items = [];
    this.entries = [];
    this.refusals = [];
    this.bytes = 0;
    const results = await this.handlers.send({
      items: items.map(({ item: { key, version } }) => ({ sourceKey: key, version })),
      entries: entries.map(({ entry }) => entry),
      ...(refusals.length > 0 && { refused: refusals }),
    });
    for (const result of results.toSorted((a, b) => a.index - b.index)) {
      const sent = entries[result.index];
      if (!sent) continue;
      const isBlocked = result.action === "NOOP" && result.reason === "blocked";
      sent.owner.outcomes.push(
        isBlocked
          ? { title: "", outcome: "NOOP:blocked" }
          : { title: sent.entry.title, outcome: result.action },
      );
      this.handlers.taken(sent.entry.title, result);
    }
    await this.handlers.settled(items);
  }
}

function sizeOf(value: object): number {
  return Buffer.byteLength(JSON.stringify(value));
}
