/** The coding agents that cards can run on. The first is the default. */
export const AGENT_IDS = ["claude", "cursor"] as const;

export type AgentId = (typeof AGENT_IDS)[number];

/** Also true for a card that names no agent, because Claude is the default. */
export function runsOnClaude({ agent }: { agent?: string | undefined }): boolean {
  return (agent?.trim() || "claude") === "claude";
}
