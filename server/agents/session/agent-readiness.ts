import { isFresh } from "../../lib/fresh.js";
import { resolveClaudeBinary } from "../agent/agent-binary.js";
import type { AgentDescriptor } from "../agent/agent-registry.js";
import { runAgent } from "../agent/agent-run.js";

export type AgentReadiness = "ready" | "not-installed" | "not-authenticated";

const KEPT_MS = 60_000;
/**
 * How long to remember that an agent isn't ready. Short, because the user may now install it or sign in, and then try
 * again at once.
 */
const UNREADY_KEPT_MS = 5_000;
const ASK_LIMIT_MS = 15_000;

interface Known {
  at: number;
  keptMs: number;
  readiness: Promise<AgentReadiness>;
}

const answers = new Map<string, Known>();

/**
 * Checks whether a card can run on an agent here. For Claude this only checks whether its program is installed, because
 * Claude itself reports what else is missing.
 */
export async function agentReadiness(agent: Pick<AgentDescriptor, "id" | "bin">): Promise<AgentReadiness> {
  if (agent.id === "claude") return (await resolveClaudeBinary()) ? "ready" : "not-installed";
  const last = answers.get(agent.id);
  if (last && isFresh(last.at, last.keptMs)) return last.readiness;
  const asked: Known = { at: Date.now(), keptMs: KEPT_MS, readiness: ask(agent) };
  answers.set(agent.id, asked);
  const readiness = await asked.readiness;
  if (readiness !== "ready") Object.assign(asked, { at: Date.now(), keptMs: UNREADY_KEPT_MS });
  return readiness;
}

async function ask({ id, bin }: Pick<AgentDescriptor, "id" | "bin">): Promise<AgentReadiness> {
  const limit = { timeoutMs: ASK_LIMIT_MS };
  if ((await runAgent(bin, ["--version"], limit)).exitCode !== 0) return "not-installed";
  if (id !== "cursor") return "ready";
  const { stdout, stderr } = await runAgent(bin, ["status"], limit);
  return /logged in as/i.test(stdout + stderr) ? "ready" : "not-authenticated";
}
