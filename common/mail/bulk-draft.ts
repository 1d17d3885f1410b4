/** The most threads that one run accepts. */
export const BULK_DRAFT_MAX_THREADS = 25;

export type BulkCardMode = "create" | "create-and-start";

export interface BulkDraftRequest {
  threadIds: string[];
  cardMode: BulkCardMode;
  /** The threads whose cards should start. Only the first card starts at once, and the others wait for the user. */
  startThreadIds: string[];
}

/** The result for one thread. */
export interface BulkDraftItem {
  threadId: string;
  /** Empty until the thread has been read. */
  subject: string;
  /** Why something wasn't done. Starts with "Needs project" if only a project is missing. */
  skipped?: string;
  project?: { slug: string; name: string; source: string; reason: string };
  draft?: {
    draftId: string;
    /** Whether this draft replaced one of an earlier run. */
    replaced: boolean;
    /** Whether the text has gaps that the user must fill in. */
    needsConfirm: boolean;
  };
  card?: {
    slug: string;
    cardId: string;
    title: string;
    /** Whether this run created the card. */
    created: boolean;
    started: boolean;
    /** Whether the card was chosen to start, but waits for the user because another card started first. */
    startPending: boolean;
    /** Why the card can't start, or why its start failed. */
    startBlocked?: string;
  };
  note?: string;
  error?: string;
}

/** The state of a run, for the page. */
export interface BulkDraftStatus {
  status: "running" | "done" | "failed";
  /** The latest lines, with the newest one last. */
  progress: string[];
  result?: { items: BulkDraftItem[] } | undefined;
  error?: string | undefined;
}
