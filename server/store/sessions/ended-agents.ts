import { readStateFile, UNCHANGED } from "../json-file.js";
import { getEndedAgentsPath } from "../paths.js";
import { updateProjectFile } from "../projects/project-file.js";

/**
 * An agent that was stopped because the team has deleted its card, or that works on a card together with a colleague's
 * agent. The user hasn't read this yet.
 */
export interface EndedAgent {
  cardId: string;
  title: string;
  /** The folder that the agent worked in. Its uncommitted changes are still there. */
  workspacePath: string;
  /** The colleague whose agent also works on the card. Only set if this agent continues. */
  startedBy?: string;
  /** Whether the colleague has finished the card. */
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
