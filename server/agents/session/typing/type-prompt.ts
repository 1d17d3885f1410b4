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

/**
 * Terminals whose agent shows no input box that we know, with their process ids. Their next prompt is typed without
 * waiting for a box.
 */
const withoutBox = new Map<string, number | undefined>();

/** Details of a recorded prompt, so that a crash at any moment neither loses nor repeats it. */
interface Recorded {
  /** Whether an earlier server was about to press Enter. It may have done so. */
  wasEntered?: boolean;
  /** Called right before Enter, perhaps several times. */
  beforeEnter?(): Promise<void>;
}

/**
 * Types a prompt like a person: waits for the input box, then presses Enter once the text is in it. False if the agent
 * didn't get the prompt.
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
  // After a crash or a question in between, the text may already be in the box, and only Enter is missing.
  const isOurs = (box: string) => inBox.fills(box) || (isTyped && inBox.hasArrived(box));
  for (;;) {
    if (!(await waitForInput(terminal, isOurs))) return false;
    await terminal.endScrolling();
    const { input, unchangedMs } = terminal.look();
    if (terminal.state !== "alive") return false;
    if (isTaken(terminal, input, isOurs)) continue;
    const isFirstCheck = wasEntered && !isTyped;
    if (isFirstCheck && unchangedMs < QUIET_MS) {
      // Wait, because the screen has just been redrawn for this server and may be incomplete.
      await terminal.nextTick();
      continue;
    }
    const box = input.kind === "box" ? input.text : null;
    const isThere = box !== null && isOurs(box);
    if (isFirstCheck && !isThere) return true;
    if (!isThere) await terminal.paste(typedForm(text));
    isTyped = true;
    const typedBefore = terminal.typedByHand;
    /** Whether a person has typed something after the prompt, and may not have finished. */
    const isMixed = (text: string) => terminal.typedByHand !== typedBefore && !inBox.fills(text);

    const outcome = await waitUntilShown(terminal, inBox, { hadBox: box !== null, isMixed });
    if (outcome === "sent") return true;
    if (outcome === "failed") return false;
    if (outcome !== "shown") continue;
    await beforeEnter?.();
    if (await pressEnter(terminal)) return hasLeft(terminal, inBox, isMixed);
  }
}

/**
 * Checks whether keys would go somewhere else than into an empty box: to a question, to the shell, or into a person's
 * text.
 */
function isTaken(terminal: TypingTerminal, input: AgentInput, isOurs: (box: string) => boolean): boolean {
  if (input.kind === "choice" || input.kind === "shell") return true;
  return input.kind === "box" && terminal.holdsUnsentText && !isOurs(input.text);
}

/**
 * Waits until nothing else would get the keys: a question would take them as its answer, and a person's unfinished text
 * would be sent with them. If no input box appears in time, lets the prompt be typed anyway. False if the agent is
 * gone.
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
 * Waits until the prompt is in the box and nothing changes there. "again" means that it must be typed again, "sent"
 * that a person has already pressed Enter.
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
    // Give up if the agent took the prompt itself for a shell command. Otherwise a person is typing one, so try again
    // later.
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
        // If the box has only appeared now, without the text that was typed before, type the text again.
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

/**
 * Presses Enter. Returns false without doing so if the agent has ended, or if a question has appeared, because Enter
 * would answer it.
 */
async function pressEnter(terminal: TypingTerminal): Promise<boolean> {
  await terminal.endScrolling();
  const { kind } = terminal.look().input;
  if (terminal.state !== "alive" || kind === "choice" || kind === "shell") return false;
  terminal.write(ENTER);
  return true;
}

/** Checks whether the prompt has left the box, and presses Enter once more if it hasn't. */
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
    // If there is no box, only trust that at the second check, because the box disappears for a moment while the screen
    // is redrawn.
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
