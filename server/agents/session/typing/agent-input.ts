import {
  parseConfirmDialog,
  parseNumberedMenu,
  parseScreenLine,
  parseScreenPrompt,
} from "../../terminal/agent-screen.js";

/** What would receive keys that are typed into an agent's terminal now. */
export type AgentInput =
  | { kind: "box"; text: string }
  /** The agent's input box contains a line that starts with "!". The shell would run it without asking. */
  | { kind: "shell"; text: string }
  /** A question with answers to choose from. `name` is what we call it in the log. */
  | { kind: "choice"; name: string }
  | { kind: "none" };

const isArrow = (row: string) => row.trimStart().startsWith("❯");
const isRule = (row = "") => /^─{3,}$/.test(row.trim());

/** If the input box contains a line for the shell, it starts with "!" at the very left, instead of the arrow. */
const isShellMark = (row: string) => /^!(?:\s|$)/.test(row);

export function readAgentInput(screen: string): AgentInput {
  const rows = screen.split("\n");
  const arrow = rows.findLastIndex(isArrow);
  const dialog = startDialogAt(rows, arrow);
  if (dialog) return { kind: "choice", name: dialog };
  const top = rows.findLastIndex((row, at) => isArrow(row) && isRule(rows[at - 1]));
  const shell = rows.findLastIndex((row, at) => isShellMark(row) && isRule(rows[at - 1]));
  if (shell > arrow && rows.slice(shell).some(isRule)) {
    return { kind: "shell", text: boxText(rows.slice(shell)) };
  }
  const isBox = top !== -1 && !rows.slice(top, arrow).some(isRule);
  // Check more closely, because a question can look like the input box if a horizontal line separates its answers, and
  // text in the box can look like a question.
  const isChoice = isBox ? isAnswer(rows, top) : parseScreenPrompt(screen) !== null;
  if (isChoice) return { kind: "choice", name: "question" };
  return isBox ? { kind: "box", text: boxText(rows.slice(top)) } : { kind: "none" };
}

/**
 * Returns the text in the input box that is neither faint nor under the cursor. This leaves out the agent's own
 * suggestions.
 */
export function brightTextInBox(screen: string, brightScreen: string): string {
  const rows = screen.split("\n");
  const top = rows.findLastIndex((row, at) => isArrow(row) && isRule(rows[at - 1]));
  const height = rows.slice(top).findIndex(isRule);
  const bright = brightScreen.split("\n").slice(top, height === -1 ? undefined : top + height);
  return top === -1 ? "" : boxText(bright);
}

function boxText(rows: string[]): string {
  const end = rows.findIndex(isRule);
  const text = rows.slice(0, end === -1 ? undefined : end).join(" ");
  return text
    .replace(/^\s*[❯!]/, "")
    .replace(/\s+/g, " ")
    .trim();
}

function isAnswer(rows: string[], at: number): boolean {
  const lines = rows.map(parseScreenLine);
  const widestEnd = Math.max(...lines.map((line) => line.end));
  if (parseNumberedMenu(lines, at, widestEnd)) return true;
  // A horizontal line below means that this is the input box and not a question.
  return !rows.slice(at).some(isRule) && parseConfirmDialog(lines, at) !== null;
}

/** Questions that can appear before the input box, each with its two answers. */
const START_DIALOGS = [
  ["Bypass Permissions warning", "No, exit", "Yes, I accept"],
  ["folder trust check", "No, continue without these permissions", "Yes, I trust this folder"],
  ["folder trust check", "No, exit", "Yes, I trust this folder"],
] as const;

/** Narrow terminals cut off a long answer. At least this many characters must be left of it. */
const SHORTEST_CUT = 6;

function startDialogAt(rows: readonly string[], arrow: number): string | null {
  const [above, chosen, below] = [arrow - 1, arrow, arrow + 1].map((at) => answerLabel(rows[at] ?? ""));
  const found = START_DIALOGS.find(([, ...answers]) => {
    const [first, second] = answers.map(comparableText);
    return [
      [above, chosen],
      [chosen, below],
    ].some(
      ([one, two]) =>
        (isAnswerLabel(one, first) && isAnswerLabel(two, second)) ||
        (isAnswerLabel(one, second) && isAnswerLabel(two, first)),
    );
  });
  return found?.[0] ?? null;
}

function answerLabel(row: string): string {
  return comparableText(row)
    .replace(/^[❯↑↓]/, "")
    .replace(/^\d+\./, "")
    .replace(/✓$/, "");
}

function isAnswerLabel(label = "", answer = ""): boolean {
  if (!label.endsWith("…")) return label === answer;
  return label.length > SHORTEST_CUT && answer.startsWith(label.slice(0, -1));
}

/**
 * Returns a text without what a terminal may change in it, so that a prompt can be compared with the screen. Removes
 * white space, invisible characters, combining accents, and all but the last part of a combined emoji, because tmux
 * draws the first part twice.
 */
export function comparableText(text: string): string {
  return text.replace(/[\s\p{Cf}\p{M}]+/gu, "").replace(SEVERAL_PICTURES, "");
}

const SEVERAL_PICTURES =
  /[\p{Extended_Pictographic}\p{Emoji_Modifier}]+(?=[\p{Extended_Pictographic}\p{Emoji_Modifier}])/gu;
