/*
 * Maps a snapshot spec to its git ref, such as `{ turn: 3, at: "end" }` to `refs/turns/3/end`, and
 * throws on an invalid turn.
 */
import type { SnapshotSpec } from "../../../common/focus/snapshots.js";

export function refOf(spec: SnapshotSpec): string {
  if (typeof spec === "string") return `refs/snap/${spec}`;
  if (!isTurnNumber(spec.turn)) throw new Error(`Invalid turn: ${spec.turn}`);
  return `refs/turns/${spec.turn}/${spec.at}`;
}

export function isTurnNumber(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 1;
}
