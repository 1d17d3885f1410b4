/*
 * Holds projects and groups in memory and answers the page's procedures from them. The handlers
 * change the same objects that a test holds, so a test can prepare the data, let the page work on
 * it and then look at the result.
 */
import type { ProcedureAnswer } from "../bench/index.js";

export interface TestProject {
  id: string;
  slug: string;
  name: string;
  repoPath: string;
  parentFolderId?: string | null;
  position?: number;
  cloudSynced?: boolean;
}

export interface TestGroup {
  id: string;
  name: string;
  parentId: string | null;
  position?: number;
}

/** Projects and groups that change like those of a server. */
export class ProjectShelf {
  projects: TestProject[];
  groups: TestGroup[] = [];

  constructor(...names: string[]) {
    // Position follows the order of the names, and id equals slug: "Project 1" gives "project-1"
    // for both.
    this.projects = names.map((name, position) => ({
      id: name.toLowerCase().replace(/\W+/g, "-"),
      slug: name.toLowerCase().replace(/\W+/g, "-"),
      name,
      repoPath: `/home/ann/code/${name.toLowerCase()}`,
      position,
    }));
  }

  /**
   * The handlers read the arrays when they are called, so they also see an array that was replaced
   * after this object was built.
   */
  get answers(): Record<string, ProcedureAnswer> {
    return {
      "project.list": () => this.projects,
      "project.listFolders": () => this.groups,
      "project.get": (input) => this.project(input),
      "project.rename": (input) => Object.assign(this.project(input), { name: read(input, "name") }),
      "project.remove": (input) => {
        const removed = this.project(input);
        this.projects = this.projects.filter((project) => project !== removed);
        return { ok: true };
      },
      "project.reorderProjects": (input) => place(this.projects, read(input, "projectIds")),
      "project.reorderFolders": (input) => place(this.groups, read(input, "folderIds")),
      "project.setProjectFolder": (input) =>
        Object.assign(this.project(input), {
          parentFolderId: read(input, "folderId"),
          position: read(input, "position"),
        }),
      "project.createFolder": (input) => {
        const group = {
          id: `group-${this.groups.length}`,
          name: String(read(input, "name")),
          parentId: null,
        };
        this.groups = [...this.groups, group];
        return group;
      },
    };
  }

  private project(input: unknown): TestProject {
    // The input's slug is compared with the id, which works because the constructor makes both
    // equal.
    const found = this.projects.find(({ id }) => id === read(input, "slug"));
    if (!found) throw new Error("No such project");
    return found;
  }
}

function read(input: unknown, name: string): unknown {
  return typeof input === "object" && input !== null ? Reflect.get(input, name) : undefined;
}

function place(items: { id: string; position?: number }[], order: unknown) {
  if (!Array.isArray(order)) throw new Error("No order");
  // Only positions change, not the order of the array. Items that the order doesn't name keep
  // their old position.
  for (const item of items) if (order.includes(item.id)) item.position = order.indexOf(item.id);
  return { ok: true };
}
