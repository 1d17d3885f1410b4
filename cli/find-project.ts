import { join, relative, resolve } from "node:path";
import { entryExists } from "../server/lib/file-there.js";
import { isInside } from "../server/lib/paths-inside.js";
import { RpcError } from "../server/lib/rpc-error.js";
import { getDefaultWorktreeDir } from "../server/store/paths.js";
import { findDamage } from "../server/store/projects/project-metas.js";
import { folders as machineFolders } from "./claude/folders.js";
import type { Folders } from "./claude/project.js";
import { oneLine } from "./output.js";

export interface NamedProject {
  slug: string;
  name: string;
}

export interface ProjectWithFolder extends NamedProject {
  id?: string;
  /** Empty for a browse-only project. */
  repoPath: string;
}

/** Returns the project with this slug, id or name, or the one that this folder belongs to. */
export async function findProject<Project extends ProjectWithFolder>(
  words: string,
  projects: readonly Project[],
  folders: ProjectFolders = projectFolders,
): Promise<Project> {
  const named = findByName(words, projects);
  if (named.length > 0) return requireSingle(named, words, projects);
  const damage = await findDamage(words);
  if (damage) throw new Error(damage.sentence);
  return requireSingle(await projectsOfFolder(resolve(words), projects, folders), words, projects);
}

/** Like `findProject`, but doesn't accept a folder. Otherwise, it would be too easy to remove the wrong project. */
export function findNamedProject<Project extends NamedProject & { id?: string }>(
  words: string,
  projects: readonly Project[],
): Project {
  return requireSingle(findByName(words, projects), words, projects);
}

/** Prefers slugs to names, because slugs are unique and users choose names freely. */
function findByName<Project extends NamedProject & { id?: string }>(
  words: string,
  projects: readonly Project[],
): Project[] {
  const bySlug = projects.filter(({ slug, id }) => slug === words || id === words);
  if (bySlug.length > 0) return bySlug;
  const wanted = words.trim().toLowerCase();
  return projects.filter(({ name }) => name.trim().toLowerCase() === wanted);
}

interface ProjectFolders extends Pick<Folders, "realPath" | "topLevel" | "mainCheckout" | "childRepos"> {
  isThere(folder: string): Promise<boolean>;
}

const projectFolders: ProjectFolders = { ...machineFolders, isThere: entryExists };

/**
 * Returns the innermost project around a folder. For a folder in a worktree, such as a card's, that is the project
 * around the same folder in the main checkout. Returns several if they have the same folder, or if the worktree
 * contains several projects.
 */
export async function projectsOfFolder<Project extends Pick<ProjectWithFolder, "repoPath">>(
  folder: string,
  projects: readonly Project[],
  folders: ProjectFolders = projectFolders,
): Promise<Project[]> {
  const locations = await Promise.all(
    projects
      .filter(({ repoPath }) => repoPath)
      .map(async (project) => ({ project, path: await folders.realPath(project.repoPath) })),
  );
  const around = (folder: string) => {
    const holding = locations.filter(({ path }) => isInside(folder, path));
    const longest = Math.max(...holding.map(({ path }) => path.length));
    return holding.filter(({ path }) => path.length === longest).map(({ project }) => project);
  };
  const here = await folders.realPath(folder);
  const owners = around(here);
  // A project around the worktrees folder, such as the user's home folder, isn't the one that a worktree belongs to.
  const isWorktree = isInside(here, await folders.realPath(getDefaultWorktreeDir()));
  if (owners.length > 0 && !isWorktree) return owners;

  const origin = (await folders.isThere(here)) ? await pathInMainCheckout(here, folders) : null;
  if (!origin) return owners;
  const elsewhere = around(origin);
  if (elsewhere.length > 0) return elsewhere;
  const parts = locations.filter(({ path }) => isInside(path, origin)).map(({ project }) => project);
  return parts.length > 0 ? parts : owners;
}

/** Returns the path that a worktree's folder has in the main checkout. Null if the folder isn't in a repository. */
async function pathInMainCheckout(here: string, folders: ProjectFolders): Promise<string | null> {
  const top = await folders.topLevel(here);
  // A card with several repositories has a folder that contains its worktrees, so use the first of them.
  const [child] = top ? [] : ((await folders.childRepos(here)) ?? []);
  const checkout = top ? await folders.realPath(top) : child && join(here, child);
  const main = checkout && (await folders.mainCheckout(checkout));
  if (!main) return null;
  return top ? join(await folders.realPath(main), relative(checkout, here)) : folders.realPath(main);
}

function requireSingle<Project extends NamedProject>(
  found: readonly Project[],
  words: string,
  projects: readonly Project[],
): Project {
  const [project, ...others] = found;
  if (project && others.length === 0) return project;
  const list = (each: readonly Project[]) => each.map(({ name, slug }) => `\n  ${oneLine(name)} (${slug})`);
  if (project) {
    const sentence = `Several projects fit "${words}". Give the slug of the one that you mean:`;
    throw new RpcError("BAD_REQUEST", [sentence, ...list(found)].join(""));
  }
  const known = projects.length > 0 ? [". These are there, each with its slug:", ...list(projects)] : [];
  throw new RpcError("NOT_FOUND", [`Project "${words}" not found`, ...known].join(""));
}
