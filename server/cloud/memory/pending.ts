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

export type MemorySyncState = "ok" | "cloud-disabled" | "project-not-synced";

export async function pendingMemories(): Promise<{
  pending: MemorySubmission[];
  syncState: MemorySyncState;
}> {
  return { pending: [], syncState: "cloud-disabled" };
}
