import { isObject, type JsonObject, parseJson } from "../../../common/json.js";
import { errorMessage } from "../../lib/log.js";
import { untrustedAgentFlags } from "../../store/trust/folder-trust.js";
import { stripInternalEnv } from "./agent-env.js";
import { runClaude } from "./agent-run.js";
import { type AgentUsage, captureUsage, parseAgentUsage, type UsageCapturer } from "./agent-usage.js";
import { errorOutput } from "./claude-answer.js";
import { ensureEmptyFolder, toolFlags } from "./restrict-agent.js";

/** What an agent gets in addition to the prompt. Without any of these, it can only answer. */
export interface HeadlessOptions {
  cwd?: string;
  /** Tools that the agent has and can use without asking. A tool can be restricted, as in "Read(./**)". */
  tools?: readonly string[];
  /**
   * Whether the agent also gets the MCP servers that the user has set up for all projects, and those of the user's
   * account.
   */
  usersServers?: boolean;
  extraArgs?: readonly string[];
  /** Additional environment variables. */
  env?: Readonly<Record<string, string>>;
  /**
   * Whether the working folder contains Plenara's own skills. If so, the agent can use them, and the user needn't trust
   * the folder.
   */
  appSkills?: boolean;
  /** Whether the run belongs to a chip. If so, only `extraArgs` restricts it, and it doesn't get the team's tokens. */
  chipRun?: boolean;
  /** Stops the run, or prevents it from starting. */
  signal?: AbortSignal;
}

export interface HeadlessResult {
  stdout: string;
  stderr: string;
  /** Null if the agent was stopped or didn't start. */
  exitCode: number | null;
  usage?: AgentUsage;
}

/**
 * A longer system prompt is sent as input, because the operating system doesn't start a program with such a long
 * argument.
 */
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
    ...[...toolFlags(options), ...extraArgs, ...prompt],
  ];
}

/**
 * Asks the agent once, without a terminal. Never throws: the result says how it ended. Prompts often contain text from
 * strangers, so the agent only has the tools that the caller names.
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
      cwd: options.cwd ?? (await ensureEmptyFolder()),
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

/** Returns the JSON object in the agent's answer, which often has text around it. Null if there is none. */
export function extractJson(text: string): JsonObject | null {
  const answer = parseJson(text);
  const result = isObject(answer) && "result" in answer ? answer.result : text;
  const words = typeof result === "string" ? result : JSON.stringify(result ?? "");
  const found = parseJson(words.slice(words.indexOf("{"), words.lastIndexOf("}") + 1));
  return isObject(found) ? found : null;
}
