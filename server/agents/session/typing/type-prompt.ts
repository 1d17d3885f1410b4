import { isFresh } from "../../../lib/fresh.js";
import { log, logWarning } from "../../../lib/log.js";
import type { AgentInput } from "./agent-input.js";
import { PromptInBox } from "./prompt-in-box.js";
import { cleanPrompt, typedForm } from "./typed-form.js";
import type { TypingTerminal } from "./typing-terminal.js";

const BOX_LIMIT_MS = 15_000;
const SHOW_LIMIT_MS = 30_000;
const ENTER_LIMIT_MS = 10_000;
const ENTER_AGAIN_AFTER_MS = 1_500;
const QUIET_MS = 500;
const ENTER = "\r";
const LOGGED_LINES = 12;

/** Terminals whose agent draws no input box that we know, by process: the next prompt need not wait for one. */
const withoutBox = new Map<string, number | undefined>();

/** For prompts that are recorded, so that a crash at any moment neither loses nor repeats one. */
interface Recorded {
  /** An earlier server was about to press Enter, and may have done so. */
  wasEntered?: boolean;
  /** Called right before Enter, perhaps several times. */
  beforeEnter?(): Promise<void>;
}

/**
 * Types a prompt as a person would: when the input box is there, and with Enter when the text is. False when the
 * agent did not get it.
 */
export async function typePrompt(
  terminal: TypingTerminal,
  prompt: string,
  { wasEntered = false, beforeEnter }: Recorded = {},
): Promise<boolean> {
  const text = cleanPrompt(prompt);
  if (text.trim() === "") return terminal.state === "alive";
  const inBox = new PromptInBox(text);
  let isTyped = false;
  // After a crash, or a question that came in between, only Enter may be missing.
  const isOurs = (box: string) => inBox.fills(box) || (isTyped && inBox.hasArrived(box));
  for (;;) {
    if (!(await waitForInput(terminal, isOurs))) return false;
    await terminal.endScrolling();
    const { input, unchangedMs } = terminal.look();
    if (terminal.state !== "alive") return false;
    if (isTaken(terminal, input, isOurs)) continue;
    const isFirstLook = wasEntered && !isTyped;
    if (isFirstLook && unchangedMs < QUIET_MS) {
      // The screen has just been drawn anew for this server, and may not be complete.
      await terminal.nextTick();
      continue;
    }
    const box = input.kind === "box" ? input.text : null;
    const isThere = box !== null && isOurs(box);
    if (isFirstLook && !isThere) return true;
    if (!isThere) await terminal.paste(typedForm(text));
    isTyped = true;
    const typedBefore = terminal.typedByHand;
    /** A person has typed to it since, and may not be done. */
    const isMixed = (text: string) => terminal.typedByHand !== typedBefore && !inBox.fills(text);

    const outcome = await waitUntilShown(terminal, inBox, { hadBox: box !== null, isMixed });
    if (outcome === "sent") return true;
    if (outcome === "failed") return false;
    if (outcome !== "shown") continue;
    await beforeEnter?.();
    if (await pressEnter(terminal)) return hasLeft(terminal, inBox, isMixed);
  }
}

/** Whether the keys would go somewhere else than into an empty box: to a question, the shell, or a person's words. */
function isTaken(terminal: TypingTerminal, input: AgentInput, isOurs: (box: string) => boolean): boolean {
  if (input.kind === "choice" || input.kind === "shell") return true;
  return input.kind === "box" && terminal.holdsUnsentText && !isOurs(input.text);
}

/**
 * Until there is something to type into. A question on the screen would take the keys for an answer, and what a person
 * has half typed would be sent with them.
 */
async function waitForInput(terminal: TypingTerminal, isOurs: (box: string) => boolean): Promise<boolean> {
  const { id } = terminal;
  let start = Date.now();
  let isTold = false;
  await terminal.endScrolling();
  for (; terminal.state === "alive"; await terminal.nextTick()) {
    const { input } = terminal.look();
    if (isTaken(terminal, input, isOurs)) {
      start = Date.now();
      if (!isTold) log("session", `${id} ${whyItWaits(input)}`);
      isTold = true;
    } else if (input.kind === "box") {
      withoutBox.delete(id);
      return true;
    } else if (withoutBox.has(id) && withoutBox.get(id) === terminal.pid) return true;
    else if (!isFresh(start, BOX_LIMIT_MS)) {
      log("session", `${id}: no input box showed within 15s; typing the prompt anyway`);
      withoutBox.set(id, terminal.pid);
      return true;
    }
  }
  return false;
}

