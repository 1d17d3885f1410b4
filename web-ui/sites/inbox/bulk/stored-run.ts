import { isObject, parseJson } from "../../../../common/json.js";
import type { BulkCardMode } from "../../../../common/mail/bulk-draft.js";
import type { InboxThread } from "../../../../common/mail/inbox.js";
import { readStored, writeStored } from "../../../shell/stored.js";

const CARD_MODE_KEY = "inbox.bulkDraft.cardMode";
const RUN_KEY = "inbox.bulkRun";

/** A thread as it was when the run started. */
export type RunRow = Pick<InboxThread, "threadId" | "subject" | "from" | "suggestedSlug">;

/**
 * The window's last bulk run, in which an agent drafted replies to several threads. Stored, so that its results are
 * still there after a reload.
 */
export interface StoredRun {
  jobId: string;
  rows: RunRow[];
  /** Ids of the cards that were started from its results. */
  started: string[];
}

export function readCardMode(): BulkCardMode {
  return readStored(CARD_MODE_KEY) === "create-and-start" ? "create-and-start" : "create";
}

export function writeCardMode(mode: BulkCardMode): void {
  writeStored(CARD_MODE_KEY, mode);
}

export function readRun(): StoredRun | null {
  try {
    return runOf(parseJson(globalThis.sessionStorage?.getItem(RUN_KEY) ?? ""));
  } catch {
    return null;
  }
}

export function writeRun(run: StoredRun | null): void {
  try {
    if (run) sessionStorage.setItem(RUN_KEY, JSON.stringify(run));
    else sessionStorage.removeItem(RUN_KEY);
  } catch {
    // The storage may be full or forbidden. Then the run is lost when the page reloads.
  }
}

/** Returns the stored run. Null if the value is invalid, because anybody can edit the storage. */
export function runOf(value: unknown): StoredRun | null {
  if (!isObject(value)) return null;
  const { jobId, rows, started } = value;
  if (typeof jobId !== "string" || !Array.isArray(rows) || !Array.isArray(started)) return null;
  return { jobId, rows: rows.flatMap(rowOf), started: started.filter((id) => typeof id === "string") };
}

function rowOf(value: unknown): RunRow[] {
  if (!isObject(value) || typeof value.threadId !== "string") return [];
  const text = (key: string) => (typeof value[key] === "string" ? value[key] : "");
  return [
    {
      threadId: value.threadId,
      subject: text("subject"),
      from: text("from"),
      suggestedSlug: text("suggestedSlug") || null,
    },
  ];
}
