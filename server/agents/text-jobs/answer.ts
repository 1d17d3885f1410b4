import { isObject, parseJson } from "../../../common/json.js";
import { printedAnswer } from "../agent/claude-print.js";

export interface PrintAnswer {
  result: string;
  costUsd?: number;
  durationMs?: number;
}

/** Reads the answer, its cost and its duration from the agent's output. Throws if there is no answer. */
export function readPrintAnswer(stdout: string): PrintAnswer {
  const envelope = parseJson(stdout);
  if (envelope === undefined)
    throw new Error(`Claude returned non-JSON output. First 200 chars: ${stdout.slice(0, 200)}`);
  if (!isObject(envelope)) throw new Error("Claude envelope is not an object");
  const { text: result, costUsd, durationMs } = printedAnswer(stdout);
  if (typeof envelope.result !== "string") throw new Error("Claude envelope missing 'result' string field");
  return {
    result,
    ...(costUsd !== undefined && { costUsd }),
    ...(durationMs !== undefined && { durationMs }),
  };
}

/** Removes the code block that the agent often puts around its answer. */
export function withoutFence(text: string): string {
  const answer = text
    .trim()
    .replace(/^```[a-z]*\s*/i, "")
    .trim();
  return answer.endsWith("```") ? answer.slice(0, -3).trim() : answer;
}
