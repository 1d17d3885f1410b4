import { readFile, rename } from "node:fs/promises";
import { join } from "node:path";
import type { FocusTurn, SnapshotSpec } from "../../../common/focus/snapshots.js";
import { isObject, parseJson } from "../../../common/json.js";
import { type FileSignature, replaceFile, signatureOf } from "../../lib/atomic-write.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { logWarning } from "../../lib/log.js";
import { isTurnNumber } from "./refs.js";
import type { SnapshotStore } from "./snapshot-store.js";

export type NewTurn = { kind: "turn" } | { kind: "restore"; restoredTo: SnapshotSpec };

/**
 * A turn's number, or the promise of it from `begin`. An agent may finish before the start of its turn has been
 * recorded. If the caller passes the promise, the log waits for that start, and still records the end before the next
 * turn.
 */
export type TurnNumber = number | Promise<number>;

type TurnStore = Pick<SnapshotStore, "dir" | "current" | "capture" | "changedBetween" | "drop">;

const MAX_TURNS = 100;

const jobs = new KeyedQueue();

/** The turns of a session's agent, each with snapshots from before and after it. */
export class TurnLog {
  readonly file: string;
  /**
   * The turns in the file, and the file's signature when they were read. The signature is null without a store, because
   * there is no file then.
   */
  private kept: { turns: FocusTurn[]; signature: FileSignature | null } | null = null;

  constructor(
    private readonly store: TurnStore,
    private readonly now: () => number = Date.now,
  ) {
    this.file = join(store.dir, "focus-turns.json");
  }

  /** Returns all turns, oldest first. */
  list(): Promise<FocusTurn[]> {
    return jobs.run(this.file, async () => structuredClone(await this.turns()));
  }

  /** Adds a turn to the log: takes a snapshot of the folder and returns the turn's number. */
  begin(turn: NewTurn): Promise<number> {
    const startedAt = this.time();
    return jobs.run(this.file, async () => {
      const turns = await this.turns();
      const n = (turns.at(-1)?.n ?? 0) + 1;
      const [start] = snapshotsOf(n);
      const { ok } = await this.store.capture(turn.kind === "turn" ? [start, "turn"] : [start]);
      const restoredTo = turn.kind === "restore" ? turn.restoredTo : null;
      turns.push({
        n,
        kind: turn.kind,
        startedAt,
        endedAt: null,
        prompt: null,
        ...(restoredTo && { restoredTo }),
        start: ok,
        end: false,
        files: null,
      });
      // Keep the snapshot that is about to be restored. The next turn deletes it.
      const isNeeded = (old: FocusTurn) => typeof restoredTo === "object" && restoredTo?.turn === old.n;
      const forgotten = turns.slice(0, Math.max(0, turns.length - MAX_TURNS)).filter((old) => !isNeeded(old));
      for (const old of forgotten) turns.splice(turns.indexOf(old), 1);
      if (forgotten.length > 0) await this.store.drop(forgotten.flatMap((old) => snapshotsOf(old.n)));
      await this.save(turns);
      return n;
    });
  }

  setPrompt(turn: TurnNumber, prompt: string): Promise<void> {
    return this.change(turn, (entry) => {
      const isNew = entry.prompt !== prompt;
      entry.prompt = prompt;
      return isNew;
    });
  }

  /** Ends a turn: takes another snapshot of the folder, and records which files the turn has changed. */
  end(turn: TurnNumber): Promise<void> {
    const endedAt = this.time();
    return this.change(turn, async (entry) => {
      if (entry.endedAt) return false;
      await this.close(entry, endedAt);
      return true;
    });
  }

  /** Deletes a turn with its snapshots. */
  discard(turn: TurnNumber): Promise<void> {
    return this.change(turn, async (entry, turns) => {
      turns.splice(turns.indexOf(entry), 1);
      await this.store.drop(snapshotsOf(entry.n));
      return true;
    });
  }

  /** Ends the turns that were still open when the last server stopped. */
  closeOpen(): Promise<void> {
    const endedAt = this.time();
    return jobs.run(this.file, async () => {
      const turns = await this.turns();
      const open = turns.filter((turn) => !turn.endedAt);
      for (const turn of open) await this.close(turn, endedAt);
      if (open.length > 0) await this.save(turns);
    });
  }

  /** Changes a turn, if it is in the log. `change` returns whether there is something to save. */
  private change(
    turn: TurnNumber,
    change: (entry: FocusTurn, turns: FocusTurn[]) => boolean | Promise<boolean>,
  ): Promise<void> {
    // Ignore the error if the start of the turn failed. The turn isn't in the log then, and the caller of `begin` got
    // the error.
    const number = Promise.resolve(turn).catch(() => null);
    return jobs.run(this.file, async () => {
      const n = await number;
      const turns = await this.turns();
      const entry = turns.find((each) => each.n === n);
      if (entry && (await change(entry, turns))) await this.save(turns);
    });
  }

  private async close(entry: FocusTurn, endedAt: string): Promise<void> {
    const [start, end] = snapshotsOf(entry.n);
    entry.end = (await this.store.capture(end)).ok;
    entry.endedAt = endedAt;
    // If a snapshot is missing, set the list to null. An empty list would mean that the turn has changed nothing.
    const isRecorded = entry.start && entry.end;
    entry.files = isRecorded ? await this.store.changedBetween(start, end).catch(() => null) : null;
  }

  /**
   * Reads the file again if it has changed. Two `TurnLog` objects may write it, if a session returns to a folder where
   * its agent is still running.
   */
  private async turns(): Promise<FocusTurn[]> {
    const signature = (await this.store.current()) ? await signatureOf(this.file) : null;
    if (!this.kept || this.kept.signature !== signature) {
      this.kept = { turns: signature ? await this.read() : [], signature };
    }
    return this.kept.turns;
  }

  /**
   * Reads the turns from the file. Throws if that fails, so that they aren't overwritten. If the content is damaged,
   * keeps the file under another name and starts over.
   */
  private async read(): Promise<FocusTurn[]> {
    const stored = parseJson(await readFile(this.file, "utf8"));
    if (isObject(stored) && Array.isArray(stored.turns)) return stored.turns.filter(isTurn);
    const aside = `${this.file}.damaged`;
    logWarning("focus", `${this.file} can't be understood; it is kept as ${aside}`);
    await rename(this.file, aside);
    return [];
  }

  private async save(turns: FocusTurn[]): Promise<void> {
    // If the folder can't be recorded, there is no store. The turns are then only kept until the server stops.
    if (!(await this.store.current())) return;
    const signature = await replaceFile(this.file, `${JSON.stringify({ version: 1, turns }, null, 2)}\n`);
    this.kept = { turns, signature };
  }

  private time(): string {
    return new Date(this.now()).toISOString();
  }
}

function snapshotsOf(n: number): [start: SnapshotSpec, end: SnapshotSpec] {
  return [
    { turn: n, at: "start" },
    { turn: n, at: "end" },
  ];
}

/**
 * Only checks the number, because snapshots are found by it. The other fields should be valid, because only this class
 * writes the file.
 */
function isTurn(value: unknown): value is FocusTurn {
  return isObject(value) && isTurnNumber(value.n);
}
