import type {
  BrainLoadCounts,
  BrainLoadItemLine,
  BrainLoadKind,
  BrainLoadProfile,
} from "../../../common/records/brain-load.js";
import type { IngestResult } from "./brain-load-client.js";
import { type Gathered, isGivenUp, MAX_ATTEMPTS } from "./gather.js";
import type { IngestedItem } from "./ingest-batch.js";
import type { BrainLoadItem, SourceFailure } from "./item.js";
import {
  appendItemLines,
  changeWatermarks,
  type Retries,
  readRetries,
  readWatermarks,
  saveRetries,
} from "./state.js";
import { advanceWatermarks, KINDS, type TrackedItem, type Watermarks } from "./watermarks.js";

const TALLIES = { ADD: "created", UPDATE: "updated", SUPERSEDE: "superseded", NOOP: "noop" } as const;

/**
 * Records the progress of a run, in its counts and in the files where this machine notes what it has read for the
 * client.
 */
export class RunRecord {
  readonly counts: BrainLoadCounts = {
    scanned: 0,
    skipped: {},
    sentToLlm: 0,
    created: 0,
    updated: 0,
    superseded: 0,
    noop: 0,
    dropped: {},
    failed: [],
  };
  /** Titles of the entries that the run added or changed. */
  readonly kept: string[] = [];
  watermarks: Watermarks;
  readonly retries: Retries;
  private readonly profile: BrainLoadProfile;
  private readonly runId: string;
  private readonly tracked = new Map<string, TrackedItem & { title: string }>();
  private readonly blocked = new Set<BrainLoadKind>();

  private constructor(
    profile: BrainLoadProfile,
    runId: string,
    watermarks: Watermarks,
    retries: Retries,
    private readonly cloud: string | undefined,
  ) {
    this.profile = profile;
    this.runId = runId;
    this.watermarks = watermarks;
    this.retries = retries;
  }

  static async open(profile: BrainLoadProfile, runId: string, cloud?: string): Promise<RunRecord> {
    const { clientSlug } = profile;
    const [watermarks, retries] = await Promise.all([
      readWatermarks(clientSlug, cloud),
      readRetries(clientSlug),
    ]);
    return new RunRecord(profile, runId, watermarks, retries, cloud);
  }

  /** Records everything that was found, and why some of it won't be processed in this run. */
  async noteGathered({ found, skipped, overCap, failures }: Gathered): Promise<void> {
    const { counts } = this;
    const lines: BrainLoadItemLine[] = [];
    for (const { key, kind, modifiedAt, title } of found) {
      this.tracked.set(key, { kind, modifiedAt, title, isSettled: false });
    }
    counts.scanned += found.length;
    for (const failure of failures) lines.push(...this.noteFailure(failure));
    for (const { item, reason } of skipped) {
      count(counts.skipped, reason);
      this.settle(item.key, reason === "failed-permanent");
      lines.push(this.lineOf(item, `skipped:${reason}`));
    }
    for (const item of overCap) {
      count(counts.skipped, "over-cap");
      lines.push(this.lineOf(item, "skipped:over-cap"));
    }
    await this.append(lines);
  }

  private noteFailure({ key, error, reason, version }: SourceFailure): BrainLoadItemLine[] {
    const kind = KINDS.find((source) => source === key);
    if (kind) {
      this.counts.failed.push({ item: key, reason });
      this.blocked.add(kind);
      return [];
    }
    const known = this.tracked.has(key);
    if (!known) this.counts.scanned += 1;
    // Google didn't answer, so this may be a new version of an item that was given up. Don't skip it.
    if (reason === "rate-limited") {
      this.counts.failed.push({ item: key, reason });
      if (!known) this.blockKindsOf(key);
      return [this.line(key, `failed:${reason}`, error)];
    }
    if (isGivenUp(this.retries, key, version)) {
      count(this.counts.skipped, "failed-permanent");
      this.settle(key, true);
      return [this.line(key, "skipped:failed-permanent", error)];
    }
    const line = this.noteItemFailure(key, error, reason, version);
    // If the item wasn't among those that were found, its time isn't known. Then the watermark of its kind must not
    // move at all, so that the next run finds the item again.
    if (!known && line.status !== "failed-permanent") this.blockKindsOf(key);
    return [line];
  }

