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

/** Of each agent one list at a time, so that nothing overtakes a text that waits. */
const deliveries = new KeyedQueue();

/**
 * Gives a session's agent what it is still owed. Each entry leaves the record as soon as the agent has it, so this can be
 * called at every moment when something may be owed: a second call finds what the first one left.
 */
export function deliverPendingPrompt(
  terminals: PromptTerminals & Pick<TerminalManager, "isIdle">,
  sessions: Sessions,
  taskId: string,
): Promise<boolean> {
  return onTerminal(terminals, taskId, (terminal) =>
    deliveries.run(taskId, async () => {
      const owed = (await sessions.get(taskId))?.pendingPrompt ?? [];
      // What is said to the agent from now on has a delivery of its own, which waits for nothing.
      for (const [at, text] of owed.entries()) {
        // Typed while it works, a text is only in its memory, and gone when it is ended.
        if (at > 0 && !(await untilFree(terminals, sessions, terminal))) return false;
        const record = await sessions.get(taskId);
        // Another start has recorded a list of its own meanwhile.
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

const LOOK_AGAIN_MS = 250;
/** Some of an agent's own commands tell nobody that they are through. */
const QUIET_MS = 3_000;

/** False when the agent is gone. */
async function untilFree(
  terminals: Pick<TerminalManager, "isIdle">,
  sessions: Pick<SessionManager, "get">,
  terminal: TypingTerminal,
): Promise<boolean> {
  while (terminal.state === "alive") {
    const record = await sessions.get(terminal.id);
    if (!record || !isTurnOpen(record) || (await terminals.isIdle(terminal.id, QUIET_MS))) return true;
    await wait(LOOK_AGAIN_MS, { unref: true });
  }
  return false;
}

/**
 * For whoever pressed a button, and would wait for nothing. What the program says by itself waits until a person has
 * sent or cleared their own words.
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

/** Says something to an agent that is there already, without waiting for it. False when nobody is there. */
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
  return onTerminal(terminals, terminalId, (terminal) => queue.run(terminalId, () => task(terminal)));
}

/** Taken before any queue: what was meant for this agent must not reach its successor. */
async function onTerminal(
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
