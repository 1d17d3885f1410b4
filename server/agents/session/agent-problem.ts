/*
 * Turns the checks on whether a card's agent can run into messages for the user, going from the
 * registry over the rules for chip runs to the state of the agent's program. The first problem
 * found is returned, and null means that all checks passed.
 */
import type { Card } from "../../../common/records/board.js";
import { getAgentDescriptor, isRegisteredAgent } from "../agent/agent-registry.js";
import { chipRunProblem } from "../agent/chip-run.js";
import { agentReadiness } from "./prompt-delivery.js";

/**
 * Why a card's agent can't run. `refusal` is the message for a single card, `reason` is for a list of several cards.
 */
export interface AgentProblem {
  refusal: string;
  reason: string;
}

export async function findAgentProblem(card: Readonly<Card>): Promise<AgentProblem | null> {
  if (!isRegisteredAgent(card.agent)) {
    // Worded to fit into a sentence: for agent "foo", the refusal reads: This card's agent "foo"
    // is not in the registry.
    const reason = `agent "${card.agent}" is not in the registry`;
    return { refusal: `This card's ${reason}.`, reason };
  }
  const agent = getAgentDescriptor(card.agent);
  // A card with tools and another agent than Claude is refused without calling `chipRunProblem`.
  const isForeignChip = card.tools && agent.id !== "claude";
  const chip = isForeignChip ? "Chip runs can't use another coding agent." : await chipRunProblem(card);
  if (chip) return { refusal: chip, reason: chip };

  const { label, install } = agent;
  switch (await agentReadiness(agent)) {
    case "ready":
      return null;
    case "not-installed":
      return {
        refusal: `This card runs on ${label}, which is not installed on this machine. Install it: ${install}`,
        reason: `${label} is not installed on this machine`,
      };
    case "not-authenticated":
      return {
        refusal: `This card runs on ${label}, which is installed but not signed in. Run: ${install}`,
        reason: `${label} is installed but not signed in`,
      };
  }
}
