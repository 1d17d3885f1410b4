import type { AgentsContext } from "../context.js";

/**
 * Ends the agent of a project's card. Does nothing if the agent belongs to another project's card with the same id,
 * which is possible because the ids of shared cards are created on many machines.
 */
export async function endAgent(ctx: AgentsContext, slug: string, cardId: string): Promise<void> {
  if (await isOfAnotherProject(ctx, slug, cardId)) return;
  await ctx.terminalManager.killSession(cardId);
}

async function isOfAnotherProject(ctx: AgentsContext, slug: string, cardId: string): Promise<boolean> {
  const hasRecord = async (project: string) => {
    const sessions = await ctx.getSessionManager(project);
    return (await sessions.get(cardId).catch(() => null)) !== null;
  };
  if (await hasRecord(slug)) return false;
  const others = ctx.registry.slugsInUse().filter((project) => project !== slug);
  return (await Promise.all(others.map(hasRecord))).includes(true);
}
