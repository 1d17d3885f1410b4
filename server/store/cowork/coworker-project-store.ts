/*
 * Keeps Cowork's projects in `coworker/projects.json` under the data directory. The methods pass
 * their work to one record list, which assigns ids and times and rejects an update of an unknown
 * id.
 */
import { join } from "node:path";
import type { CoworkerProject } from "../../../common/records/cowork.js";
import { type PatchOf, RecordList } from "./record-list.js";

/** The groups of Cowork items. They are never deleted, only archived. */
export class CoworkerProjectStore {
  private readonly projects: RecordList<CoworkerProject>;

  constructor(dataDir: string) {
    this.projects = new RecordList(join(dataDir, "coworker", "projects.json"), "Project");
  }

  readAll(): Promise<readonly Readonly<CoworkerProject>[]> {
    return this.projects.readAll();
  }

  create({ name }: Pick<CoworkerProject, "name">): Promise<Readonly<CoworkerProject>> {
    // Names each stored field, so nothing else that a caller's object carries gets into the file.
    return this.projects.append(({ id, createdAt, updatedAt }) => ({ id, name, createdAt, updatedAt }));
  }

  /** Includes archived projects. */
  list(): Promise<Readonly<CoworkerProject>[]> {
    return this.projects.newestFirst();
  }

  get(id: string): Promise<Readonly<CoworkerProject> | null> {
    return this.projects.get(id);
  }

  update(id: string, patch: PatchOf<CoworkerProject>): Promise<Readonly<CoworkerProject>> {
    return this.projects.update(id, patch);
  }
}
