/** Something that the team remembers. Fields are named as the team cloud names them. */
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
  /** The department; null for the whole organization. */
  group_id?: string | null;
  /** Of the project or client brain that it belongs to. */
  project_slug?: string | null;
}

export type RelatedMemory = Pick<MemoryEntry, "id" | "type" | "title">;

/** Something that an assistant wants the team to remember; a person decides. */
export interface MemorySubmission {
  id: string;
  type: string;
  title: string;
  body: string;
  /** Milliseconds since the epoch. */
  createdAt: number;
  /** Null for what concerns the whole organization. */
  project: string | null;
  /** The assistant it came from. */
  source: string;
  author: string;
}

/** Why there is nothing to show, if there isn't. */
export type MemorySyncState = "ok" | "cloud-disabled" | "project-not-synced";

/** Texts that still wait to be made into memories. */
export interface MemoryBacklog {
  pending: number;
  /** Failed on every try, and is not tried again by itself. */
  failed: number;
  total: number;
  oldestPendingMinutes: number | null;
  syncState: MemorySyncState;
}
