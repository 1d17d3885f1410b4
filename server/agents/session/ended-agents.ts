import { type EndedAgent, forgetEndedAgent, readEndedAgents } from "../../store/sessions/ended-agents.js";

/**
 * Returns the agents that the user must be told about: the team has deleted their card, or a colleague's agent works on
 * it as well.
 */
export async function endedAgents({ slug }: { slug: string }): Promise<EndedAgent[]> {
  return readEndedAgents(slug);
}

export async function dismissEndedAgent({ slug, taskId }: { slug: string; taskId: string }) {
  await forgetEndedAgent(slug, taskId);
  return { ok: true } as const;
}
