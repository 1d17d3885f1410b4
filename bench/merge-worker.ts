import { mergeAndCleanWorktree } from "../server/agents/merging/merge-back.js";
import * as syncedKeys from "../server/cloud/brain/synced-bug-rows.js";
import { scanFolder } from "../server/store/trust/folder-trust.js";

export interface MergeOrder {
  repo: string;
  folder: string;
  id: string;
}

/**
 * Merges the worktree of each order. Answers with the time in milliseconds, or with the result if the merge is
 * incomplete.
 */
process.on("message", async ({ repo, folder, id }: MergeOrder) => {
  // Don't measure this scan, because the server scans the folder while the card is running.
  await scanFolder(folder);
  const start = performance.now();
  const result = await mergeAndCleanWorktree(repo, folder, id, "main", { syncedKeys });
  const time = performance.now() - start;
  const isWhole = result.kind === "landed" && result.push?.state === "pushed" && !result.branchLeftBehind;
  process.send?.(isWhole ? time : JSON.stringify(result));
});
