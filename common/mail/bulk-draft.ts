/** As many threads as one run takes. */
export const BULK_DRAFT_MAX_THREADS = 25;

export type BulkCardMode = "create" | "create-and-start";

export interface BulkDraftRequest {
  threadIds: string[];
  cardMode: BulkCardMode;
  /** Whose cards may start; the first of them does. */
  startThreadIds: string[];
}

/** What became of one thread. */
export interface BulkDraftItem {
  threadId: string;
  /** Empty until the thread was read. */
  subject: string;
  /** Why something was not done; begins with "Needs project" when only a project is missing. */
  skipped?: string;
  project?: { slug: string; name: string; source: string; reason: string };
  draft?: {
    draftId: string;
    /** An earlier run's draft gave way. */
    replaced: boolean;
    /** The text has gaps for the user to fill in. */
    needsConfirm: boolean;
  };
  card?: {
    slug: string;
    cardId: string;
    title: string;
    /** By this run. */
    created: boolean;
    started: boolean;
    /** Chosen to start, after the first. */
    startPending: boolean;
    /** Why it can't start, or did not. */
    startBlocked?: string;
  };
  note?: string;
  error?: string;
}

/** A run as the page asks about it. */
export interface BulkDraftStatus {
  status: "running" | "done" | "failed";
  /** The last lines, the newest at the end. */
  progress: string[];
  result?: { items: BulkDraftItem[] } | undefined;
  error?: string | undefined;
}
