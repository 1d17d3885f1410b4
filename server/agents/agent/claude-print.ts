import { runClaude } from "./agent-run.js";
import { claudeAnswer, type GivenAnswer } from "./claude-answer.js";
import { ensureEmptyFolder, NO_TOOLS_FLAGS } from "./restrict-agent.js";

const DEFAULT_LIMIT_MS = 120_000;

export interface PrintOptions {
  timeoutMs?: number;
  model?: string;
  /** Whether Claude prints the answer as JSON, with details of the run. Defaults to true. */
  jsonOutput?: boolean;
  signal?: AbortSignal;
  /** The start of the error message, if Claude itself gave no reason. */
  failure?: string;
}

/** Claude's own reason for not answering, such as a reached limit. It's more helpful than any message of ours. */
export class ClaudeRefusal extends Error {
  constructor(words: string) {
    super(`Claude returned an error: ${words}`);
  }
}

/**
 * Asks the agent for one answer to a prompt and returns the output. Throws if there is no answer. The prompt may
 * contain text from strangers, so the agent gets no tools.
 */
export async function runClaudePrint(
  prompt: string,
  { timeoutMs = DEFAULT_LIMIT_MS, model, jsonOutput = true, signal, failure }: PrintOptions = {},
): Promise<string> {
  const args = ["--print", "--no-session-persistence", ...NO_TOOLS_FLAGS];
  if (model) args.push("--model", model);
  if (jsonOutput) args.push("--output-format", "json");
  const cwd = await ensureEmptyFolder();
  const run = await runClaude(args, { input: prompt, cwd, timeoutMs, signal });
  const answer = claudeAnswer(run);
  if (answer.reason === undefined) return run.stdout;
  if (answer.isOwnWords) throw new ClaudeRefusal(answer.reason);
  const reason = run.end === "timeout" ? `claude --print timed out after ${timeoutMs}ms` : answer.reason;
  throw new Error(failure ? `${failure}: ${reason}` : reason);
}

/** Reads the answer from the output of `runClaudePrint`. */
export function printedAnswer(stdout: string): GivenAnswer {
  const answer = claudeAnswer({ exitCode: 0, stdout, stderr: "" });
  if (answer.reason === undefined) return answer;
  throw new ClaudeRefusal(answer.reason);
}
