import { isTurnOpen } from "../../../common/open-turn.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { wait } from "../../lib/wait.js";
import type { SessionManager } from "../../store/sessions/session-manager.js";
import type { TerminalManager } from "../terminal/terminal-manager.js";
import { typePrompt } from "./typing/type-prompt.js";
import { holdsUnsentText, type PromptTerminals, TypingTerminal } from "./typing/typing-terminal.js";

export { agentReadiness } from "./agent-readiness.js";
export { contextWarning } from "./context-warning.js";
export { stopSessionIdWatcher, watchAgentSessionId } from "./session-id-watcher.js";

/** Only one text is typed at a time, otherwise two would end up inside each other. */
const queue = new KeyedQueue();

/** Types a prompt into an agent's input box. False if the agent didn't get it. Never throws. */
export function deliverPrompt(
  terminals: PromptTerminals,
  terminalId: string,
  prompt: string,
): Promise<boolean> {
  return typePromptsInOrder(terminals, terminalId, [prompt]);
}

/**
 * Types several prompts, each after the previous one was sent. If the agent doesn't get one of them, returns false and
 * skips those after it.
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

/** Each agent gets one list of texts at a time, so that no text overtakes one that is waiting. */
const deliveries = new KeyedQueue();

/**
 * Delivers the texts that a session's agent hasn't received yet. False if one couldn't be delivered. Each text is
 * removed from the record once the agent has it, so this can be called whenever there may be something to deliver.
 */
export function deliverPendingPrompt(
  terminals: PromptTerminals & Pick<TerminalManager, "isIdle">,
  sessions: Sessions,
  taskId: string,
): Promise<boolean> {
  return withTerminal(terminals, taskId, (terminal) =>
    deliveries.run(taskId, async () => {
      const owed = (await sessions.get(taskId))?.pendingPrompt ?? [];
      // Texts that are recorded from now on have their own delivery, so this call doesn't include them.
      for (const [at, text] of owed.entries()) {
        // Wait until the agent has finished its turn. A text that is typed while it works is only in its memory, and
        // would be lost if the agent is ended.
        if (at > 0 && !(await untilFree(terminals, sessions, terminal))) return false;
        const record = await sessions.get(taskId);
        // Stop if another start has recorded its own list meanwhile.
        if (record?.pendingPrompt?.[0] !== text) return false;
        const { promptEntered: wasEntered = false } = record;
        let isEntered = wasEntered;
        const beforeEnter = async () => {
          isEntered = true;
          await sessions.markPromptEntered(taskId);
        };
        const isSent = await queue.run(taskId, () => typePrompt(terminal, text, { wasEntered, beforeEnter }));
        if (!isSent) return false;
        await sessions.settlePendingPrompt(taskId, text, isEntered);
      }
      return true;
    }),
  );
}

type Sessions = Pick<SessionManager, "get" | "settlePendingPrompt" | "markPromptEntered">;

const CHECK_AGAIN_MS = 250;
/**
 * After this long without output, an agent counts as free, because some of its own commands don't report when they are
 * finished.
 */
const QUIET_MS = 3_000;

/** Waits until the agent has finished its turn. False if the agent is gone. */
async function untilFree(
  terminals: Pick<TerminalManager, "isIdle">,
  sessions: Pick<SessionManager, "get">,
  terminal: TypingTerminal,
): Promise<boolean> {
  while (terminal.state === "alive") {
    const record = await sessions.get(terminal.id);
    if (!record || !isTurnOpen(record) || (await terminals.isIdle(terminal.id, QUIET_MS))) return true;
    await wait(CHECK_AGAIN_MS, { unref: true });
  }
  return false;
}

/**
 * Throws if the agent's input contains unsent text. Call this for an action that a user is waiting for. Texts that
 * Plenara sends by itself wait until a person has sent or cleared their own.
 */
export async function assertNothingUnsent(terminals: PromptTerminals, terminalId: string): Promise<void> {
  if (!(await hasUnsentText(terminals, terminalId))) return;
  throw new RpcError(
    "PRECONDITION_FAILED",
    "There is unsent text in the agent's input. Send or clear it first.",
  );
}

export async function hasUnsentText(terminals: PromptTerminals, terminalId: string): Promise<boolean> {
  await terminals.endScrolling(terminalId);
  return holdsUnsentText(terminals, terminalId);
}

/** Sends a text to a running agent without waiting for its delivery. False if no agent is running. */
export function writeToLiveTerminal(terminals: PromptTerminals, terminalId: string, text: string): boolean {
  if (!terminals.isAlive(terminalId)) return false;
  void deliverPrompt(terminals, terminalId, text);
  return true;
}

function typing(
  terminals: PromptTerminals,
  terminalId: string,
  task: (terminal: TypingTerminal) => Promise<boolean>,
): Promise<boolean> {
  return withTerminal(terminals, terminalId, (terminal) => queue.run(terminalId, () => task(terminal)));
}

/**
 * Creates the `TypingTerminal` before anything is awaited, because it notices if another agent takes over the terminal.
 * That agent must not get this text.
 */
async function withTerminal(
  terminals: PromptTerminals,
  terminalId: string,
  task: (terminal: TypingTerminal) => Promise<boolean>,
): Promise<boolean> {
  const terminal = new TypingTerminal(terminals, terminalId);
  try {
    return await task(terminal);
  } catch (error) {
    logFailure("session", `${terminalId}: a prompt could not be delivered`, error);
    return false;
  } finally {
    terminal.release();
  }
}
