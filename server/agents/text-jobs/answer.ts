import { isObject, parseJson } from "../../../common/json.js";

export interface PrintAnswer {
  result: string;
  costUsd?: number;
  durationMs?: number;
}

/** Reads what the agent printed about a run, or says why it is no answer. */
export function readPrintAnswer(stdout: string): PrintAnswer {
  const envelope = parseJson(stdout);
  if (envelope === undefined)
    throw new Error(`Claude returned non-JSON output. First 200 chars: ${stdout.slice(0, 200)}`);
  if (!isObject(envelope)) throw new Error("Claude envelope is not an object");
  throwAgentError(envelope);
  const { result, total_cost_usd: costUsd, duration_ms: durationMs } = envelope;
  if (typeof result !== "string") throw new Error("Claude envelope missing 'result' string field");
  return {
    result,
    ...(typeof costUsd === "number" && { costUsd }),
    ...(typeof durationMs === "number" && { durationMs }),
  };
}

export function throwAgentError({ is_error: isError, result }: Record<string, unknown>): void {
  if (isError !== true) return;
  throw new Error(`Claude returned an error: ${typeof result === "string" ? result : "unknown error"}`);
}

/** The agent likes to put its answer in a code block. */
export function withoutFence(text: string): string {
  return text
    .trim()
    .replace(/^```[a-z]*\s*/i, "")
    .replace(/\s*```$/, "")
    .trim();
}
