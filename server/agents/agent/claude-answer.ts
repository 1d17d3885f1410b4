import { isObject, parseJson } from "../../../common/json.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { AgentRun } from "./agent-run.js";

/** A run that has ended. If `end` is undefined, `stderr` comes from `errorOutput` and says how the run ended. */
export type FinishedRun = Omit<AgentRun, "end"> & Partial<AgentRun>;

export interface GivenAnswer {
  /** Claude's answer, or the whole output if that isn't JSON with an answer. */
  text: string;
  /** The id of the conversation, for further questions. */
  sessionId: string | null;
  costUsd?: number;
  durationMs?: number;
  reason?: undefined;
}

export interface NoAnswer {
  reason: string;
  /** Whether the reason comes from Claude itself, such as a reached limit or an expired sign-in. */
  isOwnWords: boolean;
}

const MAX_REASON_CHARACTERS = 500;

/**
 * Returns Claude's answer from a run in print mode, or the reason why there is none. Don't go by the exit code alone,
 * because Claude may refuse and still exit with 0.
 */
export function claudeAnswer(run: FinishedRun): GivenAnswer | NoAnswer {
  const parsed = parseJson(run.stdout);
  const answer = isObject(parsed) ? parsed : {};
  const { result, errors, session_id: sessionId, total_cost_usd: costUsd, duration_ms: durationMs } = answer;
  if (answer.is_error === true) {
    const words = wordsOf(result) || wordsOf(errors) || run.stderr.trim() || "unknown error";
    return { reason: words.slice(0, MAX_REASON_CHARACTERS), isOwnWords: true };
  }
  const text = wordsOf(result) ?? run.stdout.trim();
  if (run.exitCode !== 0) return { reason: reasonOf(run, text), isOwnWords: false };
  return {
    text,
    sessionId: typeof sessionId === "string" ? sessionId : null,
    ...(typeof costUsd === "number" && { costUsd }),
    ...(typeof durationMs === "number" && { durationMs }),
  };
}

function wordsOf(value: unknown): string | null {
  if (typeof value === "string") return value.trim();
  return typeof value === "object" && value !== null ? JSON.stringify(value) : null;
}

const TIMEOUT = "[timeout]";
const SPAWN_ERROR = "[spawn-error] ";

function reasonOf(run: FinishedRun, printed: string): string {
  const output = errorOutput(run).trim();
  if (output.endsWith(TIMEOUT)) return "It took too long.";
  if (output.startsWith(SPAWN_ERROR)) return `It could not be started: ${output.slice(SPAWN_ERROR.length)}`;
  const words = output || printed.split("\n").slice(-3).join(" ");
  return words.slice(-MAX_REASON_CHARACTERS).trim() || `claude exited with code ${run.exitCode}`;
}

/** Returns the error output. If the agent didn't end by itself, a separate line says why. */
export function errorOutput({ end = "exited", stderr }: FinishedRun): string {
  if (end === "exited") return stderr;
  return end === "not-started" ? `\n${SPAWN_ERROR}${stderr}` : `${stderr}\n[${end}]`;
}

/** Returns a run's output. Throws with the reason if there is no answer. */
export function answerOf(run: FinishedRun): string {
  const { reason } = claudeAnswer(run);
  if (reason === undefined) return run.stdout;
  throw new RpcError("BAD_GATEWAY", `Claude could not answer: ${reason}`);
}
