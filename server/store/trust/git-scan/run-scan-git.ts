import { randomUUID } from "node:crypto";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { inspectionEnvironment } from "../../../lib/git-environment.js";
import { GIT_MISSING, saysNoGit } from "../../../lib/git-missing.js";
import { runProcess } from "../../../lib/process/run-process.js";
import { RpcError } from "../../../lib/rpc-error.js";

export interface ScanGitOptions {
  /** The moment when the whole scan ends; a call that would begin later is not made. */
  deadline?: number;
  maxBytes?: number;
  /** Git then takes all files for new ones. */
  withoutIndex?: boolean;
}

export interface ScanGitResult {
  /** -1 when git did not answer in time, or could not start. */
  code: number;
  stdout: string;
  stderr: string;
}

/** No folder can bring a file of this name. */
const NO_FILE = join(tmpdir(), randomUUID());

const GIT_CALL_MS = 3_000;
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
/** Every file of a repository has a line in a listing of its index. */
export const MAX_INDEX_BYTES = 256 * 1024 * 1024;

/**
 * Runs git so that it looks at a repository without running any of the repository's programs. Fails where there is no
 * git: that says nothing of the folder, and nobody should be asked to allow it.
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
  if (code !== 0 && saysNoGit(stderr)) throw new RpcError("PRECONDITION_FAILED", GIT_MISSING);
  return { code, stdout, stderr };
}

/** Options before a git command that name its repository, whatever lies around the folder it runs in. */
export function repositoryArgs(gitDir: string, workTree: string): string[] {
  return [`--git-dir=${gitDir}`, `--work-tree=${workTree}`];
}
