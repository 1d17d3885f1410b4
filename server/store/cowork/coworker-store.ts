import { join } from "node:path";
import { archiveSearchSnippets, matchesQuery } from "../../../common/cowork/search.js";
import type { ArchivedItemRow, CoworkerItem, Patch } from "../../../common/records/cowork.js";
import { planProjectRemoval, planProjectRestore } from "./project-removal.js";
import { type PatchOf, RecordList } from "./record-list.js";

type NewItem = Pick<CoworkerItem, "type" | "title" | "input" | "links" | "output"> & { status?: string };

/** The requests that agents work on outside of boards. */
export class CoworkerStore {
  private readonly items: RecordList<CoworkerItem>;

  constructor(dataDir: string) {
    this.items = new RecordList(join(dataDir, "coworker", "items.json"), "CoworkerItem");
  }

  readAll(): Promise<readonly Readonly<CoworkerItem>[]> {
    return this.items.readAll();
  }

  create({
    type,
    title,
    input,
    status = "working",
    links,
    output,
  }: NewItem): Promise<Readonly<CoworkerItem>> {
    return this.items.append(({ id, createdAt, updatedAt }) => ({
      id,
      type,
      title,
      input,
      status,
      links,
      output,
      createdAt,
      updatedAt,
    }));
  }

  async list({ includeArchived = false } = {}): Promise<Readonly<CoworkerItem>[]> {
    const items = await this.items.newestFirst();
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

  get(id: string): Promise<Readonly<CoworkerItem> | null> {
    return this.items.get(id);
  }

  /** Goes one level deep: `links` and `output` are replaced whole. */
  update(id: string, patch: PatchOf<CoworkerItem>): Promise<Readonly<CoworkerItem>> {
    return this.items.update(id, patch);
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
  async repair(mend: (item: Readonly<CoworkerItem>) => Patch<CoworkerItem> | null): Promise<void> {
    await this.items.updateAll((items) =>
      items.flatMap((item) => {
        const patch = mend(item);
        return patch ? [{ id: item.id, patch }] : [];
      }),
    );
  }

  remove(id: string): Promise<void> {
    return this.items.remove(id);
  }
}
