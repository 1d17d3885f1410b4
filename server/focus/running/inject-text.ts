import { basename, join } from "node:path";
import { assertNothingUnsent, deliverPrompt } from "../../agents/session/prompt-delivery.js";
import { readAgentInput } from "../../agents/session/typing/agent-input.js";
import type { TerminalManager } from "../../agents/terminal/terminal-manager.js";
import { getFocusAssetsDir } from "../../store/paths.js";
import { focusTerminalId } from "../manager/terminal-ids.js";

/**
 * Types a text into the agent's terminal. Throws if the agent is asking a question, because the text would count as the
 * answer.
 */
export async function injectText(terminals: TerminalManager, sessionId: string, text: string): Promise<void> {
  const terminalId = focusTerminalId(sessionId);
  if (!terminals.isAlive(terminalId)) throw new Error("Session is not running");
  if (readAgentInput(terminals.screenText(terminalId)).kind === "choice")
    throw new Error("Claude is waiting for an answer. Answer it first.");
  await assertNothingUnsent(terminals, terminalId);
  const isTaken = await deliverPrompt(terminals, terminalId, text);
  if (!isTaken) throw new Error("Claude did not accept the text. Check its terminal.");
}

/** Returns the text of a saved prompt, followed by the paths of its images. */
export function composeInjectionText(sessionId: string, body: string, images: readonly string[]): string {
  if (images.length === 0) return body;
  const folder = getFocusAssetsDir(sessionId);
  return `${body}\n${images.map((name) => ` ${join(folder, basename(name))} `).join("")}`;
}
