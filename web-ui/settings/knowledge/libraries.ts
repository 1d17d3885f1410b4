/*
 * Turns untyped rows into Library values and words the age of an update. A field of the wrong type
 * gets a default and doesn't make its row fail.
 */
import { isObject } from "../../../common/json.js";

export interface Library {
  id: string;
  /**
   * Any string is possible, not just the known states.
   */
  status: string;
  error: string | null;
  chunkCount: number;
  updatedAt: Date | null;
}

/** Converts the team cloud's rows. Rows without an id are ignored. */
export function librariesOf(rows: readonly unknown[]): Library[] {
  return rows.filter(isObject).flatMap(({ id, status, error, chunk_count, updated_at }) =>
    typeof id === "string"
      ? {
          id,
          status: typeof status === "string" ? status : "unknown",
          error: typeof error === "string" ? error : null,
          chunkCount: typeof chunk_count === "number" ? chunk_count : 0,
          updatedAt: dateOf(updated_at),
        }
      : [],
  );
}

/**
 * An unreadable date makes a Date whose time is NaN and throws nothing, hence the second check.
 */
function dateOf(value: unknown): Date | null {
  const date = typeof value === "string" || typeof value === "number" ? new Date(value) : null;
  return date && !Number.isNaN(date.getTime()) ? date : null;
}

/**
 * Each step rounds down. A time in the future counts as 0 seconds.
 */
export function libraryAge(updatedMs: number, nowMs: number): string {
  const seconds = Math.max(0, Math.floor((nowMs - updatedMs) / 1000));
  if (seconds < 60) return `${seconds}s ago`;
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`;
}
