import type { FocusSession } from "../../../common/records/focus-session.js";
import { RpcError } from "../../lib/rpc-error.js";
import { isWordpressDeploysRepo } from "../../store/cowork/cowork-cards.js";
import type { FocusContext } from "../context.js";

/**
 * Which agent works on a client's WordPress is known by its card, from its start on. One that runs can neither come to such a
 * card nor leave it.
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
