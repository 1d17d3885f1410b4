import { readStateFile, UNCHANGED } from "../json-file.js";
import { getEndedAgentsPath } from "../paths.js";
import { updateProjectFile } from "../projects/project-file.js";

/**
 * An agent that was ended because its card is gone from the team's board, or that is no longer alone on its card. Its user
 * has not read that yet.
 */
export interface EndedAgent {
  cardId: string;
  title: string;
  /** Where it worked. What it had not committed is there. */
  workspacePath: string;
  /** Set for one that works on: a colleague whose agent works on the card, too. */
  startedBy?: string;
  /** They have finished it. */
  isDone?: boolean;
}

interface EndedAgents {
  agents: EndedAgent[];
}

export async function readEndedAgents(slug: string): Promise<EndedAgent[]> {
  return (await readStateFile<EndedAgents>(getEndedAgentsPath(slug))).value?.agents ?? [];
}

export async function noteEndedAgent(slug: string, agent: EndedAgent): Promise<void> {
  await change(slug, (agents) => [...agents.filter(({ cardId }) => cardId !== agent.cardId), agent]);
}

export async function forgetEndedAgent(slug: string, cardId: string): Promise<void> {
  await change(slug, (agents) => agents.filter((agent) => agent.cardId !== cardId));
}

async function change(slug: string, edit: (agents: EndedAgent[]) => EndedAgent[]): Promise<void> {
  await updateProjectFile<EndedAgents>(slug, getEndedAgentsPath(slug), (stored) => {
    const agents = edit(stored?.agents ?? []);
    return stored || agents.length > 0 ? { agents } : UNCHANGED;
  });
}
