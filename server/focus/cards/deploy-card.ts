import type { FocusSession } from "../../../common/records/focus-session.js";
import { RpcError } from "../../lib/rpc-error.js";
import { isWordpressDeploysRepo } from "../../store/cowork/cowork-cards.js";
import type { FocusContext } from "../context.js";

/**
 * Throws if a running session would get or lose a card that deploys to a client's WordPress. The client's site is only
 * reserved when an agent starts, and only for the card that the session has at that moment.
 */
export async function assertMayChangeCard(
  ctx: FocusContext,
  session: FocusSession,
  slug: string | undefined,
): Promise<void> {
  const project = slug ? await ctx.registry.get(slug) : null;
  if (!project || !isWordpressDeploysRepo(project.repoPath)) return;
  if ((await ctx.getFocusManager()).isRunning(session))
    throw new RpcError("CONFLICT", "End this session first.");
}
