import { isObject, parseJson } from "../../../common/json.js";
import type { AgentRun } from "../../agents/agent/agent-run.js";

/** What an agent in print mode answered, and the conversation that it can be asked on in. */
export function parseClaudeJson(stdout: string): { text: string; sessionId: string | null } {
  const reply = parseJson(stdout);
  if (!isObject(reply)) return { text: stdout.trim(), sessionId: null };
  const { result, session_id } = reply;
  return {
    text: typeof result === "string" ? result : stdout.trim(),
    sessionId: typeof session_id === "string" ? session_id : null,
  };
}

export function modelArgs(model: string | undefined): string[] {
  const name = model?.trim();
  return name ? ["--model", name] : [];
}

/** Why a run brought no answer, in the agent's words; null when it did. */
export function failureOf({ end, exitCode, stderr }: AgentRun): string | null {
  if (end === "exited" && exitCode === 0) return null;
  if (end === "exited") return stderr.trim() || `claude exited with code ${exitCode}`;
  const ending = end === "not-started" ? `[spawn-error] ${stderr}` : `${stderr}\n[${end}]`;
  return ending.trim();
}
