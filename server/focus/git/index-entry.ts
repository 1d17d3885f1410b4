import { gitRead } from "../../agents/git/run-git.js";

export interface IndexState {
  entry: { mode: string; id: string } | null;
  conflicted: boolean;
}

export const LINK_MODE = "120000";

export async function readIndexEntry(folder: string, path: string): Promise<IndexState> {
  const args = ["--literal-pathspecs", "ls-files", "-s", "-z", "--", path];
  const { stdout } = await gitRead(folder, args, { timeoutMs: 10_000, check: true });
  const state: IndexState = { entry: null, conflicted: false };
  for (const record of stdout.split("\0")) {
    const [, mode, id, stage, name] = /^(\d{6}) ([0-9a-f]{40,64}) ([0-3])\t(.*)$/s.exec(record) ?? [];
    // Skip other paths, which git lists if `path` is a folder in the index.
    if (!mode || !id || name !== path) continue;
    if (stage === "0") state.entry = { mode, id };
    else state.conflicted = true;
  }
  return state;
}

/** Whether git stores something other than the file's content, for example a pointer to a large file. */
export async function hasFilter(folder: string, path: string): Promise<boolean> {
  const args = ["check-attr", "-z", "filter", "--", path];
  const { stdout } = await gitRead(folder, args, { timeoutMs: 5_000, check: true });
  const value = stdout.split("\0")[2];
  return value !== undefined && value !== "unspecified" && value !== "unset";
}
