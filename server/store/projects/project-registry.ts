import { randomBytes } from "node:crypto";
import { rename, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import type { Board } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import type { SessionMap } from "../../../common/records/session.js";
import { slugify, slugOfName } from "../../../common/slug.js";
import { mergeEdits } from "../../lib/edits/merge-edits.js";
import { readConfigForUpdate } from "../config.js";
import { ensureDir, readJsonFile, UNCHANGED, updateJsonFile, writeJsonFile } from "../json-file.js";
import { withNamedLock } from "../named-lock.js";
import {
  getProjectBoardPath,
  getProjectDir,
  getProjectMetaPath,
  getProjectSessionsPath,
  getProjectsDir,
} from "../paths.js";
import { isBoundToBrain, normalizeWorkersUrl } from "./cloud-binding.js";
import { firstColumns } from "./first-columns.js";
import type { ProjectMetaPatch } from "./meta-patch.js";
import { inOrder, nextPosition } from "./order.js";
import {
  changeMeta,
  findProject,
  forgetSlugs,
  hasFolder,
  hasMeta,
  type ProjectWithSlug,
  projectFolders,
  projectNotFound,
  readProjects,
  slugForChange,
} from "./project-metas.js";

export type { ProjectMetaPatch, ProjectWithSlug };

type WorkersUrl = string | null | undefined;

/** A board as the registry creates it. The first card adds the list of cards. */
type NewBoard = Omit<Board, "cards"> & Partial<Pick<Board, "cards">>;

/**
 * The projects of this machine. Keeps nothing in memory, so every process can have a registry of its own. A `key` is a
 * project's slug or its id.
 */
export class ProjectRegistry {
  private readonly getWorkersUrl: () => Promise<WorkersUrl>;

  constructor(getWorkersUrl: () => Promise<WorkersUrl> = configuredWorkersUrl) {
    this.getWorkersUrl = getWorkersUrl;
  }

  /**
   * Returns a project as other code should see it: one that syncs with another organization's cloud counts as a local
   * one.
   */
  present<Meta extends ProjectMeta>(meta: Meta, workersUrl: WorkersUrl): Meta {
    const isElsewhere = meta.cloudSynced && !isBoundToBrain(meta, workersUrl);
    return isElsewhere ? { ...meta, cloudSynced: false, isSyncedElsewhere: true } : meta;
  }

  add(
    repoPath: string,
    name?: string,
    parentFolderId: string | null = null,
    slug?: string,
  ): Promise<ProjectMeta> {
    return withProjectsLock(async () => {
      const projects = await readProjects();
      assertFreeRepoPath(repoPath, projects);
      const id = randomBytes(8).toString("hex");
      const shownName = name?.trim() ? name : basename(repoPath) || "Untitled";
      const newSlug = (slug?.trim() ? slugify(slug) : slugOfName(shownName)) || `project-${id.slice(0, 6)}`;
      if (await hasMeta(newSlug)) {
        throw new Error(`A project named "${newSlug}" is already on this machine. Choose another name.`);
      }
      const now = new Date().toISOString();
      const meta: ProjectMeta = {
        id,
        name: shownName,
        repoPath,
        parentFolderId,
        createdAt: now,
        updatedAt: now,
        syncSkerrow: true,
        position: nextPosition(projects.filter(isIn(parentFolderId))),
      };
      // Write `meta.json` last, because it makes the folder a project. Cards and sessions that already exist stay.
      await createIfMissing<NewBoard>(getProjectBoardPath(newSlug), {
        columns: await firstColumns(),
        dependencies: [],
      });
      await createIfMissing<SessionMap>(getProjectSessionsPath(newSlug), {});
      await writeJsonFile(getProjectMetaPath(newSlug), meta);
      return meta;
    });
  }

  async list(): Promise<ProjectMeta[]> {
    return (await this.listWithSlugs()).map(withoutSlug);
  }

  async listWithSlugs(): Promise<ProjectWithSlug[]> {
    const [projects, workersUrl] = await Promise.all([readProjects(), this.getWorkersUrl()]);
    return projects.map((project) => this.present(project, workersUrl)).sort(inOrder);
  }

  /** Includes folders without a readable `meta.json`, because a new project must not get their slugs either. */
  slugsInUse(): string[] {
    return projectFolders();
  }

  async get(key: string): Promise<ProjectMeta | null> {
    const project = await findProject(key);
    return project && this.present(withoutSlug(project), await this.getWorkersUrl());
  }

  async resolveSlug(key: string): Promise<string | null> {
    return (await findProject(key))?.slug ?? null;
  }

  /** Deletes everything that Plenara stores about a project. The project's working folder stays. */
  remove(key: string): Promise<void> {
    return withProjectsLock(async () => {
      const slug = (await hasFolder(key)) ? key : (await findProject(key))?.slug;
      if (slug === undefined) throw projectNotFound(key);
      // Move the folder away first. Otherwise a killed server, or another process that is writing there, could leave a
      // part of it.
      const removed = join(getProjectsDir(), ".removed");
      await ensureDir(removed);
      await rename(getProjectDir(slug), join(removed, randomBytes(8).toString("hex")));
      forgetSlugs();
      await rm(removed, { recursive: true, force: true, maxRetries: 3 });
    });
  }

  getBoard(slug: string): Promise<NewBoard | null> {
    return readJsonFile(getProjectBoardPath(slug));
  }

  /** The slug stays, because folders, branches and other machines use it. */
  async rename(key: string, name: string): Promise<ProjectMeta> {
    const newName = name.trim();
    if (!newName) throw new Error("Project name is required");
    return changeMeta(await slugForChange(key), (meta) => {
      meta.name = newName;
    });
  }

  async setRepoBaseRefs(
    key: string,
    refs: Record<string, string>,
    began?: Record<string, string>,
  ): Promise<ProjectMeta> {
    return changeMeta(await slugForChange(key), async (meta) => {
      const edits = [{ repoBaseRefs: refs }, began && { repoBaseRefs: began }] as const;
      meta.repoBaseRefs = (await mergeEdits({ repoBaseRefs: meta.repoBaseRefs }, ...edits)).repoBaseRefs;
    });
  }

  setRepoPath(key: string, repoPath: string): Promise<ProjectMeta> {
    return withProjectsLock(async () => {
      const slug = await slugForChange(key);
      assertFreeRepoPath(repoPath, (await readProjects()).filter(isOtherThan(slug)));
      return changeMeta(slug, (meta) => {
        meta.repoPath = repoPath;
      });
    });
  }

  /** Moves a project into a folder. Puts it after the projects that are already there, or at the given position. */
  setParentFolder(key: string, folderId: string | null, position?: number): Promise<ProjectMeta> {
    return withProjectsLock(async () => {
      const slug = await slugForChange(key);
      const siblings = (await readProjects()).filter(isOtherThan(slug)).filter(isIn(folderId)).sort(inOrder);
      let moved = await changeMeta(slug, (meta) => {
        meta.parentFolderId = folderId;
        meta.position = nextPosition(siblings);
      });
      if (position === undefined) return moved;

      const order = siblings.map((sibling) => sibling.slug);
      order.splice(position, 0, slug);
      const updatedAt = new Date().toISOString();
      for (const [index, each] of order.entries()) {
        const meta = await changeMeta(each, moveTo(index, updatedAt));
        if (each === slug) moved = meta;
      }
      return moved;
    });
  }

  reorderProjects(folderId: string | null, keys: readonly string[]): Promise<void> {
    return withProjectsLock(async () => {
      const projects = await readProjects();
      const updatedAt = new Date().toISOString();
      for (const [index, key] of keys.entries()) {
        const project = projects.find(({ slug }) => slug === key) ?? projects.find(({ id }) => id === key);
        if (!project) throw projectNotFound(key);
        if (!isIn(folderId)(project)) {
          throw new Error(`Project "${key}" parentFolderId mismatch (expected ${folderId})`);
        }
        await changeMeta(project.slug, moveTo(index, updatedAt));
      }
    });
  }

  /**
   * `began` has the values that a form started with. If it is given, keeps what others have changed since then, and
   * throws if they have changed the same field.
   */
  async updateMeta(key: string, patch: ProjectMetaPatch, began?: object): Promise<ProjectMeta> {
    const slug = await slugForChange(key);
    // Don't import this at the top of the file, because it loads zod. Agents' hooks load this file and must start fast.
    const { applyMetaPatch, mergeMetaPatch } = await import("./meta-patch.js");
    const workersUrl = patch.cloudSynced ? await this.getWorkersUrl() : null;
    return changeMeta(slug, async (meta) => {
      applyMetaPatch(meta, began ? await mergeMetaPatch(meta, patch, began) : patch);
      if (workersUrl) meta.cloudBrain = normalizeWorkersUrl(workersUrl);
    });
  }

  /** Moves all projects of a removed folder into another one. */
  reparentByFolder(oldFolderId: string, newFolderId: string | null): Promise<void> {
    return withProjectsLock(async () => {
      for (const { slug } of (await readProjects()).filter(isIn(oldFolderId))) {
        await changeMeta(slug, (meta) => {
          meta.parentFolderId = newFolderId;
        });
      }
    });
  }
}

async function configuredWorkersUrl(): Promise<WorkersUrl> {
  return (await readConfigForUpdate()).cloud?.workersUrl;
}

/**
 * Runs a change that depends on more than one project. No other process can add, move or remove projects in the
 * meantime.
 */
function withProjectsLock<T>(task: () => Promise<T>): Promise<T> {
  return withNamedLock("projects", task);
}

function assertFreeRepoPath(repoPath: string, projects: readonly ProjectMeta[]): void {
  const owner = repoPath && projects.find((project) => project.repoPath === repoPath);
  if (owner) {
    throw new Error(`Duplicate repo path: "${repoPath}" is already registered as "${owner.name}"`);
  }
}

async function createIfMissing<T extends object>(path: string, value: T): Promise<void> {
  await updateJsonFile<T>(path, (current) => (current ? UNCHANGED : value));
}

function isIn(folderId: string | null): (project: ProjectMeta) => boolean {
  return (project) => (project.parentFolderId ?? null) === folderId;
}

function isOtherThan(slug: string): (project: ProjectWithSlug) => boolean {
  return (project) => project.slug !== slug;
}

function moveTo(position: number, updatedAt: string): (meta: ProjectMeta) => void {
  return (meta) => {
    meta.position = position;
    meta.updatedAt = updatedAt;
  };
}

function withoutSlug({ slug: _, ...meta }: ProjectWithSlug): ProjectMeta {
  return meta;
}
