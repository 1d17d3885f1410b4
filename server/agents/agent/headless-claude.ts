import { isObject, type JsonObject, parseJson } from "../../../common/json.js";
import { errorMessage } from "../../lib/log.js";
import { untrustedAgentFlags } from "../../store/trust/folder-trust.js";
import { stripInternalEnv } from "./agent-env.js";
import { runClaude } from "./agent-run.js";
import { type AgentUsage, captureUsage, parseAgentUsage, type UsageCapturer } from "./agent-usage.js";
import { errorOutput } from "./claude-answer.js";
import { shutInFlags, shutInFolder } from "./shut-in.js";

/** What an agent gets beyond the prompt. Without any of these it can do nothing but answer. */
export interface HeadlessOptions {
  /** The folder that it works in. */
  cwd?: string;
  /** Tools that it has, and may use without asking; also in part, as in "Read(./**)". */
  tools?: readonly string[];
  /** The servers that the user has set up for all projects, and those of their account, are there with their tools. */
  usersServers?: boolean;
  extraArgs?: readonly string[];
  /** More variables for the agent. */
  env?: Readonly<Record<string, string>>;
  /** The folder holds the system's own skills, which the agent may use and which need no one's trust. */
  appSkills?: boolean;
  /** The run serves a request of a chip: restricted by `extraArgs` alone, and without the team's tokens. */
  chipRun?: boolean;
  /** Ends the run, or keeps it from beginning. */
  signal?: AbortSignal;
}

export interface HeadlessResult {
  stdout: string;
  stderr: string;
  /** Null when the agent was stopped or did not start. */
  exitCode: number | null;
  usage?: AgentUsage;
}

/** The system starts no program with a longer argument. */
const MAX_ARGUMENT_BYTES = 120_000;

export async function headlessArgs(systemPrompt: string, options: HeadlessOptions): Promise<string[]> {
  const { cwd, extraArgs = [], appSkills, chipRun } = options;
  const prompt = systemPrompt ? ["--append-system-prompt", systemPrompt] : [];
  const print = ["--print", "--output-format", "json"];
  if (chipRun) {
    if (extraArgs.includes("--restricted")) return [...print, ...extraArgs, ...prompt];
    throw new Error("A chip run needs the chipPrintArgs flags, which include --restricted.");
  }
  return [
    ...[...print, "--no-session-persistence"],
    ...(cwd && !appSkills ? await untrustedAgentFlags(cwd) : []),
    ...[...shutInFlags(options), ...extraArgs, ...prompt],
  ];
}

/**
 * Asks the agent once, without a terminal. Never fails: the result says how it went. Prompts hold the words of strangers
 * sooner or later, so the agent is shut in, and whoever needs more than an answer names it.
 */
export async function runHeadlessClaude(
  systemPrompt: string,
  userPrompt: string,
  timeoutMs: number,
  options: HeadlessOptions = {},
): Promise<HeadlessResult> {
  try {
    const isLong = Buffer.byteLength(systemPrompt) > MAX_ARGUMENT_BYTES;
    const args = await headlessArgs(isLong ? "" : systemPrompt, options);
    const run = await runClaude(args, {
      input: isLong ? `${systemPrompt}\n\n${userPrompt}` : userPrompt,
      cwd: options.cwd ?? (await shutInFolder()),
      env: { ...(options.chipRun ? stripInternalEnv(process.env) : process.env), ...options.env },
      timeoutMs,
      ...(options.signal && { signal: options.signal }),
    });
    return buildHeadlessResult(run.stdout, errorOutput(run), run.exitCode);
  } catch (error) {
    const stderr = errorOutput({
      end: "not-started",
      exitCode: null,
      stdout: "",
      stderr: errorMessage(error),
    });
    return { stdout: "", stderr, exitCode: null };
  }
}

export function buildHeadlessResult(
  stdout: string,
  stderr: string,
  exitCode: number | null,
  capturer: UsageCapturer = captureUsage,
): HeadlessResult {
  const usage = exitCode === 0 ? parseAgentUsage(stdout) : null;
  if (!usage) return { stdout, stderr, exitCode };
  capturer(usage);
  return { stdout, stderr, exitCode, usage };
}

/** The object in an answer of the agent, which likes to put words around it; null when there is none. */
export function extractJson(text: string): JsonObject | null {
  const answer = parseJson(text);
  const result = isObject(answer) && "result" in answer ? answer.result : text;
  const words = typeof result === "string" ? result : JSON.stringify(result ?? "");
  const found = parseJson(words.slice(words.indexOf("{"), words.lastIndexOf("}") + 1));
  return isObject(found) ? found : null;
}
