import { type Dirent, readdirSync } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { isObject, parseJson } from "../../../common/json.js";
import { isPlainName } from "../../../common/plain-name.js";
import type { ProjectMeta, ProjectSlug } from "../../../common/records/project.js";
import { signatureOf } from "../../lib/atomic-write.js";
import { errorCode, isMissing } from "../../lib/file-error.js";
import { SharedRuns } from "../../lib/shared-runs.js";
import { getProjectDir, getProjectMetaPath, getProjectsDir } from "../paths.js";
import { separateAddresses } from "./client-addresses.js";
import { metaText } from "./meta-text.js";
import { updateProjectFile } from "./project-file.js";

export type ProjectWithSlug = ProjectMeta & { slug: ProjectSlug };

/**
 * Returns all projects, unsorted. Skips folders without a readable `meta.json`, so one damaged file hides only one
 * project.
 */
export async function readProjects(): Promise<ProjectWithSlug[]> {
  const folders = await readdir(getProjectsDir(), { withFileTypes: true }).catch(emptyIfMissing);
  const projects = await Promise.all(
    folders.filter(isProjectFolder).map(({ name }) => readProject(name).catch(skipUnlessBusy)),
  );
  return projects.filter((project) => project !== null);
}

export interface DamagedProject {
  slug: string;
  /** Says what is damaged and how to repair it. */
  sentence: string;
}

/**
 * Returns the projects that `readProjects` skips. Code that lists projects must report them, otherwise they would seem
 * to be gone.
 */
export async function damagedProjects(): Promise<DamagedProject[]> {
  const found = await Promise.all(projectFolders().map(findDamage));
  return found.filter((project) => project !== null);
}

export async function findDamage(slug: string): Promise<DamagedProject | null> {
  if (!(await hasMeta(slug)) || (await readProject(slug).catch(skipUnlessBusy))) return null;
  const sentence =
    `The project "${slug}" can't be shown: ${getProjectMetaPath(slug)} can't be read. ` +
    "Restore an earlier copy of that file. The project's cards are still there.";
  return { slug, sentence };
}

export function projectFolders(): string[] {
  try {
    const folders = readdirSync(getProjectsDir(), { withFileTypes: true });
    return folders.filter(isProjectFolder).map(({ name }) => name);
  } catch (error) {
    return emptyIfMissing(error);
  }
}

const searches = new SharedRuns<ProjectWithSlug[]>();

/**
 * Finds a project by slug or id. Null if there is none. Tries the slug first, because for an id it has to read all
 * projects. Searches at the same time share that read.
 */
export async function findProject(key: string): Promise<ProjectWithSlug | null> {
  const project = await readProject(key);
  if (project) return project;
  const all = await searches.ask(getProjectsDir(), readProjects);
  return all.find(({ id }) => id === key) ?? null;
}

/** The slugs of projects that were found before, by slug and by id. Almost every request needs one. */
const slugs = new Map<string, ProjectSlug>();

/** Returns the slug of the project with this slug or id. Returns an unknown key unchanged. */
export async function toProjectSlug(key: string): Promise<ProjectSlug> {
  const slug = slugs.get(key) ?? (await findProject(key))?.slug;
  // Don't keep an unknown key, because the project may still be created, or become readable again.
  if (slug === undefined) return key;
  slugs.set(key, slug);
  return slug;
}

/** Call this when a project is removed. Otherwise its id would lead to the next project with the same slug. */
export function forgetSlugs(): void {
  slugs.clear();
}

/**
 * Returns a project's slug even if its `meta.json` can't be read. The change itself then reports what is wrong with the
 * file.
 */
export async function slugForChange(key: string): Promise<string> {
  const slug = (await hasMeta(key)) ? key : (await findProject(key))?.slug;
  if (slug === undefined) throw projectNotFound(key);
  return slug;
}

export async function changeMeta(
  slug: string,
  change: (meta: ProjectMeta) => void | Promise<void>,
): Promise<ProjectMeta> {
  const missing = () => new Error(`Project meta missing for "${slug}"`);
  const { value } = await updateProjectFile<ProjectMeta>(slug, getProjectMetaPath(slug), async (meta) => {
    if (!meta) throw missing();
    meta.updatedAt = new Date().toISOString();
    separateAddresses(meta);
    await change(meta);
    return meta;
  });
  if (!value) throw missing();
  return value;
}

export function projectNotFound(key: string): Error {
  return new Error(`Project "${key}" not found`);
}

/** Checks whether there is a `meta.json`, readable or not. */
export async function hasMeta(slug: string): Promise<boolean> {
  return isSlug(slug) && (await signatureOf(getProjectMetaPath(slug))) !== null;
}

export async function hasFolder(slug: string): Promise<boolean> {
  const entry = isSlug(slug) ? await lstat(getProjectDir(slug)).catch(() => null) : null;
  return entry !== null && isFolder(entry);
}

/**
 * Null if there is no project, or its `meta.json` is damaged. Throws if the file can't be read right now, because the
 * project may still exist.
 */
async function readProject(slug: string): Promise<ProjectWithSlug | null> {
  if (!isSlug(slug)) return null;
  const meta = parseJson(await metaText(getProjectMetaPath(slug)));
  if (!isMeta(meta)) return null;
  separateAddresses(meta);
  return { ...meta, slug };
}

function isMeta(value: unknown): value is ProjectMeta {
  return isObject(value) && typeof value.name === "string";
}

/**
 * Skips a single project whose file can't be read. Throws if the system has too many open files, otherwise all projects
 * would seem to be gone.
 */
function skipUnlessBusy(error: unknown): null {
  if (["EMFILE", "ENFILE"].includes(errorCode(error) ?? "")) throw error;
  return null;
}

function isProjectFolder(entry: Dirent): boolean {
  return isFolder(entry) && isSlug(entry.name);
}

/** Checks whether a text can be a project's slug. Names that start with a dot are reserved for the registry. */
function isSlug(key: string): boolean {
  return isPlainName(key) && !key.startsWith(".");
}

/** Also true for a link, because it may lead to a folder on another disk. */
function isFolder(entry: Pick<Dirent, "isDirectory" | "isSymbolicLink">): boolean {
  return entry.isDirectory() || entry.isSymbolicLink();
}

function emptyIfMissing(error: unknown): [] {
  if (isMissing(error)) return [];
  throw error;
}
