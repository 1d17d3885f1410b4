import { getAgentDescriptor } from "./agent-registry.js";
import { runAgent } from "./agent-run.js";

export interface AgentModel {
  /** The value for the agent's `--model` option. */
  id: string;
  label: string;
}

const LIST_LIMIT_MS = 15_000;

/** Returns the models that the agent itself lists. Empty if that fails, and for Claude, whose models are known. */
export async function listAgentModels(agentId: string): Promise<AgentModel[]> {
  const agent = getAgentDescriptor(agentId);
  if (agent.id !== "cursor") return [];
  const { exitCode, stdout } = await runAgent(agent.bin, ["models"], { timeoutMs: LIST_LIMIT_MS });
  return exitCode === 0 ? parseModelList(stdout) : [];
}

/** Matches a model such as "gpt-5 - GPT-5 (current)". Headings and hints have no such dash. */
const MODEL_LINE = /^\s*(?:[*•]\s+)?([\w.:/[\]=,-]+)\s+-\s+(.+?)(?:\s+\((?:current|default)[^)]*\))*\s*$/;

export function parseModelList(text: string): AgentModel[] {
  const plain = text.replace(/\u001b\[[0-9;?]*[A-Za-z]/g, "");
  return plain.split(/\r?\n/).flatMap((line) => {
    const [, id, label] = MODEL_LINE.exec(line) ?? [];
    return id && label ? [{ id, label }] : [];
  });
}
