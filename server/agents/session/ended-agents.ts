import { type EndedAgent, forgetEndedAgent, readEndedAgents } from "../../store/sessions/ended-agents.js";

/** Returns the agents of this machine that were ended because somebody else deleted their card. */
export async function endedAgents({ slug }: { slug: string }): Promise<EndedAgent[]> {
  return readEndedAgents(slug);
}

export async function dismissEndedAgent({ slug, taskId }: { slug: string; taskId: string }) {
  await forgetEndedAgent(slug, taskId);
  return { ok: true } as const;
}
