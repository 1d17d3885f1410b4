import { existsSync } from "node:fs";
import { readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { counted } from "../../../common/counted.js";
import { claudeConfigDir } from "../../lib/claude-config-dir.js";
import { isInside } from "../../lib/paths-inside.js";
import { UNCHANGED, updateJsonFile } from "../../store/json-file.js";
import { announce } from "../announce.js";
import { moveFolder, namesIn } from "./folders.js";

/**
 * Marks a data directory whose migration isn't complete. If the migration was interrupted, worktrees and records still
 * contain the old path. Without this file, they would never be repaired, because the new directory would count as in
 * use.
 */
const MOVING = ".moving";

/**
 * Moves the data from the time when this program had another name to the current data directory, unless that is in use.
 * Continues a migration that was interrupted.
 */
export async function migrateDataDir(oldDir: string, newDir: string): Promise<void> {
  const isInterrupted = existsSync(join(newDir, MOVING));
  if (!isInterrupted) {
    const isInUse = ["config.json", "projects"].some((name) => existsSync(join(newDir, name)));
    if (isInUse || !existsSync(oldDir)) return;
    await writeFile(join(oldDir, MOVING), "");
    if (!(await moveFolder(oldDir, newDir, "data directory"))) return;
  }
  for (const name of ["worktrees", "focus-worktrees"]) {
    await repairWorktrees(join(newDir, name), (path) => pathAfterMove(path, oldDir, newDir));
  }
  await rewriteSessionPaths(newDir);
  await rewriteRepoPaths(newDir, (path) => pathAfterMove(path, oldDir, newDir));
  await renameAgentProjectDirs();
  await rm(join(newDir, MOVING), { force: true });
}

type Moved = (path: string) => string;

const pathAfterMove = (path: string, from: string, to: string) =>
  isInside(path, from) ? to + path.slice(from.length) : path;

/** Repairs the links between repositories and their worktrees, which contain absolute paths. */
async function repairWorktrees(folder: string, moved: Moved): Promise<void> {
  const isWorktree = (path: string) => existsSync(join(path, ".git"));
  for (const card of await pathsIn(folder)) {
    // A card with several repositories has a folder with a worktree for each.
    const worktrees = isWorktree(card) ? [card] : (await pathsIn(card)).filter(isWorktree);
    for (const worktree of worktrees) {
      const { gitRead } = await import("../../agents/git/run-git.js");
      const repo = await repositoryOf(worktree);
      // If the repository has moved as well, the worktree no longer leads to it. So start from the repository.
      const [start, ...paths] = repo && moved(repo) !== repo ? [moved(repo), worktree] : [worktree];
      await gitRead(start, ["worktree", "repair", ...paths]).catch(() => undefined);
    }
  }
}

/** Returns the repository according to the worktree's own `.git` file. Null if that contains something else. */
async function repositoryOf(worktree: string): Promise<string | null> {
  const link = await readFile(join(worktree, ".git"), "utf8").catch(() => "");
  return /^gitdir: (.+)[/\\]\.git[/\\]worktrees[/\\][^/\\]+\s*$/.exec(link)?.[1] ?? null;
}

/** Updates the paths of repositories that are in the data directory, such as Cowork's. */
async function rewriteRepoPaths(dataDir: string, moved: Moved): Promise<void> {
  const projects = join(dataDir, "projects");
  for (const name of await namesIn(projects)) {
    const path = join(projects, name, "meta.json");
    if (!existsSync(path)) continue;
    await updateJsonFile<{ repoPath?: unknown }>(path, (meta) => {
      const repoPath = typeof meta?.repoPath === "string" ? meta.repoPath : "";
      return meta && moved(repoPath) !== repoPath ? { ...meta, repoPath: moved(repoPath) } : UNCHANGED;
    }).catch(() => undefined);
  }
}

async function pathsIn(folder: string): Promise<string[]> {
  return (await namesIn(folder)).map((name) => join(folder, name));
}

export async function rewriteSessionPaths(dataDir: string): Promise<void> {
  const projects = join(dataDir, "projects");
  for (const name of await namesIn(projects)) {
    const path = join(projects, name, "sessions.json");
    if (!existsSync(path)) continue;
    await updateJsonFile(path, (sessions) => {
      const text = JSON.stringify(sessions);
      return text.includes(".orvello") ? JSON.parse(text.replaceAll(".orvello", ".plenara")) : UNCHANGED;
    }).catch(() => undefined);
  }
}

/** Renames the folders of the agent's conversations, because their names contain the paths in which it worked. */
export async function renameAgentProjectDirs(): Promise<void> {
  const folder = join(claudeConfigDir(), "projects");
  let renamed = 0;
  for (const name of await namesIn(folder)) {
    const target = join(folder, name.replaceAll("--orvello-", "--plenara-"));
    if (existsSync(target)) continue;
    await rename(join(folder, name), target).then(
      () => renamed++,
      () => undefined,
    );
  }
  if (renamed > 0) announce(`rewrote ${counted(renamed, "Claude conversation dir name")}`);
}
