import { runClaude } from "./agent-run.js";
import { SHUT_IN_FLAGS, shutInFolder } from "./shut-in.js";

const DEFAULT_LIMIT_MS = 120_000;

export interface PrintOptions {
  timeoutMs?: number;
  model?: string;
  /** The answer comes with what is known of the run, as JSON. On unless it is false. */
  jsonOutput?: boolean;
  signal?: AbortSignal;
}

/**
 * Asks the agent for one answer to a prompt and gives what it printed; fails when it has none. The prompt may hold texts
 * of strangers, so the agent can do nothing but answer.
 */
export async function runClaudePrint(
  prompt: string,
  { timeoutMs = DEFAULT_LIMIT_MS, model, jsonOutput = true, signal }: PrintOptions = {},
): Promise<string> {
  const args = ["--print", "--no-session-persistence", ...SHUT_IN_FLAGS];
  if (model) args.push("--model", model);
  if (jsonOutput) args.push("--output-format", "json");
  const cwd = await shutInFolder();
  const { end, exitCode, stdout, stderr } = await runClaude(args, { input: prompt, cwd, timeoutMs, signal });
  if (end === "timeout") throw new Error(`claude --print timed out after ${timeoutMs}ms`);
  if (end === "not-started") throw new Error(`Failed to invoke claude: ${stderr}`);
  if (end === "aborted") throw new Error("claude --print was stopped");
  if (exitCode === 0) return stdout;
  const reason = lastLines(stderr) || lastLines(stdout);
  throw new Error(`claude exited with code ${exitCode}${reason && `: ${reason}`}`);
}

function lastLines(text: string): string {
  return text.trim().split("\n").slice(-3).join(" ").trim();
}
