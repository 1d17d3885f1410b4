import { existsSync } from "node:fs";
import { rename } from "node:fs/promises";
import { join } from "node:path";
import { counted } from "../../../common/counted.js";
import { claudeConfigDir } from "../../agents/agent/claude-config-dir.js";
import { UNCHANGED, updateJsonFile } from "../../store/json-file.js";
import { announce } from "../announce.js";
import { moveFolder, namesIn } from "./folders.js";

/** Takes over the data of the time when this program had another name. */
export async function migrateDataDir(oldDir: string, newDir: string): Promise<void> {
  const isInUse = ["config.json", "projects"].some((name) => existsSync(join(newDir, name)));
  if (isInUse || !existsSync(oldDir)) return;
  if (!(await moveFolder(oldDir, newDir, "data directory"))) return;
  await repairWorktrees(join(newDir, "worktrees"));
  await rewriteSessionPaths(newDir);
  await renameAgentProjectDirs();
}

/** A repository knows its worktrees by their paths. */
async function repairWorktrees(folder: string): Promise<void> {
  const isWorktree = (path: string) => existsSync(join(path, ".git"));
  for (const card of await pathsIn(folder)) {
    // A card that works in several repositories has a folder with a worktree of each.
    const worktrees = isWorktree(card) ? [card] : (await pathsIn(card)).filter(isWorktree);
    for (const worktree of worktrees) {
      const { gitRead } = await import("../../agents/git/run-git.js");
      await gitRead(worktree, ["worktree", "repair"]).catch(() => undefined);
    }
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

/** The agent names the folders of its conversations after the paths that it worked in. */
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
