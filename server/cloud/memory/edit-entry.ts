import { isSameJson } from "../../../common/json.js";
import type { MemoryEntry } from "../../../common/records/memory.js";
import { mergeEdits } from "../../lib/edits/merge-edits.js";
import { RecheckedChanges } from "../../lib/rechecked-changes.js";
import type { BrainLogClient } from "../brain/brain-log-client.js";
import type { MemoryCloudClient } from "./memory-cloud-client.js";

interface Texts {
  title?: string | undefined;
  body?: string | undefined;
}

export interface EntryEdit extends Texts {
  id: string;
  /** The texts as they were when the user started editing. */
  began?: object | undefined;
  /**
   * The slug of the project or client brain whose list shows the entry. Null if the user edits it in the brain's log.
   */
  brain?: string | null | undefined;
}

const PAGE_SIZE = 200;
const PAGES_AT_ONCE = 10;

const entryChanges = new RecheckedChanges<Texts | null>();

/**
 * Changes the texts of an entry. If an agent or a colleague has changed it since the user started editing, merges both
 * changes. Throws if they can't be merged.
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

/**
 * Searches the brain's list for an entry, because only admins can read a single one. Null if it isn't there. Starts
 * with one page, because most edited entries are new.
 */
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
