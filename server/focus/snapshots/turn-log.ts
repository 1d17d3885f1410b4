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
 * A turn's number, or the promise that `begin` gave for it. An agent may be done before its start is recorded: with
 * the promise, prompt and end take their places behind their own beginning at once, and before the next one.
 */
export type TurnNumber = number | Promise<number>;

type TurnStore = Pick<SnapshotStore, "dir" | "current" | "capture" | "changedBetween" | "drop">;

const MAX_TURNS = 100;

const jobs = new KeyedQueue();

/** The turns of one session's agent, each with the folder's state before and after it. */
export class TurnLog {
  readonly file: string;
  /** As the file held them when it had this signature; without a store there is no file. */
  private kept: { turns: FocusTurn[]; signature: FileSignature | null } | null = null;

  constructor(
    private readonly store: TurnStore,
    private readonly now: () => number = Date.now,
  ) {
    this.file = join(store.dir, "focus-turns.json");
  }

  /** The oldest first. */
  list(): Promise<FocusTurn[]> {
    return jobs.run(this.file, async () => structuredClone(await this.turns()));
  }

  /** Records the folder and gives the number of the new turn. */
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
      // The state that is about to be restored has to be there until that is done. The next turn forgets it.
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

  /** Records the folder and what changed in it. */
  end(turn: TurnNumber): Promise<void> {
    const endedAt = this.time();
    return this.change(turn, async (entry) => {
      if (entry.endedAt) return false;
      await this.close(entry, endedAt);
      return true;
    });
  }

  /** Forgets a turn with what was recorded for it. */
  discard(turn: TurnNumber): Promise<void> {
    return this.change(turn, async (entry, turns) => {
      turns.splice(turns.indexOf(entry), 1);
      await this.store.drop(snapshotsOf(entry.n));
      return true;
    });
  }

  /** Ends the turns that a stopped server left open. */
  closeOpen(): Promise<void> {
    const endedAt = this.time();
    return jobs.run(this.file, async () => {
      const turns = await this.turns();
      const open = turns.filter((turn) => !turn.endedAt);
      for (const turn of open) await this.close(turn, endedAt);
      if (open.length > 0) await this.save(turns);
    });
  }

  /** `change` tells whether there is something to save. */
  private change(
    turn: TurnNumber,
    change: (entry: FocusTurn, turns: FocusTurn[]) => boolean | Promise<boolean>,
  ): Promise<void> {
    // A turn whose beginning failed is not in the log, and whoever began it was told.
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
    // What can't be learnt now is not known. An empty list would say that the turn changed nothing.
    const isRecorded = entry.start && entry.end;
    entry.files = isRecorded ? await this.store.changedBetween(start, end).catch(() => null) : null;
  }

  /** An agent goes on in a folder while its session has another: then two objects write the file in turn. */
  private async turns(): Promise<FocusTurn[]> {
    const signature = (await this.store.current()) ? await signatureOf(this.file) : null;
    if (!this.kept || this.kept.signature !== signature) {
      this.kept = { turns: signature ? await this.read() : [], signature };
    }
    return this.kept.turns;
  }

  /** Fails for a file that can't be read now: its turns must not be written over. */
  private async read(): Promise<FocusTurn[]> {
    const stored = parseJson(await readFile(this.file, "utf8"));
    if (isObject(stored) && Array.isArray(stored.turns)) return stored.turns.filter(isTurn);
    const aside = `${this.file}.damaged`;
    logWarning("focus", `${this.file} can't be understood; it is kept as ${aside}`);
    await rename(this.file, aside);
    return [];
  }

  private async save(turns: FocusTurn[]): Promise<void> {
    // Where nothing can be recorded there is no store, and the turns are known for as long as the server runs.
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

/** Nobody else writes the file. Only a wrong number would do harm, since snapshots are found by it. */
function isTurn(value: unknown): value is FocusTurn {
  return isObject(value) && isTurnNumber(value.n);
}
