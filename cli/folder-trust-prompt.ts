import { createInterface } from "node:readline";
import { RARE_FINDINGS_NOTE } from "../common/folder-trust.js";
import { escapeInvisibleChars } from "../common/visible-text.js";
import { ServerRpcError } from "../server/lib/loopback-rpc.js";
import { displayText } from "../server/store/trust/display-text.js";
import {
  approveFolder,
  StaleFingerprintError,
  trustStateOfScan,
} from "../server/store/trust/folder-trust.js";
import { scanFolder } from "../server/store/trust/scan-folder.js";
import type { MarkedTrustEntry, TrustScope } from "../server/store/trust/types.js";

/** The user at the terminal, who may have to decide something. */
export interface Prompter {
  isTTY: boolean;
  /** Returns an empty string if the user gives no answer, for example with Ctrl-C. */
  ask(question: string): Promise<string>;
  log(line: string): void;
}

const LONGEST_TEXT = 300;
const MOST_QUESTIONS = 2;

/**
 * Shows what the folder's own settings would run, and asks whether to allow it. False if the agent must not start. By
 * default, this includes what any agent would run, because the server's refusal doesn't say which agent it was for.
 */
export async function confirmFolderTrust(
  folder: string,
  prompter: Prompter,
  scope: TrustScope = "cursor",
): Promise<boolean> {
  const scan = await scanFolder(folder, { fresh: true });
  const { state, displayName, entries, silence } = await trustStateOfScan(scan, scope);
  if (state === "nothing-found" || state === "allowed") return true;
  if (silence) {
    prompter.log(`${silence}, so nothing is known about ${displayText(displayName)}.`);
    return false;
  }

  prompter.log(`${displayText(displayName)}'s settings run programs:`);
  const rare = entries.filter(({ isRare }) => isRare);
  if (rare.length > 0) prompter.log(RARE_FINDINGS_NOTE);
  for (const line of rare.flatMap(linesOf)) prompter.log(line);
  if (rare.length > 0) prompter.log("");
  for (const line of entries.filter(({ isRare }) => !isRare).flatMap(linesOf)) prompter.log(line);
  if (!prompter.isTTY) {
    prompter.log("Allow the folder in the app first.");
    return false;
  }
  if (!(await confirm("Allow this folder?", prompter))) return false;
  try {
    await approveFolder(folder, scan.fingerprint);
    return true;
  } catch (error) {
    if (!(error instanceof StaleFingerprintError)) throw error;
    prompter.log("The folder's settings changed while you were answering. Run the command again.");
    return false;
  }
}

/** Asks a question in the terminal. Returns true only if the answer is "y" or "yes". */
export async function confirm(question: string, prompter: Pick<Prompter, "ask">): Promise<boolean> {
  const answer = await prompter.ask(`${question} [y/N] `);
  return /^(y|yes)$/i.test(answer.trim());
}

/**
 * Formats an entry for the terminal. The repository wrote its texts, so escape sequences are shown as text: they could
 * delete a line and draw a harmless one. No line of a value may look like one of ours.
 */
function linesOf({ key, value, source, when, mark }: MarkedTrustEntry): string[] {
  const ending = `: ${value}`;
  const name = key.endsWith(ending) ? key.slice(0, -ending.length) : key;
  const shownName = escapeInvisibleChars(shorten(name)).replaceAll("\n", "\\u000A");
  const shownValue = escapeInvisibleChars(shorten(value)).replaceAll("\n", "\n      ");
  const head = `${mark ? `[${mark}] ` : ""}${shownName}`;
  return [`  ${head}  (${displayText(source)}, ${displayText(when)})`, `      ${shownValue}`];
}

function shorten(text: string): string {
  const rest = text.length - LONGEST_TEXT;
  return rest > 0 ? `${text.slice(0, LONGEST_TEXT)} ... (${rest} more characters)` : text;
}

/**
 * Has the server start an agent. Asks the user each time the server finds something new that the folder would run, at
 * most `MOST_QUESTIONS` times. False if the user refuses.
 */
export async function startWithTrustPrompt(
  call: () => Promise<unknown>,
  confirmTrust: (folder: string) => Promise<boolean>,
): Promise<boolean> {
  for (let questions = 0; ; questions++) {
    try {
      await call();
      return true;
    } catch (error) {
      const folder = untrustedFolderOf(error);
      if (folder === null || questions === MOST_QUESTIONS) throw error;
      if (!(await confirmTrust(folder))) return false;
    }
  }
}

function untrustedFolderOf(error: unknown): string | null {
  const cause = error instanceof ServerRpcError ? error.cause : null;
  if (typeof cause !== "object" || cause === null) return null;
  if (!("type" in cause && cause.type === "FOLDER_NOT_TRUSTED" && "folder" in cause)) return null;
  return typeof cause.folder === "string" && cause.folder ? cause.folder : null;
}

export function terminalPrompter(
  input: NodeJS.ReadableStream & { isTTY?: boolean },
  output: NodeJS.WritableStream,
): Prompter {
  return {
    isTTY: input.isTTY === true,
    ask: (question) => readAnswer(question, input, output),
    log: (line) => void output.write(`${line}\n`),
  };
}

/** Releases the terminal before it resolves, because the next program may want to read the keys itself. */
function readAnswer(
  question: string,
  input: NodeJS.ReadableStream,
  output: NodeJS.WritableStream,
): Promise<string> {
  return new Promise((resolve) => {
    const reader = createInterface({ input, output });
    let answer: string | null = null;
    reader.on("close", () => {
      // End the line, because after Ctrl-C or Ctrl-D the cursor is still behind the question.
      if (answer === null) output.write("\n");
      resolve(answer ?? "");
    });
    reader.question(question, (line) => {
      answer = line;
      reader.close();
    });
  });
}
