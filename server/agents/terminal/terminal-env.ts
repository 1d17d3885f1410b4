/** An agent that finds these takes itself for the child of another agent's session. */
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
 * Set for agents that work for no card. A card that works directly in its project's folder leaves its hooks there,
 * and without the mark each agent in that folder would report as that card.
 */
export const WITHOUT_CARD = "PLENARA_AGENT_WITHOUT_CARD";

/** The card that an agent works for. Its hooks inherit it, and those of anybody else's agent in that folder don't. */
export const AGENT_CARD = "PLENARA_AGENT_CARD";

const LEFT_OUT = new Set([...AGENT_SESSION_ENV_VARS, WITHOUT_CARD, AGENT_CARD]);

/** The environment for children: the given one without the marks of the agent that this process may run in. */
export function filterTerminalEnv(env: NodeJS.ProcessEnv): Record<string, string> {
  const kept: Record<string, string> = {};
  for (const [name, value] of Object.entries(env)) {
    if (value !== undefined && !LEFT_OUT.has(name)) kept[name] = value;
  }
  return kept;
}

/** The same for an agent that works for no card. */
export function envWithoutCard(env: NodeJS.ProcessEnv): Record<string, string> {
  return { ...filterTerminalEnv(env), [WITHOUT_CARD]: "1" };
}
