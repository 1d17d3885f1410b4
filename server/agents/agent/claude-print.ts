import { runClaude } from "./agent-run.js";
import { claudeAnswer, type GivenAnswer } from "./claude-answer.js";
import { SHUT_IN_FLAGS, shutInFolder } from "./shut-in.js";

const DEFAULT_LIMIT_MS = 120_000;

export interface PrintOptions {
  timeoutMs?: number;
  model?: string;
  /** The answer comes with what is known of the run, as JSON. On unless it is false. */
  jsonOutput?: boolean;
  signal?: AbortSignal;
  /** Begins the sentence of a failure that Claude itself says nothing about. */
  failure?: string;
}

/** What Claude itself said instead of an answer, such as that a limit is reached. It says more than any other sentence. */
export class ClaudeRefusal extends Error {
  constructor(words: string) {
    super(`Claude returned an error: ${words}`);
  }
}

/**
 * Asks the agent for one answer to a prompt and gives what it printed; fails when it has none. The prompt may hold texts
 * of strangers, so the agent can do nothing but answer.
 */
export async function runClaudePrint(
  prompt: string,
  { timeoutMs = DEFAULT_LIMIT_MS, model, jsonOutput = true, signal, failure }: PrintOptions = {},
): Promise<string> {
  const args = ["--print", "--no-session-persistence", ...SHUT_IN_FLAGS];
  if (model) args.push("--model", model);
  if (jsonOutput) args.push("--output-format", "json");
  const cwd = await shutInFolder();
  const run = await runClaude(args, { input: prompt, cwd, timeoutMs, signal });
  const answer = claudeAnswer(run);
  if (answer.reason === undefined) return run.stdout;
  if (answer.isOwnWords) throw new ClaudeRefusal(answer.reason);
  const reason = run.end === "timeout" ? `claude --print timed out after ${timeoutMs}ms` : answer.reason;
  throw new Error(failure ? `${failure}: ${reason}` : reason);
}

/** The answer in what `runClaudePrint` gave. */
export function printedAnswer(stdout: string): GivenAnswer {
  const answer = claudeAnswer({ exitCode: 0, stdout, stderr: "" });
  if (answer.reason === undefined) return answer;
  throw new ClaudeRefusal(answer.reason);
}
