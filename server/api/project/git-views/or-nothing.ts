import { existsSync } from "node:fs";
import { keepingOf } from "../../../agents/git/repo-shape.js";
import { GitCommandError, gitFailure } from "../../../agents/git/run-git.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { FolderNotTrustedError } from "../../../store/trust/folder-trust.js";

/** What git says of a folder without a repository, and of a repository without a commit. */
const NOTHING_THERE = /not a git repository|does not have any commits yet/i;

/** What git could not read is told: "no changes" would be an answer of its own. A project may have no folder at all. */
export async function readGit<T>(folder: string, nothing: T, look: () => Promise<T>): Promise<T> {
  if (!folder) return nothing;
  try {
    // Git would tell of the repository around it, such as one that somebody keeps for their home.
    if (existsSync(folder) && (await keepingOf(folder)).kind === "none") return nothing;
    return await look();
  } catch (error) {
    if (!(error instanceof GitCommandError)) throw error;
    if (NOTHING_THERE.test(error.stderr)) return nothing;
    if (!existsSync(folder)) throw new RpcError("NOT_FOUND", `The project's folder is not there: ${folder}`);
    throw gitFailure(error, "the project");
  }
}

/** For what only adds to a screen: a repository in an odd state has none, and one to be allowed first says so. */
export async function orNothing<T>(nothing: T, look: () => Promise<T>): Promise<T> {
  try {
    return await look();
  } catch (error) {
    if (error instanceof FolderNotTrustedError) throw error;
    return nothing;
  }
}
