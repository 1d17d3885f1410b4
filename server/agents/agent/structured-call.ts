import { z } from "zod";
import { isObject, parseJson } from "../../../common/json.js";
import type { LoadAgent } from "../../../common/records/brain-load.js";
import { withoutUserSettings } from "../../store/conversation-days.js";
import { stripInternalEnv } from "./agent-env.js";
import { runAgent } from "./agent-run.js";
import { claudeAnswer } from "./claude-answer.js";
import { ensureEmptyFolder, NO_TOOLS_FLAGS } from "./restrict-agent.js";

/** The agent couldn't run, or ended without an answer. */
export class AgentUnavailableError extends Error {
  override name = "AgentUnavailableError";
  /** Whether the agent started. If it didn't, the prompt can't be the cause. */
  readonly hasStarted: boolean;

  constructor(message: string, hasStarted: boolean) {
    super(message);
    this.hasStarted = hasStarted;
  }
}

/** The agent's answer can't be used. */
export class AgentOutputError extends Error {
  override name = "AgentOutputError";
}

export interface CallOptions {
  signal?: AbortSignal;
  timeoutMs?: number;
}

/**
 * Asks the agent for an answer that matches the schema. If the answer doesn't match, asks once more. Throws if the
 * second answer doesn't match, either.
 */
export type StructuredCall = <T>(
  agent: LoadAgent,
  systemPrompt: string,
  userPrompt: string,
  schema: z.ZodType<T>,
  options?: CallOptions,
) => Promise<T>;

/** Runs the agent and returns what it printed. */
export type AgentRunner = (
  command: string,
  args: readonly string[],
  stdinText: string,
  options?: CallOptions,
) => Promise<string>;

const LIMIT_MS = 600_000;
const QUESTION_LIMIT_MS = 60_000;

export function createStructuredCall(runner: AgentRunner = agentProcessRunner): StructuredCall {
  return async (agent, systemPrompt, userPrompt, schema, options) => {
    const jsonSchema = z.toJSONSchema(schema, { target: "draft-7", io: "input" });
    const ask = async (prompt: string) =>
      schema.safeParse(
        await runStructuredAgentCall(runner, agent, systemPrompt, prompt, jsonSchema, options),
      );
    const first = await ask(userPrompt);
    if (first.success) return first.data;
    const problems = z.prettifyError(first.error);
    const second = await ask(`${userPrompt}\n\nYour last reply failed these checks. Fix them:\n${problems}`);
    if (second.success) return second.data;
    throw new AgentOutputError(`The agent reply failed validation twice:\n${z.prettifyError(second.error)}`);
  };
}

export const structuredAgentCall = createStructuredCall();

/**
 * Checks whether the agent can answer at all. Call this after a prompt has failed, to find out whether its text was the
 * cause.
 */
export async function agentAnswers(
  agent: LoadAgent,
  runner: AgentRunner = agentProcessRunner,
): Promise<boolean> {
  const schema = z.toJSONSchema(z.object({ ok: z.literal(true) }), { target: "draft-7" });
  try {
    await runStructuredAgentCall(runner, agent, "Answer at once.", 'Reply with {"ok": true}.', schema, {
      timeoutMs: QUESTION_LIMIT_MS,
    });
    return true;
  } catch (error) {
    return !(error instanceof AgentUnavailableError);
  }
}

/** Returns the agent's answer without checking it against the schema. */
export async function runStructuredAgentCall(
  runner: AgentRunner,
  { agentId, model }: LoadAgent,
  systemPrompt: string,
  userPrompt: string,
  jsonSchema: object,
  options?: CallOptions,
): Promise<unknown> {
  // Refuse Cursor, because it can't run without its tools, and the text here comes from strangers.
  if (agentId === "cursor") throw new AgentUnavailableError("Cursor cannot run unattended here", false);
  const args = [
    "-p",
    "--output-format",
    "json",
    "--json-schema",
    JSON.stringify(jsonSchema),
    ...NO_TOOLS_FLAGS,
    ...(await withoutUserSettings()),
    "--no-session-persistence",
    ...(model ? ["--model", model] : []),
    "--append-system-prompt",
    process.platform === "win32" ? systemPrompt.replace(/\s*\n\s*/g, " ") : systemPrompt,
  ];
  const envelope = parseJson(await runner("claude", args, userPrompt, options));
  if (!isObject(envelope)) throw new AgentOutputError("claude printed no JSON envelope");
  return envelope.structured_output;
}

/** Runs the agent in an empty folder and without the team's tokens, so that no text it reads can do harm. */
export async function agentProcessRunner(
  command: string,
  args: readonly string[],
  stdinText: string,
  options: CallOptions = {},
): Promise<string> {
  const { signal, timeoutMs = LIMIT_MS } = options;
  const run = await runAgent(command, args, {
    input: stdinText,
    cwd: await ensureEmptyFolder(),
    env: stripInternalEnv(process.env),
    timeoutMs,
    signal,
  });
  signal?.throwIfAborted();
  const { end, stdout, stderr } = run;
  if (end === "not-started") throw new AgentUnavailableError(`${command} could not start: ${stderr}`, false);
  // The server is stopping. Report the agent as not started, so that the caller doesn't ask again.
  if (end === "aborted") throw new AgentUnavailableError(`${command} was stopped`, false);
  const { reason } = claudeAnswer(run);
  if (reason === undefined) return stdout;
  throw new AgentUnavailableError(`${command} could not answer: ${reason}`, true);
}
