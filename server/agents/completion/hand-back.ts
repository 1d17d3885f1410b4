import { log } from "../../lib/log.js";
import type { SessionManager } from "../../store/sessions/session-manager.js";
import type { AgentsContext } from "../context.js";
import { noteTypedTexts } from "../memory/typed-lines.js";
import { writeToLiveTerminal } from "../session/prompt-delivery.js";
import { finishCompletionStep } from "./progress.js";

type Sessions = Pick<SessionManager, "setState">;

/** Ends a completion that did not get through: the session waits for a person again. */
export async function returnToReview(sessions: Sessions, taskId: string, reason: string): Promise<void> {
  // A card may have no session any more, and the reason is told all the same.
  await sessions.setState(taskId, "review").catch(() => undefined);
  finishCompletionStep(taskId, reason);
}

/** Asks the card's agent to make its work fit to land. False when no agent is there to be asked. */
export async function handBackToSession(
  ctx: Pick<AgentsContext, "terminalManager">,
  sessions: Sessions,
  taskId: string,
  text: string,
): Promise<boolean> {
  // Before the text: what the agent then reports of its turn must not be overwritten.
  await returnToReview(sessions, taskId, "Handed back to the session.");
  await noteTypedTexts([text]);
  const isThere = writeToLiveTerminal(ctx.terminalManager, taskId, text);
  if (!isThere) log("approve", `no live session for ${taskId}; the fix is left to a person`);
  return isThere;
}
