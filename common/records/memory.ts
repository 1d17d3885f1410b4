/** Something that the team remembers. Fields are named as in the team cloud. */
export interface MemoryEntry {
  id: string;
  type: string;
  title: string;
  body: string;
  /** A list, or the JSON text of one. */
  tags?: string[] | string;
  scope: "project" | "org";
  pinned?: 0 | 1;
  created_at?: string | number;
  /** The department. Null for the whole organization. */
  group_id?: string | null;
  /** The slug of the project or client brain that the entry belongs to. */
  project_slug?: string | null;
}

export type RelatedMemory = Pick<MemoryEntry, "id" | "type" | "title">;

/** Something that an assistant wants the team to remember. A person has to approve it first. */
export interface MemorySubmission {
  id: string;
  type: string;
  title: string;
  body: string;
  /** Milliseconds since the epoch. */
  createdAt: number;
  /** Null if the text is about the whole organization. */
  project: string | null;
  /** The assistant that submitted the text. */
  source: string;
  author: string;
}

/** Whether the project's memory can be shown, or why not. */
export type MemorySyncState = "ok" | "cloud-disabled" | "project-not-synced";

/** Texts that haven't been turned into memories yet. */
export interface MemoryBacklog {
  pending: number;
  /** Texts that failed on every attempt and aren't retried automatically. */
  failed: number;
  total: number;
  oldestPendingMinutes: number | null;
  syncState: MemorySyncState;
}
