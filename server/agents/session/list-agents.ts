import { AGENTS } from "../agent/agent-registry.js";
import { type AgentReadiness, agentReadiness } from "./agent-readiness.js";

export interface AgentRow {
  id: string;
  label: string;
  status: AgentReadiness;
  /** The command to show if the agent is missing or not signed in. */
  install: string;
}

/** Returns the coding agents that a card can run on. */
export function listAgents(): Promise<AgentRow[]> {
  return Promise.all(
    AGENTS.map(async (agent) => {
      const { id, label, install } = agent;
      return { id, label, status: await agentReadiness(agent), install };
    }),
  );
}
