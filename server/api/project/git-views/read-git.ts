import { existsSync } from "node:fs";
import { keepingOf } from "../../../agents/git/repo-shape.js";
import { GitCommandError, gitFailure } from "../../../agents/git/run-git.js";
import { RpcError } from "../../../lib/rpc-error.js";
import { FolderNotTrustedError } from "../../../store/trust/folder-trust.js";

/** What git says about a folder without a repository, and about a repository without a commit. */
const NOTHING_THERE = /not a git repository|does not have any commits yet/i;

/**
 * Returns `nothing` only if there is nothing to read. Throws if git fails, because "no changes" would then be wrong.
 */
export async function readGit<T>(folder: string, nothing: T, read: () => Promise<T>): Promise<T> {
  if (!folder) return nothing;
  try {
    // Otherwise git would report on a repository around the folder, such as one for the user's home.
    if (existsSync(folder) && (await keepingOf(folder)).kind === "none") return nothing;
    return await read();
  } catch (error) {
    if (!(error instanceof GitCommandError)) throw error;
    if (NOTHING_THERE.test(error.stderr)) return nothing;
    if (!existsSync(folder)) throw new RpcError("NOT_FOUND", `The project's folder is not there: ${folder}`);
    throw gitFailure(error, "the project");
  }
}

/** Reads optional information. Returns `nothing` if git fails, but throws if the user must allow the folder first. */
export async function readOptional<T>(nothing: T, read: () => Promise<T>): Promise<T> {
  try {
    return await read();
  } catch (error) {
    if (error instanceof FolderNotTrustedError) throw error;
    return nothing;
  }
}
