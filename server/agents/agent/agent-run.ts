import { type ProcessResult, runProcess } from "../../lib/process/run-process.js";
import { beforeServerStops, untilServerStops } from "../../lib/process/until-server-stops.js";
import { killTree } from "../terminal/process-tree.js";
import { envWithoutCard } from "../terminal/terminal-env.js";
import { claudeBinSync, findAgentOnPath, noProjectCwd, withAgentFolder } from "./agent-binary.js";

export interface AgentRunOptions {
  /** The text for the agent's standard input. */
  input?: string;
  /** Defaults to the home folder. */
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  timeoutMs: number;
  signal?: AbortSignal;
}

/** How a run without a terminal ended, and its output. */
export interface AgentRun {
  end: "exited" | "timeout" | "aborted" | "not-started";
  /** Null if the agent was stopped or didn't start. */
  exitCode: number | null;
  stdout: string;
  /** Contains the reason if the agent couldn't be started. */
  stderr: string;
}

/**
 * Runs an agent without a terminal until it ends. Never throws. Use this for all such runs, because it ends them when
 * the server stops. If an agent has to be killed, everything that it started is killed too.
 */
export async function runAgent(
  program: string,
  args: readonly string[],
  { input, cwd = noProjectCwd(), env = process.env, timeoutMs, signal }: AgentRunOptions,
): Promise<AgentRun> {
  return untilServerStops(signal, async (stop) => {
    const path = program === "claude" ? claudeBinSync() : findAgentOnPath(program);
    const result = await runProcess(process.platform === "win32" ? (path ?? program) : program, args, {
      input,
      cwd,
      env: withAgentFolder(envWithoutCard(env), path),
      timeoutMs,
      signal: stop,
      // The agent's shells have their own process groups, so killing the agent's group isn't enough.
      kill: (pid) => beforeServerStops(killTree(pid)),
    });
    const end = endOf(result, stop.aborted);
    const { code, stdout, stderr } = result;
    return { end, exitCode: end === "exited" && code >= 0 ? code : null, stdout, stderr };
  });
}

export function runClaude(args: readonly string[], options: AgentRunOptions): Promise<AgentRun> {
  return runAgent("claude", args, options);
}

/** Matches the error output if a program couldn't be started. A program that did start prints something else. */
const START_FAILURE = /^(?:spawn\b.* E[A-Z0-9]+|The argument .*|Cannot pass a line break .*)$/s;

function endOf({ code, timedOut, stdout, stderr }: ProcessResult, isAborted: boolean): AgentRun["end"] {
  if (timedOut) return "timeout";
  if (isAborted && code === -1) return "aborted";
  return code === -1 && stdout === "" && START_FAILURE.test(stderr) ? "not-started" : "exited";
}
