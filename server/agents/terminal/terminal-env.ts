/** An agent that finds these variables thinks that it was started by another agent's session. */
export const AGENT_SESSION_ENV_VARS: readonly string[] = [
  "CLAUDECODE",
  "CLAUDE_CODE_CHILD_SESSION",
  "CLAUDE_CODE_SESSION_ID",
  "CLAUDE_CODE_SESSION_ATTENDED",
  "CLAUDE_CODE_BRIDGE_SESSION_ID",
  "CLAUDE_CODE_ENTRYPOINT",
  "CLAUDE_CODE_EXECPATH",
  "CLAUDE_PID",
  "CLAUDE_EFFORT",
  "AI_AGENT",
];

/**
 * Set for agents that work for no card. A card that works directly in its project's folder leaves its hooks there.
 * Without this variable, any agent in that folder would report its activity as that card's.
 */
export const WITHOUT_CARD = "PLENARA_AGENT_WITHOUT_CARD";

/**
 * The card that an agent works for. The agent's hooks inherit it, unlike those of anybody else's agent in that folder.
 */
export const AGENT_CARD = "PLENARA_AGENT_CARD";

const LEFT_OUT = new Set([...AGENT_SESSION_ENV_VARS, WITHOUT_CARD, AGENT_CARD]);

/** Returns the environment for child processes. Leaves out the variables of the agent that this process may run in. */
export function filterTerminalEnv(env: NodeJS.ProcessEnv): Record<string, string> {
  const kept: Record<string, string> = {};
  for (const [name, value] of Object.entries(env)) {
    if (value !== undefined && !LEFT_OUT.has(name)) kept[name] = value;
  }
  return kept;
}

/** Like `filterTerminalEnv`, for an agent that works for no card. */
export function envWithoutCard(env: NodeJS.ProcessEnv): Record<string, string> {
  return { ...filterTerminalEnv(env), [WITHOUT_CARD]: "1" };
}
