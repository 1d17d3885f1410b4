import { randomUUID } from "node:crypto";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { inspectionEnvironment } from "../../../lib/git-environment.js";
import { GIT_MISSING, isGitMissingMessage } from "../../../lib/git-missing.js";
import { runProcess } from "../../../lib/process/run-process.js";
import { RpcError } from "../../../lib/rpc-error.js";

export interface ScanGitOptions {
  /** When the whole scan ends. A call that would start later isn't made. */
  deadline?: number;
  maxBytes?: number;
  /** Whether git ignores the index. It then treats all files as new. */
  withoutIndex?: boolean;
}

export interface ScanGitResult {
  /** -1 if git didn't answer in time or couldn't start. */
  code: number;
  stdout: string;
  stderr: string;
}

/** A path that never exists, because its name is random. */
const NO_FILE = join(tmpdir(), randomUUID());

const GIT_CALL_MS = 3_000;
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
/**
 * A higher limit than for other commands, because the listing of an index has a line for each file of the repository.
 */
export const MAX_INDEX_BYTES = 256 * 1024 * 1024;

/**
 * Runs git so that it reads a repository without running any of its programs. Throws if git isn't installed, because
 * that says nothing about the folder, and allowing the folder wouldn't help.
 */
export async function runScanGit(
  folder: string,
  args: readonly string[],
  { deadline = Number.POSITIVE_INFINITY, maxBytes = MAX_OUTPUT_BYTES, withoutIndex }: ScanGitOptions = {},
): Promise<ScanGitResult> {
  const timeoutMs = Math.min(GIT_CALL_MS, deadline - Date.now());
  if (timeoutMs <= 0) return { code: -1, stdout: "", stderr: "" };
  const { code, stdout, stderr } = await runProcess("git", ["-c", "core.fsmonitor=false", ...args], {
    cwd: folder,
    env: { ...inspectionEnvironment(), ...(withoutIndex && { GIT_INDEX_FILE: NO_FILE }) },
    timeoutMs,
    maxBytes,
  });
  if (code !== 0 && isGitMissingMessage(stderr)) throw new RpcError("PRECONDITION_FAILED", GIT_MISSING);
  return { code, stdout, stderr };
}

/** Returns options for git that name the repository, so that git ignores any other one around the folder. */
export function repositoryArgs(gitDir: string, workTree: string): string[] {
  return [`--git-dir=${gitDir}`, `--work-tree=${workTree}`];
}
