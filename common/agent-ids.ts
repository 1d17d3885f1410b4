/** The coding agents that cards can run on. The first is the default. */
export const AGENT_IDS = ["claude", "cursor"] as const;

export type AgentId = (typeof AGENT_IDS)[number];

/** Whether a card's agent is Claude. This is also true if the card names no agent, because Claude is the default. */
export function runsOnClaude({ agent }: { agent?: string | undefined }): boolean {
  return (agent?.trim() || "claude") === "claude";
}
