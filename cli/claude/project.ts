import { join } from "node:path";
import { isInside } from "../../server/lib/paths-inside.js";
import { ClaudeCommandError } from "./command-error.js";

export interface ProjectEntry {
  slug: string;
  repoPath: string;
  cloudSynced: boolean;
}

export interface ResolvedProject extends ProjectEntry {
  /** The repositories that the card works in, if the project's folder contains several. */
  repos?: string[];
}

/** What the disk and git know about a folder. Null if they have no answer. */
export interface Folders {
  /** Returns the path unchanged if it doesn't exist. */
  realPath(path: string): Promise<string>;
  topLevel(folder: string): Promise<string | null>;
  /** Returns the main checkout of the repository that a folder belongs to. */
  mainCheckout(folder: string): Promise<string | null>;
  originUrl(folder: string): Promise<string | null>;
  /** Returns the repositories inside a folder that isn't a repository itself. */
  childRepos(folder: string): Promise<string[] | null>;
}

export interface ProjectQuestion {
  cwd: string;
  projects: readonly ProjectEntry[];
  /** If set, only this project is considered. */
  slug?: string;
  repos?: readonly string[];
}

/** A project with the real path of its folder. */
interface ProjectLocation {
  project: ProjectEntry;
  path: string;
}

/**
 * Returns the project that the user's current folder belongs to. If there is none, throws an error that says where to
 * go.
 */
export async function resolveClaudeProject(
  { cwd, projects, slug, repos }: ProjectQuestion,
  folders: Folders,
): Promise<ResolvedProject> {
  const candidates = slug === undefined ? projects : projects.filter((project) => project.slug === slug);
  if (slug !== undefined && candidates.length === 0) throw new ClaudeCommandError(`No project "${slug}".`);
  const locations = await Promise.all(
    candidates.map(async (project) => ({ project, path: await folders.realPath(project.repoPath) })),
  );
  const here = await folders.realPath(cwd);
  const answer = await folders.topLevel(cwd);
  const top = answer && (await folders.realPath(answer));

  const collection = () => findCollection(locations, top ?? here, folders);
  if (!top) {
    const found = await collection();
    if (!found) throw new ClaudeCommandError(`${cwd} is not inside a git repository.`);
    return chooseRepos(found, repos, null);
  }

  // A project can be a part of a repository, so look for such a project first.
  const parts = locations.filter(({ path }) => path !== top && isInside(path, top) && isInside(here, path));
  const part = deepest(parts);
  if (part) return asOneRepository(part, repos);

  const [owner, ...others] = locations.filter(({ path }) => path === top);
  if (owner && others.length > 0) {
    const slugs = [owner, ...others].map(({ project }) => project.slug).join(", ");
    throw new ClaudeCommandError(`Several projects use ${top}: ${slugs}. Pass project=<slug>.`);
  }
  if (owner) return asOneRepository(owner, repos);
  const found = await collection();
  if (found) return chooseRepos(found, repos, top);
  const [named] = locations;
  if (slug !== undefined && named) throw await wrongFolder(named, folders);
  throw await explainUnknownRepo(top, locations, folders);
}

function asOneRepository(
  { project }: ProjectLocation,
  repos: readonly string[] | undefined,
): ResolvedProject {
  if (!repos) return project;
  throw new ClaudeCommandError(
    `repos= is only for a project whose folder holds several repositories. ${project.slug} is one repository.`,
  );
}

interface Collection extends ProjectLocation {
  children: string[];
}

/** Returns the innermost project around `folder` that has several repositories. Null if there is none. */
async function findCollection(
  locations: readonly ProjectLocation[],
  folder: string,
  folders: Folders,
): Promise<Collection | null> {
  const around = locations.filter(({ path }) => isInside(folder, path));
  const collections = await Promise.all(
    around.map(async (location) => ({
      ...location,
      children: (await folders.childRepos(location.path)) ?? [],
    })),
  );
  return deepest(collections.filter(({ children }) => children.length > 0));
}

function chooseRepos(
  { project, path, children }: Collection,
  wanted: readonly string[] | undefined,
  top: string | null,
): ResolvedProject {
  const current = children.filter((name) => join(path, name) === top);
  const repos = [...(wanted ?? current)];
  const { repoPath } = project;
  const list = children.join(", ");
  if (repos.length === 0) {
    throw new ClaudeCommandError(
      `${repoPath} holds several repositories: ${list}. Name the ones this card works in, for example ` +
        `repos=${children[0]}.`,
    );
  }
  const unknown = repos.filter((name) => !children.includes(name));
  if (unknown.length > 0) {
    throw new ClaudeCommandError(
      `No repository named ${unknown.join(", ")} in ${repoPath}. It holds ${list}.`,
    );
  }
  return { ...project, repos };
}

async function wrongFolder(
  { project, path }: ProjectLocation,
  folders: Folders,
): Promise<ClaudeCommandError> {
  const { repoPath, slug } = project;
  const rest = (await folders.childRepos(path)) ? " or one of its repositories" : "";
  return new ClaudeCommandError(`Run this in ${repoPath}${rest}, the folder registered for ${slug}.`);
}

/** Creates the error for a repository that no project uses. It may be another checkout or clone of one that is used. */
async function explainUnknownRepo(
  top: string,
  locations: readonly ProjectLocation[],
  folders: Folders,
): Promise<ClaudeCommandError> {
  const checkout = await folders.mainCheckout(top);
  const main = checkout && (await folders.realPath(checkout));
  const owner = locations.find(({ path }) => path === main);
  if (owner) return wrongFolder(owner, folders);

  const origin = await folders.originUrl(top);
  const origins = origin ? await Promise.all(locations.map(({ path }) => folders.originUrl(path))) : [];
  const clones = locations.filter((_, index) => origin && origins[index] === origin);
  const [clone, ...others] = clones;
  if (!clone)
    return new ClaudeCommandError(`No registered project uses ${top}. Register it with: plenara add`);
  if (others.length === 0) return wrongFolder(clone, folders);
  const list = clones.map(({ project }) => `${project.repoPath} (${project.slug})`).join(", ");
  return new ClaudeCommandError(
    `This is another clone of a registered repository. Run this in one of: ${list}.`,
  );
}

/**
 * Returns the innermost of several projects around the same folder, which is the one with the longest path. Null if
 * there are none.
 */
function deepest<Item extends ProjectLocation>(locations: readonly Item[]): Item | null {
  return locations.reduce<Item | null>(
    (found, location) => (found && found.path.length >= location.path.length ? found : location),
    null,
  );
}
