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
   * What a form has sent to start the item's work, for another try. It may hold thousands of addresses, so it lies beside
   * the items, which the page reads every few seconds.
   */
  request?: object | null;
}

/** Each as it was read: the list is asked for every few seconds, and changes seldom. */
const given = new WeakMap<Readonly<CoworkerItem>, Readonly<CoworkItem>>();

function give(stored: Readonly<CoworkerItem>): Readonly<CoworkItem> {
  const known = given.get(stored);
  if (known) return known;
  const item = frozen(readItem(stored));
  given.set(stored, item);
  return item;
}

/** The requests that agents work on outside of boards. What it gives out says of which kind it is. */
export class CoworkerStore {
  private readonly items: RecordList<CoworkerItem>;

  constructor(private readonly dataDir: string) {
    this.items = new RecordList(join(dataDir, "coworker", "items.json"), "CoworkerItem");
  }

  async readAll(): Promise<readonly Readonly<CoworkItem>[]> {
    return (await this.items.readAll()).map(give);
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
    // First, so that no item is left without work when the disk is full.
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
    return give(made);
  }

  async list({ includeArchived = false } = {}): Promise<Readonly<CoworkItem>[]> {
    const items = (await this.items.newestFirst()).map(give);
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
    return item && give(item);
  }

  /** Goes one level deep: `links` and `output` are replaced whole. A function gets the item as it is stored. */
  async update(id: string, patch: PatchOf<CoworkerItem>): Promise<Readonly<CoworkItem>> {
    return give(await this.items.update(id, patch));
  }

  /** Somebody has looked at its result. It stays where it is in the list: they may look at the next one then. */
  async see(id: string): Promise<void> {
    await this.items.update(id, { isUnseen: undefined }, { isQuiet: true });
  }

  /** Moves a project's items out of it or into the archive, all in one write. */
  async leaveProject(projectId: string, mode: "move-to-main" | "archive"): Promise<void> {
    await this.items.updateAll((items) =>
      planProjectRemoval(
        items.filter((item) => !item.archived),
        projectId,
        mode,
      ),
    );
  }

  /** Gives how many came back. */
  restoreProject(projectId: string): Promise<number> {
    return this.items.updateAll((items) => planProjectRestore(items, projectId));
  }

  /** Mends what a server left half done that did not live to end it. */
  async repair(mend: (item: Readonly<CoworkItem>) => Patch<CoworkerItem> | null): Promise<void> {
    await this.items.updateAll((items) =>
      items.flatMap((item) => {
        const patch = mend(give(item));
        return patch ? [{ id: item.id, patch }] : [];
      }),
    );
  }

  async remove(id: string): Promise<void> {
    await this.items.remove(id);
    await this.forgetRequest(id);
  }

  /** Null where none is kept, as after a result. */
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
