import { isFresh } from "../../lib/fresh.js";
import type { AgentDescriptor } from "../agent/agent-registry.js";
import { runAgent } from "../agent/agent-run.js";

export type AgentReadiness = "ready" | "not-installed" | "not-authenticated";

const KEPT_MS = 60_000;
const ASK_LIMIT_MS = 15_000;

const known = new Map<string, { askedAt: number; readiness: Promise<AgentReadiness> }>();

/** Whether a card can run on an agent here. Claude counts as ready: the app does not run without it. */
export async function agentReadiness(agent: Pick<AgentDescriptor, "id" | "bin">): Promise<AgentReadiness> {
  if (agent.id === "claude") return "ready";
  const last = known.get(agent.id);
  if (last && isFresh(last.askedAt, KEPT_MS)) return last.readiness;
  const readiness = ask(agent);
  known.set(agent.id, { askedAt: Date.now(), readiness });
  return readiness;
}

async function ask({ id, bin }: Pick<AgentDescriptor, "id" | "bin">): Promise<AgentReadiness> {
  const limit = { timeoutMs: ASK_LIMIT_MS };
  if ((await runAgent(bin, ["--version"], limit)).exitCode !== 0) return "not-installed";
  if (id !== "cursor") return "ready";
  const { stdout, stderr } = await runAgent(bin, ["status"], limit);
  return /logged in as/i.test(stdout + stderr) ? "ready" : "not-authenticated";
}
