import { randomUUID } from "node:crypto";
import { isObject, ownEntries, parseJson } from "../../../common/json.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { NOTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { teamCloud } from "../usage/usage-capture.js";

/** The tokens and the cost of one run of the agent in print mode. */
export interface AgentUsage {
  model?: string;
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens: number;
  cacheCreationTokens: number;
  costUsd: number;
}

/** Reads the usage from the output of print mode. Null if there is none. */
export function parseAgentUsage(stdout: string): AgentUsage | null {
  const answer = parseJson(stdout);
  if (!isObject(answer) || !isObject(answer.usage)) return null;
  const { usage } = answer;
  const count = (name: string) => Number(usage[name] ?? 0) || 0;
  return {
    model: ownEntries(answer.modelUsage)[0]?.[0],
    inputTokens: count("input_tokens"),
    outputTokens: count("output_tokens"),
    cacheReadTokens: count("cache_read_input_tokens"),
    cacheCreationTokens: count("cache_creation_input_tokens"),
    costUsd: typeof answer.total_cost_usd === "number" ? answer.total_cost_usd : 0,
  };
}

/** Reports a run's usage to the team cloud, if that is set up. Never throws. */
export async function uploadUsageEvent(
  usage: AgentUsage,
  sessionId: string,
  taskId = "coworker",
): Promise<void> {
  try {
    const cloud = await teamCloud();
    if (!cloud) return;
    const event = {
      taskId,
      sessionId,
      ...usage,
      endedAt: new Date().toISOString(),
      machineId: cloud.machineId,
    };
    await askCloud(cloud, "/usage/event", NOTHING, { method: "POST", json: event });
  } catch (error) {
    logWarning("model-usage", `capture failed: ${errorMessage(error)}`);
  }
}

export type UsageCapturer = (usage: AgentUsage) => void;

let capture: UsageCapturer = (usage) => void uploadUsageEvent(usage, `coworker-${randomUUID()}`);

/** Replaces the function that receives the usage of each run without a terminal. */
export function setUsageCapturer(capturer: UsageCapturer): void {
  capture = capturer;
}

export function captureUsage(usage: AgentUsage): void {
  capture(usage);
}
