import { type EndedAgent, forgetEndedAgent, readEndedAgents } from "../../store/sessions/ended-agents.js";
import type { AgentsContext } from "../context.js";
import { slugOf } from "./card-session.js";

/** Returns the agents of this machine that were ended because somebody else deleted their card. */
export async function endedAgents(ctx: AgentsContext, { slug }: { slug: string }): Promise<EndedAgent[]> {
  return readEndedAgents(await slugOf(ctx, slug));
}

export async function dismissEndedAgent(
  ctx: AgentsContext,
  { slug, taskId }: { slug: string; taskId: string },
) {
  await forgetEndedAgent(await slugOf(ctx, slug), taskId);
  return { ok: true } as const;
}
