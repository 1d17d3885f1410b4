import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { isObject, type JsonObject, parseJson } from "../../../common/json.js";
import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { untrustedAgentFlags } from "../../store/trust/folder-trust.js";
import { stripInternalEnv } from "./agent-env.js";
import { type AgentRun, runClaude } from "./agent-run.js";
import { type AgentUsage, captureUsage, parseAgentUsage, type UsageCapturer } from "./agent-usage.js";
import { SHUT_IN_FLAGS, SKILLS_ONLY_FLAGS, shutInFolder } from "./shut-in.js";

export interface HeadlessOptions {
  /** A folder that exists only for this run when absent. */
  cwd?: string;
  /** Tools that the agent may use without asking. */
  tools?: readonly string[];
  extraArgs?: readonly string[];
  /** More variables for the agent. */
  env?: Readonly<Record<string, string>>;
  /** The run works in the system's own skills, which need no one's trust. */
  appSkills?: boolean;
  /**
   * The prompt holds the words of strangers: the agent can do nothing but answer, and use the system's own skills where
   * it works in those.
   */
  isShutIn?: boolean;
  /** The run serves a request of a chip: restricted, and without the team's tokens. */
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
const MAX_REASON_CHARACTERS = 300;

export async function headlessArgs(systemPrompt: string, options: HeadlessOptions): Promise<string[]> {
  const { cwd, tools = [], extraArgs = [], appSkills, chipRun, isShutIn } = options;
  const prompt = systemPrompt ? ["--append-system-prompt", systemPrompt] : [];
  if (isShutIn) {
    const flags = appSkills ? SKILLS_ONLY_FLAGS : SHUT_IN_FLAGS;
    return [
      ...["--print", "--output-format", "json", "--no-session-persistence"],
      ...[...flags, ...extraArgs, ...prompt],
    ];
  }
  if (chipRun && !extraArgs.includes("--restricted")) {
    throw new Error("A chip run needs the chipPrintArgs flags, which include --restricted.");
  }
  return [
    "--print",
    "--output-format",
    "json",
    ...(cwd && !appSkills && !chipRun ? await untrustedAgentFlags(cwd) : []),
    ...extraArgs,
    ...(chipRun ? [] : ["--allowedTools", tools.join(",")]),
    ...prompt,
  ];
}

/** Asks the agent once, without a terminal. Never fails: the result says how it went. */
export async function runHeadlessClaude(
  systemPrompt: string,
  userPrompt: string,
  timeoutMs: number,
  options: HeadlessOptions = {},
): Promise<HeadlessResult> {
  let temporary: string | undefined;
  try {
    const isLong = Buffer.byteLength(systemPrompt) > MAX_ARGUMENT_BYTES;
    const args = await headlessArgs(isLong ? "" : systemPrompt, options);
    const own = options.isShutIn && !options.appSkills ? await shutInFolder() : options.cwd;
    if (!own) temporary = await mkdtemp(join(tmpdir(), "voxbury-headless-"));
    const run = await runClaude(args, {
      input: isLong ? `${systemPrompt}\n\n${userPrompt}` : userPrompt,
      cwd: own ?? temporary,
      env: { ...(options.chipRun ? stripInternalEnv(process.env) : process.env), ...options.env },
      timeoutMs,
      ...(options.signal && { signal: options.signal }),
    });
    return buildHeadlessResult(run.stdout, stderrWithEnd(run), run.exitCode);
  } catch (error) {
    return { stdout: "", stderr: spawnError(errorMessage(error)), exitCode: null };
  } finally {
    if (temporary) await rm(temporary, { recursive: true, force: true }).catch(() => undefined);
  }
}

/** The error output, and in a line of its own why the agent did not end by itself. */
function stderrWithEnd({ end, stderr }: AgentRun): string {
  if (end === "exited") return stderr;
  return end === "not-started" ? spawnError(stderr) : `${stderr}\n[${end}]`;
}

const spawnError = (reason: string) => `\n[spawn-error] ${reason}`;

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

/**
 * What the agent printed, for whoever takes no answer for "none": signed out, or without a network, it says so in place
 * of an answer. Fails with its last line then.
 */
export function answerOf({ exitCode, stdout, stderr }: HeadlessResult): string {
  if (exitCode === 0) return stdout;
  const answer = parseJson(stdout);
  const said = isObject(answer) && typeof answer.result === "string" ? answer.result : stdout;
  const reason = lastLineOf(said) || lastLineOf(stderr) || `exit code ${exitCode ?? "unknown"}`;
  throw new RpcError("BAD_GATEWAY", `Claude could not answer: ${reason}`);
}

function lastLineOf(text: string): string {
  return text.trim().split("\n").at(-1)?.trim().slice(0, MAX_REASON_CHARACTERS) ?? "";
}

/** The object in an answer of the agent, which likes to put words around it; null when there is none. */
export function extractJson(text: string): JsonObject | null {
  const answer = parseJson(text);
  const result = isObject(answer) && "result" in answer ? answer.result : text;
  const words = typeof result === "string" ? result : JSON.stringify(result ?? "");
  const found = parseJson(words.slice(words.indexOf("{"), words.lastIndexOf("}") + 1));
  return isObject(found) ? found : null;
}
