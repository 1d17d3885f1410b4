import type { FocusTurn, SnapshotSpec } from "../../../common/focus/snapshots.js";

export type NewTurn = { kind: "turn" } | { kind: "restore"; restoredTo: SnapshotSpec };

/** The turns of one session's agent, each with the folder's state before and after it. */
export interface TurnLog {
  readonly file: string;
  list(): Promise<FocusTurn[]>;
  begin(turn: NewTurn): Promise<number>;
  setPrompt(n: number, prompt: string): Promise<void>;
  end(n: number): Promise<void>;
  discard(n: number): Promise<void>;
  closeOpen(): Promise<void>;
}
