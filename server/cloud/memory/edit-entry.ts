import type { MemoryEntry } from "../../../common/records/memory.js";
import { mergeEdits } from "../../lib/edits/merge-edits.js";
import type { BrainLogClient } from "../brain/brain-log-client.js";
import type { MemoryCloudClient } from "./memory-cloud-client.js";

interface Texts {
  title?: string | undefined;
  body?: string | undefined;
}

export interface EntryEdit extends Texts {
  id: string;
  /** What the texts were when the editing began. */
  began?: object | undefined;
  /** Slug of the project or client brain in whose list that was. An entry of the brain's log has none. */
  brain?: string | null | undefined;
}

const PAGE_SIZE = 200;

/**
 * Changes the texts of an entry. An agent or a colleague may have corrected it since somebody began: what only they
 * touched stays, and what can't be merged is refused.
 */
export async function editEntry(
  { memory, log }: { memory: MemoryCloudClient; log: BrainLogClient },
  { id, brain, began, ...changes }: EntryEdit,
): Promise<{ memory: MemoryEntry }> {
  const read = () => (brain ? findListed(memory, brain, id) : log.entry(id).then(({ entry }) => entry));
  const stored = began ? await read() : null;
  if (!stored) return memory.edit(id, changes);
  const merged = await mergeEdits({ title: stored.title, body: stored.body }, changes, began);
  return memory.edit(id, {
    ...(changes.title !== undefined && { title: merged.title }),
    ...(changes.body !== undefined && { body: merged.body }),
  });
}

/** Only admins can read an entry by itself. */
async function findListed(client: MemoryCloudClient, brain: string, id: string): Promise<MemoryEntry | null> {
  for (let offset = 0; ; offset += PAGE_SIZE) {
    const { memories } = await client.list(brain, { limit: PAGE_SIZE, offset, projectOnly: true });
    const entry = memories.find((other) => other.id === id);
    if (entry || memories.length < PAGE_SIZE) return entry ?? null;
  }
}
