import type { Card } from "../../../common/records/board.js";
import { isInProgress, REVIEW_COLUMN } from "../../../common/records/columns.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { AgentsContext } from "../context.js";
import { otherOwnerOf } from "../session/primary-stamp.js";
import { projectCloud } from "../session/project-cloud.js";

/**
 * For a card without a session on this machine. A teammate's work lies on theirs: there would be nothing to merge here,
 * and the card would stand in Done without it.
 */
export async function assertNobodyElsesWork(
  ctx: AgentsContext,
  project: ProjectMeta,
  { columnId, isolation, ...card }: Readonly<Card>,
): Promise<void> {
  const isWorkedOn = isInProgress(columnId) || columnId === REVIEW_COLUMN;
  if (!isWorkedOn || isolation !== "worktree" || !projectCloud(ctx, project)) return;
  const owner = await otherOwnerOf(ctx, card);
  if (!owner) return;
  throw new RpcError(
    "CONFLICT",
    `This card's work is on ${owner}'s machine, so it can't be merged from here. Let ${owner} complete it, or drag ` +
      "the card to Done to close it without that work.",
  );
}
