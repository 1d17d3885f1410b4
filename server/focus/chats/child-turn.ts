/*
 * Puts one question to an agent through `runClaude` and turns the run into either an answer or an
 * error. The prompt travels as input, not as an argument, while `childTurnArgs` builds the command
 * line from the rest of the turn. Nothing is kept between turns: to go on with a conversation, the
 * caller passes the `sessionId` of one result as the `resumeSessionId` of the next.
 */
import { CHILD_ALLOWED_TOOLS } from "../../../common/records/focus-session.js";
import { modelArgs } from "../../agents/agent/agent-registry.js";
import { runClaude } from "../../agents/agent/agent-run.js";
import { claudeAnswer } from "../../agents/agent/claude-answer.js";
import { expectNoAnswers, untrustedAgentFlags } from "../../store/trust/folder-trust.js";

export interface ChildTurn {
  prompt: string;
  cwd: string;
  model: string;
  /** The agent's id of the conversation to continue. Defaults to a new conversation. */
  resumeSessionId?: string;
  skipPermissions: boolean;
  mcpConfigPath: string | null;
  signal?: AbortSignal;
  timeoutMs?: number;
}

export type ChildTurnResult =
  { ok: true; text: string; sessionId: string | null } | { ok: false; error: string };

const TURN_MS = 300_000;

/** Asks a separate agent one question. It has no terminal, so it can't ask the user for permission. */
export async function runChildTurn(turn: ChildTurn): Promise<ChildTurnResult> {
  const { prompt: input, cwd, signal, timeoutMs = TURN_MS } = turn;
  if (turn.skipPermissions) await expectNoAnswers(cwd);
  const run = await runClaude(await childTurnArgs(turn), { input, cwd, signal, timeoutMs });
  const answer = claudeAnswer(run);
  // Compares with undefined, so that a run with an empty reason still counts as failed.
  if (answer.reason !== undefined) return { ok: false, error: answer.reason };
  return { ok: true, text: answer.text, sessionId: answer.sessionId };
}

export async function childTurnArgs(
  turn: Pick<ChildTurn, "cwd" | "model" | "resumeSessionId" | "skipPermissions" | "mcpConfigPath">,
): Promise<string[]> {
  // Parts that aren't set spread to nothing: an empty `resumeSessionId` adds no flag, just like an
  // undefined one.
  return [
    ...["--print", "--output-format", "json"],
    ...(await untrustedAgentFlags(turn.cwd)),
    ...(turn.resumeSessionId ? ["--resume", turn.resumeSessionId] : []),
    ...modelArgs(turn.model),
    ...(turn.skipPermissions ? ["--dangerously-skip-permissions"] : ["--allowedTools", CHILD_ALLOWED_TOOLS]),
    ...(turn.mcpConfigPath ? ["--mcp-config", turn.mcpConfigPath] : []),
  ];
}
