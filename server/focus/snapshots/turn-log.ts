import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { ChangedPath, FocusTurn, SnapshotSpec } from "../../../common/focus/snapshots.js";
import { isObject, parseJson } from "../../../common/json.js";
import { replaceFile } from "../../lib/atomic-write.js";
import { isMissing } from "../../lib/file-error.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import type { SnapshotStore } from "./snapshot-store.js";

export { firstUserPrompt, promptSummary } from "./prompt-summary.js";

export type NewTurn = { kind: "turn" } | { kind: "restore"; restoredTo: SnapshotSpec };

const MAX_TURNS = 100;

type Snapshots = Pick<SnapshotStore, "dir" | "current" | "capture" | "changedBetween" | "drop">;

const startOf = ({ n }: Pick<FocusTurn, "n">): SnapshotSpec => ({ turn: n, at: "start" });
const endOf = ({ n }: Pick<FocusTurn, "n">): SnapshotSpec => ({ turn: n, at: "end" });

/** The turns of one session's agent, each with the folder's state before and after it. */
export class TurnLog {
  private turns: FocusTurn[] | null = null;
  private readonly jobs = new KeyedQueue();

  constructor(
    private readonly snapshots: Snapshots,
    private readonly now: () => Date = () => new Date(),
  ) {}

  get file(): string {
    return join(this.snapshots.dir, "focus-turns.json");
  }

  /** The oldest comes first. */
  list(): Promise<FocusTurn[]> {
    return this.change(async (turns) => structuredClone(turns));
  }

  begin(turn: NewTurn): Promise<number> {
    return this.change(async (turns) => {
      const n = (turns.at(-1)?.n ?? 0) + 1;
      const isTurn = turn.kind === "turn";
      const { ok } = await this.snapshots.capture(isTurn ? [startOf({ n }), "turn"] : [startOf({ n })]);
      const times = { startedAt: this.now().toISOString(), endedAt: null };
      turns.push({
        ...{ n, kind: turn.kind, ...times, prompt: null },
        ...(turn.kind === "restore" && { restoredTo: turn.restoredTo }),
        ...{ start: ok, end: false, files: null },
      });
      // The state that is being restored has to be there until that is done. The next turn forgets it.
      const isNeeded = (old: FocusTurn) =>
        turn.kind === "restore" && typeof turn.restoredTo === "object" && turn.restoredTo.turn === old.n;
      const forgotten = turns.slice(0, Math.max(0, turns.length - MAX_TURNS)).filter((old) => !isNeeded(old));
      for (const old of forgotten) turns.splice(turns.indexOf(old), 1);
      await this.snapshots.drop(forgotten.flatMap((old) => [startOf(old), endOf(old)]));
      await this.save(turns);
      return n;
    });
  }

  setPrompt(n: number, prompt: string): Promise<void> {
    return this.change(async (turns) => {
      const turn = turns.find((one) => one.n === n);
      if (!turn || turn.prompt === prompt) return;
      turn.prompt = prompt;
      await this.save(turns);
    });
  }

  end(n: number): Promise<void> {
    return this.change(async (turns) => {
      const turn = turns.find((one) => one.n === n);
      if (!turn || turn.endedAt !== null) return;
      await this.close(turn);
      await this.save(turns);
    });
  }

  discard(n: number): Promise<void> {
    return this.change(async (turns) => {
      const at = turns.findIndex((one) => one.n === n);
      if (at < 0) return;
      turns.splice(at, 1);
      await this.snapshots.drop([startOf({ n }), endOf({ n })]);
      await this.save(turns);
    });
  }

  /** Closes what an earlier server left open. */
  closeOpen(): Promise<void> {
    return this.change(async (turns) => {
      const open = turns.filter(({ endedAt }) => endedAt === null);
      for (const turn of open) await this.close(turn);
      if (open.length > 0) await this.save(turns);
    });
  }

  private async close(turn: FocusTurn): Promise<void> {
    turn.end = (await this.snapshots.capture(endOf(turn))).ok;
    turn.endedAt = this.now().toISOString();
    const isWhole = turn.start && turn.end;
    turn.files = isWhole ? await this.snapshots.changedBetween(startOf(turn), endOf(turn)) : null;
  }

  private change<T>(task: (turns: FocusTurn[]) => Promise<T>): Promise<T> {
    return this.jobs.run("", async () => {
      this.turns ??= (await this.snapshots.current()) ? await readTurns(this.file) : [];
      return task(this.turns);
    });
  }

  private async save(turns: readonly FocusTurn[]): Promise<void> {
    const text = `${JSON.stringify({ version: 1, turns }, null, 2)}\n`;
    // Without a store the folder can't be recorded, and there is nothing to go back to.
    await replaceFile(this.file, text).catch((error: unknown) => {
      if (!isMissing(error)) throw error;
    });
  }
}

async function readTurns(file: string): Promise<FocusTurn[]> {
  const content = parseJson(await readFile(file, "utf8").catch(() => ""));
  const turns: unknown = isObject(content) ? content.turns : null;
  return Array.isArray(turns) ? turns.filter(isTurn).map(complete) : [];
}

function isTurn(value: unknown): value is Partial<FocusTurn> & Pick<FocusTurn, "n"> {
  return isObject(value) && Number.isSafeInteger(value.n) && Number(value.n) >= 1;
}

function complete(turn: Partial<FocusTurn> & Pick<FocusTurn, "n">): FocusTurn {
  const files: ChangedPath[] | null = Array.isArray(turn.files) ? turn.files : null;
  const nothing = {
    kind: "turn",
    startedAt: "",
    endedAt: null,
    prompt: null,
    start: false,
    end: false,
  } as const;
  return { ...nothing, ...turn, files };
}
