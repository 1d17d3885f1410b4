import type { BulkDraftRequest, BulkDraftStatus } from "../../../../common/mail/bulk-draft.js";
import { getJob } from "../../../agents/background-jobs.js";
import type { AgentsContext } from "../../../agents/context.js";
import { RpcError } from "../../../lib/rpc-error.js";

export async function startBulkDraft(
  _ctx: AgentsContext,
  _request: BulkDraftRequest,
): Promise<{ jobId: string }> {
  throw new RpcError("PRECONDITION_FAILED", "This mail provider cannot draft replies in bulk.");
}

export function bulkDraftStatus({ jobId }: { jobId: string }): BulkDraftStatus {
  if (!getJob(jobId)) throw new RpcError("NOT_FOUND", "That batch is no longer known.");
  return { status: "running", progress: [] };
}
