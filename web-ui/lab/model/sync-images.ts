/*
 * Tracks the pictures of a sync as a state machine and words its progress for the user. A run goes
 * from idle through capturing and uploading back to idle, or stops in failed until it is
 * dismissed. The reducer checks the current state before it accepts an event, and otherwise
 * returns the same object. The label functions only read the state and keep nothing themselves.
 */
import { slugify } from "../../../common/slug.js";

/** The progress of a sync's pictures. */
export type SyncImagesState =
  | { kind: "idle" }
  | { kind: "capturing"; done: number; total: number }
  | { kind: "uploading"; done: number; total: number }
  | { kind: "failed"; message: string };

export type SyncImagesEvent =
  | { type: "start"; total: number }
  | { type: "capture-progress"; done: number; total: number }
  | { type: "capture-failed"; boardKey: string; error: unknown }
  | { type: "upload-progress"; done: number; total: number }
  | { type: "upload-failed"; error: unknown }
  | { type: "uploaded" }
  | { type: "dismiss" };

/** Returns the next state. Ignores late events of a run that was cancelled. */
export function syncImagesReducer(state: SyncImagesState, event: SyncImagesEvent): SyncImagesState {
  const isCapturing = state.kind === "capturing";
  const isRunning = isCapturing || state.kind === "uploading";
  switch (event.type) {
    case "start":
      // Only idle can start, so a failure has to be dismissed before the next run.
      return state.kind === "idle" ? { kind: "capturing", done: 0, total: event.total } : state;
    case "capture-progress":
      return isCapturing ? { kind: "capturing", done: event.done, total: event.total } : state;
    case "capture-failed": {
      const reason = reasonOf(event.error, "Rendering failed");
      return isCapturing ? { kind: "failed", message: `Board ${event.boardKey}: ${reason}` } : state;
    }
    case "upload-progress":
      // The first upload progress also ends the capturing, since no separate event marks that
      // change.
      return isRunning ? { kind: "uploading", done: event.done, total: event.total } : state;
    case "upload-failed":
      return isRunning ? { kind: "failed", message: reasonOf(event.error, "Upload failed") } : state;
    case "uploaded":
      return state.kind === "uploading" ? { kind: "idle" } : state;
    // Works in every state, so it also ends a run in progress. Progress that arrives afterwards
    // finds idle and is ignored.
    case "dismiss":
      return { kind: "idle" };
  }
}

/**
 * Accepts an Error or a plain string. Anything else, and text that is empty or blank, gives the
 * fallback.
 */
function reasonOf(error: unknown, otherwise: string): string {
  const text = error instanceof Error ? error.message : error;
  return typeof text === "string" && text.trim() ? text : otherwise;
}

export function syncButtonLabel(state: SyncImagesState, isSyncing: boolean): string {
  if (state.kind === "capturing") return `Rendering ${countOf(state)}…`;
  if (state.kind === "uploading") return `Uploading ${countOf(state)}…`;
  return isSyncing ? "Syncing…" : "Sync to project";
}

/**
 * Counts the picture in progress, so 0 of 3 done reads 1/3. The minimum keeps 3 of 3 from reading
 * 4/3.
 */
function countOf({ done, total }: { done: number; total: number }): string {
  return `${Math.min(done + 1, total)}/${total}`;
}

/** Names the files that the server wrote. */
export function syncedMessage(paths: readonly string[]): string {
  // Without a slash, lastIndexOf returns -1, so the slice starts at 0 and keeps the whole path.
  const names = paths.map((path) => path.slice(path.lastIndexOf("/") + 1)).filter(Boolean);
  return names.length > 0 ? `Synced: ${names.join(", ")}` : "Synced";
}

export function boardsZipName(blueprintName: string): string {
  // Needs || because a slug can be an empty string, which ?? would keep.
  return `${slugify(blueprintName) || "blueprint"}-boards.zip`;
}