  /** Records that an item was read, but couldn't be processed. */
  async itemFailed(item: BrainLoadItem, error: string, reason: string): Promise<void> {
    const line = this.noteItemFailure(item.key, error, reason, item.version);
    await this.append([line]);
  }

  private noteItemFailure(key: string, error: string, reason: string, version?: string): BrainLoadItemLine {
    const before = Object.hasOwn(this.retries, key) ? this.retries[key] : undefined;
    const isNewVersion = before?.version !== undefined && version !== undefined && before.version !== version;
    const attempts = isNewVersion ? 1 : (before?.attempts ?? 0) + 1;
    this.retries[key] = { attempts, reason: error, version: version ?? before?.version };
    const isPermanent = attempts >= MAX_ATTEMPTS;
    if (isPermanent) this.settle(key, true);
    this.counts.failed.push({ item: key, reason: isPermanent ? `failed-permanent:${reason}` : reason });
    return this.line(key, isPermanent ? "failed-permanent" : `failed:${reason}`, error);
  }

  noteDropped(dropped: Readonly<Record<string, number>>): void {
    for (const [reason, number] of Object.entries(dropped)) count(this.counts.dropped, reason, number);
  }

  noteIngested(title: string, { action }: IngestResult): void {
    this.counts[TALLIES[action]] += 1;
    if (action !== "NOOP") this.kept.push(title);
  }

  async itemsDone(items: readonly IngestedItem[]): Promise<void> {
    const lines = items.map(({ item, outcomes }) => {
      this.settle(item.key);
      return { ...this.lineOf(item, "done"), entries: outcomes };
    });
    await this.append(lines);
  }

  /** Stores how far the sources have been read, and which items have failed. */
  async save(): Promise<void> {
    const { clientSlug } = this.profile;
    const { profile, watermarks: seen, blocked } = this;
    const progress = { profile, seen, blocked, items: [...this.tracked.values()] };
    this.watermarks = await changeWatermarks(
      clientSlug,
      (stored) => advanceWatermarks(stored, progress),
      this.cloud,
    );
    // Keep the number of reloads from the start of the run. Otherwise the next call would miss a reload that happened
    // during the run.
    this.watermarks = { ...this.watermarks, reloads: seen.reloads };
    await saveRetries(clientSlug, this.retries);
  }

  private async append(lines: readonly BrainLoadItemLine[]): Promise<void> {
    const { cloud } = this;
    const ofCloud = cloud ? lines.map((line) => ({ ...line, cloud })) : lines;
    await appendItemLines(this.profile.clientSlug, ofCloud);
  }

  private settle(key: string, keepsRetries = false): void {
    const item = this.tracked.get(key);
    if (item) item.isSettled = true;
    if (!keepsRetries) delete this.retries[key];
  }

  private blockKindsOf(key: string): void {
    if (key.startsWith("gmail:")) this.blocked.add("gmail");
    else for (const kind of ["gemini", "drive"] as const) this.blocked.add(kind);
  }

  private line(key: string, status: string, reason?: string): BrainLoadItemLine {
    const item = this.tracked.get(key);
    const facts = item && { title: item.title, kind: item.kind, modifiedAt: item.modifiedAt };
    return { runId: this.runId, key, title: "", status, entries: [], ...(reason && { reason }), ...facts };
  }

  private lineOf(item: BrainLoadItem, status: string): BrainLoadItemLine {
    const { key, title, kind, modifiedAt, truncated } = item;
    const line = { runId: this.runId, key, title, status, entries: [], kind, modifiedAt };
    return truncated ? { ...line, truncated } : line;
  }
}

function count(tally: Record<string, number>, reason: string, number = 1): void {
  tally[reason] = (tally[reason] ?? 0) + number;
}
