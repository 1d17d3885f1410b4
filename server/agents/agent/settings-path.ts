import { join } from "node:path";
import { findRepository } from "../../store/trust/git-scan/git-folders.js";
import { resolvesInside } from "../git/inside.js";
import { gitRead } from "../git/run-git.js";

const FOLDER = ".claude";
const FILE = `${FOLDER}/settings.local.json`;
const LINK = "120000 ";

export function settingsLocalPath(workspace: string): string {
  return join(workspace, FILE);
}

/**
 * Checks whether the agent's settings in a workspace belong to that workspace. A repository can contain a link to the
 * user's settings, and writing there would affect every agent on this machine. In the project's own folder such a link
 * is the user's own, unless git tracks it.
 */
export async function areOwnSettings(workspace: string): Promise<boolean> {
  if (await resolvesInside(workspace, settingsLocalPath(workspace))) return true;
  const { folders } = await findRepository(workspace);
  if (!folders) return true;
  const isLinkedWorktree = folders.gitDir !== folders.commonDir;
  return !isLinkedWorktree && !(await isTrackedLink(workspace));
}

async function isTrackedLink(workspace: string): Promise<boolean> {
  const args = ["--literal-pathspecs", "ls-files", "--stage", "-z", "--", FOLDER, FILE];
  const { stdout } = await gitRead(workspace, args, { check: true });
  const links = stdout.split("\0").filter((entry) => entry.startsWith(LINK));
  return links.some((entry) => [FOLDER, FILE].includes(entry.slice(entry.indexOf("\t") + 1)));
}
