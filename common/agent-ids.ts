/** The coding agents that cards can run on, the usual one first. */
export const AGENT_IDS = ["claude", "cursor"] as const;

export type AgentId = (typeof AGENT_IDS)[number];

/** A card that names no agent runs on the usual one. */
export function runsOnClaude({ agent }: { agent?: string | undefined }): boolean {
  return (agent?.trim() || "claude") === "claude";
}
