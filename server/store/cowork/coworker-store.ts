import { join } from "node:path";
import { archiveSearchSnippets, matchesQuery } from "../../../common/cowork/search.js";
import type { ArchivedItemRow, CoworkerItem, Patch } from "../../../common/records/cowork.js";
import { type CoworkItem, readItem } from "../../../common/records/cowork-items.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { readJsonFile, removeStateFile, writeJsonFile } from "../json-file.js";
import { frozen } from "../state-cache.js";
import { planProjectRemoval, planProjectRestore } from "./project-removal.js";
import { newRecordId, type PatchOf, RecordList } from "./record-list.js";

interface NewItem extends Pick<CoworkerItem, "type" | "title" | "input" | "links" | "output"> {
  status?: string;
  /**
   * The form's input that started the item's work, kept for another attempt. It may contain thousands of addresses, so
   * it isn't stored with the items, which the page reads every few seconds.
   */
  request?: object | null;
}

/**
 * The items that were already read, by their stored records. Kept because the page asks for all items every few seconds
 * and they rarely change.
 */
const given = new WeakMap<Readonly<CoworkerItem>, Readonly<CoworkItem>>();

function toItem(stored: Readonly<CoworkerItem>): Readonly<CoworkItem> {
  const known = given.get(stored);
  if (known) return known;
  const item = frozen(readItem(stored));
  given.set(stored, item);
  return item;
}

/**
 * Stores the items of Cowork, which are requests that agents work on outside of boards. An item's `kind` isn't stored,
 * but determined at each read.
 */
export class CoworkerStore {
  private readonly items: RecordList<CoworkerItem>;

  constructor(private readonly dataDir: string) {
    this.items = new RecordList(join(dataDir, "coworker", "items.json"), "CoworkerItem");
  }

  async readAll(): Promise<readonly Readonly<CoworkItem>[]> {
    return (await this.items.readAll()).map(toItem);
  }

  async create({
    type,
    title,
    input,
    status = "working",
    links,
    output,
    request,
  }: NewItem): Promise<Readonly<CoworkItem>> {
    const id = newRecordId();
    // Write the request first, so that no item is left without it if the disk is full.
    if (request) await writeJsonFile(this.requestPath(id), request);
    const made = await this.items
      .append(({ createdAt, updatedAt }) => ({
        id,
        type,
        title,
        input,
        status,
        links,
        output,
        createdAt,
        updatedAt,
      }))
      .catch(async (error) => {
        if (request) await this.forgetRequest(id);
        throw error;
      });
    return toItem(made);
  }

  async list({ includeArchived = false } = {}): Promise<Readonly<CoworkItem>[]> {
    const items = (await this.items.newestFirst()).map(toItem);
    return includeArchived ? items : items.filter((item) => !item.archived);
  }

  async listArchived({ query = "" } = {}): Promise<ArchivedItemRow[]> {
    const archived = (await this.items.newestFirst()).filter((item) => item.archived);
    return archived
      .filter((item) => matchesQuery(item, query))
      .map((item) => {
        const { id, type, title, updatedAt } = item;
        const snippet = archiveSearchSnippets(item, query);
        return { id, type, title, updatedAt, ...(snippet && { snippet }) };
      });
  }

  async get(id: string): Promise<Readonly<CoworkItem> | null> {
    const item = await this.items.get(id);
    return item && toItem(item);
  }

  /**
   * Changes the given fields of an item. `links` and `output` are replaced completely, not merged. If `patch` is a
   * function, it gets the stored item.
   */
  async update(id: string, patch: PatchOf<CoworkerItem>): Promise<Readonly<CoworkItem>> {
    return toItem(await this.items.update(id, patch));
  }

  /**
   * Marks an item's result as seen. The item keeps its position in the list, because the user may want to open the item
   * after it.
   */
  async see(id: string): Promise<void> {
    await this.items.update(id, { isUnseen: undefined }, { isQuiet: true });
  }

  /** Moves a project's items to the main list or into the archive, all in one write. */
  async leaveProject(projectId: string, mode: "move-to-main" | "archive"): Promise<void> {
    await this.items.updateAll((items) =>
      planProjectRemoval(
        items.filter((item) => !item.archived),
        projectId,
        mode,
      ),
    );
  }

  /** Restores all archived items of a project. Returns how many there were. */
  restoreProject(projectId: string): Promise<number> {
    return this.items.updateAll((items) => planProjectRestore(items, projectId));
  }

  /** Repairs items that a previous server left unfinished. */
  async repair(findRepair: (item: Readonly<CoworkItem>) => Patch<CoworkerItem> | null): Promise<void> {
    await this.items.updateAll((items) =>
      items.flatMap((item) => {
        const patch = findRepair(toItem(item));
        return patch ? [{ id: item.id, patch }] : [];
      }),
    );
  }

  async remove(id: string): Promise<void> {
    await this.items.remove(id);
    await this.forgetRequest(id);
  }

  /**
   * Returns the request that is kept for another attempt. Null if there is none, for example because there is a result.
   */
  requestOf(id: string): Promise<unknown> {
    return readJsonFile(this.requestPath(id));
  }

  forgetRequest(id: string): Promise<void> {
    return removeStateFile(this.requestPath(id));
  }

  private requestPath(id: string): string {
    assertPlainName(id, "item");
    return join(this.dataDir, "coworker", "requests", `${id}.json`);
  }
}
