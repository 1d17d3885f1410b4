import { wait } from "../../lib/wait.js";
import { parseScreenPrompt, screenActivityState } from "./agent-screen.js";
import type { ScreenPrompt } from "./screen-prompt.js";
import type { TerminalManager } from "./terminal-manager.js";

type Terminals = Pick<TerminalManager, "screenText" | "write" | "endScrolling">;

const ENTER = "\r";
const DOWN = "\u001b[B";
const UP = "\u001b[A";
const MOST_DIGIT = 9;
const CHECKS = 40;
const CHECK_EVERY_MS = 50;

/**
 * Returns the question on the agent's screen. Null if there is none. Ignores an old question that is still visible
 * while the agent works.
 */
export function currentPrompt(
  terminals: Pick<Terminals, "screenText">,
  terminalId: string,
): ScreenPrompt | null {
  const screen = terminals.screenText(terminalId);
  return screenActivityState(screen, 0) === "working" ? null : parseScreenPrompt(screen);
}

/**
 * Chooses an answer by typing keys, like a person. Throws if the screen no longer shows the question that the user saw.
 */
export async function answerPrompt(
  terminals: Terminals,
  terminalId: string,
  menuId: string,
  index: number,
): Promise<{ freeText: boolean }> {
  const sameQuestion = () => {
    const prompt = currentPrompt(terminals, terminalId);
    if (prompt?.id !== menuId) throw new Error("That prompt is no longer on Claude's screen");
    return prompt;
  };
  await terminals.endScrolling(terminalId);
  const { kind, options, cursor } = sameQuestion();
  const option = options[index];
  if (!option) throw new Error("That prompt has no such option");
  const { n, freeText } = option;
  if (kind === "numbered" && n !== null && n <= MOST_DIGIT) {
    terminals.write(terminalId, String(n));
    return { freeText };
  }
  for (let at = cursor; at !== index; at += Math.sign(index - cursor))
    terminals.write(terminalId, index > cursor ? DOWN : UP);
  for (let check = 0; check < CHECKS; check++) {
    if (sameQuestion().cursor === index) {
      terminals.write(terminalId, ENTER);
      return { freeText };
    }
    await wait(CHECK_EVERY_MS);
  }
  throw new Error("The cursor did not reach that option; answer in the terminal");
}
