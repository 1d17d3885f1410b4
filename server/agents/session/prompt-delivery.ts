import { KeyedQueue } from "../../lib/keyed-queue.js";
import { logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { SessionManager } from "../../store/sessions/session-manager.js";
import { typePrompt } from "./typing/type-prompt.js";
import { holdsUnsentText, type PromptTerminals, TypingTerminal } from "./typing/typing-terminal.js";

export { agentReadiness } from "./agent-readiness.js";
export { contextWarning } from "./context-warning.js";
export { stopSessionIdWatcher, watchAgentSessionId } from "./session-id-watcher.js";

/** Two texts that were typed at once would end up inside each other. */
const queue = new KeyedQueue();

/** Types one prompt into an agent's input box. False when the agent did not get it; never fails. */
export function deliverPrompt(
  terminals: PromptTerminals,
  terminalId: string,
  prompt: string,
): Promise<boolean> {
  return typePromptsInOrder(terminals, terminalId, [prompt]);
}

/**
 * Types prompts one after another, each when the one before has been sent. False at the first that the agent did
 * not get; the others are not typed then.
 */
export function typePromptsInOrder(
  terminals: PromptTerminals,
  terminalId: string,
  prompts: readonly string[],
): Promise<boolean> {
  return typing(terminals, terminalId, async (terminal) => {
    for (const prompt of prompts) if (!(await typePrompt(terminal, prompt))) return false;
    return true;
  });
}

/**
 * Gives a session's agent what it is still owed. Each entry leaves the record as soon as it was sent, so this can be
 * called at every moment when something may be owed: a second call finds what the first one left.
 */
export function deliverPendingPrompt(
  terminals: PromptTerminals,
  sessions: Pick<SessionManager, "get" | "setPendingPrompt" | "markPromptEntered">,
  taskId: string,
): Promise<boolean> {
  return typing(terminals, taskId, async (terminal) => {
    for (;;) {
      const record = await sessions.get(taskId);
      const owed = record?.pendingPrompt ?? [];
      const [next, ...left] = owed;
      if (next === undefined) return true;
      const isSent = await typePrompt(terminal, next, {
        wasEntered: record?.promptEntered,
        beforeEnter: () => sessions.markPromptEntered(taskId),
      });
      if (!isSent) return false;
      const now = (await sessions.get(taskId))?.pendingPrompt;
      // Another start may have recorded a list of its own meanwhile.
      if (now?.join("\0") !== owed.join("\0")) return false;
      await sessions.setPendingPrompt(taskId, left);
    }
  });
}

/**
 * For whoever pressed a button, and would wait for nothing. What the program says by itself waits until a person has
 * sent or cleared their own words.
 */
export async function assertNothingUnsent(terminals: PromptTerminals, terminalId: string): Promise<void> {
  await terminals.endScrolling(terminalId);
  if (!holdsUnsentText(terminals, terminalId)) return;
  throw new RpcError(
    "PRECONDITION_FAILED",
    "There is unsent text in Claude's input. Send or clear it first.",
  );
}

/** Says something to an agent that is there already, without waiting for it. False when nobody is there. */
export function writeToLiveTerminal(terminals: PromptTerminals, terminalId: string, text: string): boolean {
  if (!terminals.isAlive(terminalId)) return false;
  void deliverPrompt(terminals, terminalId, text);
  return true;
}

async function typing(
  terminals: PromptTerminals,
  terminalId: string,
  task: (terminal: TypingTerminal) => Promise<boolean>,
): Promise<boolean> {
  // Taken before the queue: what was meant for this agent must not reach its successor.
  const terminal = new TypingTerminal(terminals, terminalId);
  try {
    return await queue.run(terminalId, () => task(terminal));
  } catch (error) {
    logFailure("session", `${terminalId}: a prompt could not be delivered`, error);
    return false;
  } finally {
    terminal.release();
  }
}