function whyItWaits(input: AgentInput): string {
  return input.kind === "choice"
    ? `is waiting at Claude Code's ${input.name}; answer it in the card's terminal`
    : "has unsent text in Claude's input; what is to be typed there waits until it is sent or cleared";
}

/**
 * Until the prompt stands in the box and nothing moves there. "again" when it has to be typed once more, and "sent"
 * when a person was quicker with Enter.
 */
async function waitUntilShown(
  terminal: TypingTerminal,
  inBox: PromptInBox,
  { hadBox, isMixed }: { hadBox: boolean; isMixed: (text: string) => boolean },
): Promise<"shown" | "sent" | "again" | "failed"> {
  let start = Date.now();
  let wasShown = false;
  for (;;) {
    await terminal.nextTick();
    if (terminal.state !== "alive") return "failed";
    const { input, unchangedMs } = terminal.look();
    if (input.kind === "choice") return "again";
    // It took the prompt itself for a line for the shell, or a person begins one.
    if (input.kind === "shell") return inBox.hasArrived(input.text) ? "failed" : "again";
    if (input.kind === "box" && inBox.hasArrived(input.text) && isMixed(input.text)) {
      start = Date.now();
      wasShown = true;
      continue;
    }
    const isOver = !isFresh(start, SHOW_LIMIT_MS);
    if (input.kind === "box") {
      const isShown = inBox.hasArrived(input.text);
      if (unchangedMs >= QUIET_MS) {
        if (isShown) return "shown";
        if (wasShown) return "sent";
        // The box came only now, and without what was typed before.
        if (!hadBox && unchangedMs >= 2 * QUIET_MS) return "again";
      }
      wasShown ||= isShown;
      if (isOver && (isShown || inBox.isStillIn(input.text))) return "shown";
    } else if (inBox.hasArrived(terminal.newestOutput) && (isOver || terminal.isQuietFor(QUIET_MS)))
      return "shown";
    if (isOver) break;
  }
  const lines = terminal.screen.split("\n").filter((line) => line.trim());
  logWarning(
    "session",
    `${terminal.id}: the prompt never showed in Claude's input box, so Enter was not sent and the prompt stays ` +
      `recorded. The screen ends:\n${lines.slice(-LOGGED_LINES).join("\n")}`,
  );
  return "failed";
}

/** False when a question came up meanwhile, which Enter would answer, or the agent has ended. */
async function pressEnter(terminal: TypingTerminal): Promise<boolean> {
  await terminal.endScrolling();
  const { kind } = terminal.look().input;
  if (terminal.state !== "alive" || kind === "choice" || kind === "shell") return false;
  terminal.write(ENTER);
  return true;
}

/** Looks whether the prompt left the box, and helps once more when it did not. */
async function hasLeft(
  terminal: TypingTerminal,
  inBox: PromptInBox,
  isMixed: (text: string) => boolean,
): Promise<boolean> {
  const start = Date.now();
  for (;;) {
    await terminal.nextTick();
    if (terminal.state !== "alive") return terminal.state === "ended";
    const { input, unchangedMs } = terminal.look();
    if (input.kind === "choice" || input.kind === "shell") return true;
    if (input.kind === "box" && (!inBox.isStillIn(input.text) || isMixed(input.text))) return true;
    // In the middle of a redraw there is no box for a moment.
    if (input.kind === "none" && unchangedMs > 0) return true;
    const elapsedMs = Date.now() - start;
    if ((unchangedMs >= QUIET_MS && elapsedMs >= ENTER_AGAIN_AFTER_MS) || elapsedMs >= ENTER_LIMIT_MS) {
      log(
        "session",
        `${terminal.id}: the prompt still sat in Claude's input box after Enter; sending Enter again`,
      );
      terminal.write(ENTER);
      return true;
    }
  }
}
