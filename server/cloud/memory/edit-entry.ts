import { isSameJson } from "../../../common/json.js";
import type { MemoryEntry } from "../../../common/records/memory.js";
import { mergeEdits } from "../../lib/edits/merge-edits.js";
import { LookedAfter } from "../../lib/later-look.js";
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
const PAGES_AT_ONCE = 10;

const entryChanges = new LookedAfter<Texts | null>();

/**
 * Changes the texts of an entry. An agent or a colleague may have corrected it since somebody began: what only they
 * touched stays, and what can't be merged is refused.
 */
export async function editEntry(
  { memory, log }: { memory: MemoryCloudClient; log: BrainLogClient },
  { id, brain, began, ...changes }: EntryEdit,
): Promise<{ memory: MemoryEntry }> {
  if (!began) return memory.edit(id, changes);
  const read = () => (brain ? findListed(memory, brain, id) : log.entry(id).then(({ entry }) => entry));
  const merged = async (stored: Texts) => {
    const texts = await mergeEdits({ title: stored.title, body: stored.body }, changes, began);
    return {
      ...(changes.title !== undefined && { title: texts.title }),
      ...(changes.body !== undefined && { body: texts.body }),
    };
  };
  return entryChanges.change(id, async () => {
    const stored = await read();
    const result = await memory.edit(id, stored ? await merged(stored) : changes);
    const redo = async (entry: Texts | null) => {
      const again = entry && { ...entry, ...(await merged(entry)) };
      return isSameJson(again, entry) ? entry : again;
    };
    const write = async (entry: Texts | null, before: Texts | null) => {
      if (!entry) return;
      const { title, body } = entry;
      await memory.edit(id, {
        ...(title !== before?.title && { title }),
        ...(body !== before?.body && { body }),
      });
    };
    return { result, made: { read, redo, write } };
  });
}

/** Only admins can read an entry by itself. Most people change one that is new, and so on the first page. */
async function findListed(client: MemoryCloudClient, brain: string, id: string): Promise<MemoryEntry | null> {
  let pages = 1;
  for (let first = 0; ; first += pages, pages = PAGES_AT_ONCE) {
    const offsets = Array.from({ length: pages }, (_, at) => (first + at) * PAGE_SIZE);
    const lists = await Promise.all(
      offsets.map((offset) => client.list(brain, { limit: PAGE_SIZE, offset, projectOnly: true })),
    );
    const entry = lists.flatMap(({ memories }) => memories).find((other) => other.id === id);
    if (entry || lists.some(({ memories }) => memories.length < PAGE_SIZE)) return entry ?? null;
  }
}
