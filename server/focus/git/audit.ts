import { basename } from "node:path";
import { recordAudit } from "../../store/cloud/audit.js";
import type { FocusContext } from "../context.js";
import { readWorkingTreeStatus } from "./status.js";

/** Records a push, or a merge on the remote, in the audit log. Never throws. */
export async function recordFocusGitAudit(
  ctx: FocusContext,
  { sessionId, folder, kind }: { sessionId: string; folder: string; kind: "push" | "merge" },
  detail: Record<string, unknown>,
  { withBranch = true } = {},
): Promise<void> {
  try {
    const session = await (await ctx.getFocusStore()).get(sessionId);
    const status = withBranch ? await readWorkingTreeStatus(folder).catch(() => null) : null;
    recordAudit({
      kind,
      project: session?.cardLink?.projectSlug ?? basename(folder),
      subject: `Focus session ${session?.name || sessionId}`,
      detail: {
        ...(withBranch && { branch: status?.branch ?? null }),
        remote: kind === "push" ? "origin" : null,
        ...detail,
      },
    });
  } catch {
    // Ignore the error, because the user must get the result of the push or merge even if it can't be recorded.
  }
}
