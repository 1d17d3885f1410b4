/*
 * Returns the patch of one commit as text, cut off at a size limit. The fixed options keep the
 * user's own diff settings from changing its format.
 */
import { DIFF_MAX_BYTES, GitCommandError, gitRead } from "../../agents/git/run-git.js";
import { RpcError } from "../../lib/rpc-error.js";

/**
 * Only 4 to 40 hex digits pass, so no option or range reaches git.
 */
const HASH = /^[0-9a-f]{4,40}$/i;
const LIMIT_MS = 5_000;

export async function commitPatch(
  folder: string,
  hash: string,
): Promise<{ diff: string; truncated: boolean }> {
  if (!HASH.test(hash)) throw new RpcError("BAD_REQUEST", "Invalid commit hash");
  const args = [
    ...["-c", "core.quotePath=false", "show", "--patch", "--no-ext-diff", "--no-textconv", "--no-color"],
    ...["--src-prefix=a/", "--dst-prefix=b/"],
    ...["--format=", "--end-of-options", hash, "--"],
  ];
  const result = await gitRead(folder, args, { timeoutMs: LIMIT_MS, maxBytes: DIFF_MAX_BYTES });
  const { code, stdout: diff, truncated } = result;
  // A patch that was cut off is returned whatever the exit code.
  if (code !== 0 && !truncated) throw new GitCommandError(args, result);
  return { diff, truncated };
}
