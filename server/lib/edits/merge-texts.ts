import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { withoutRepoSelectors } from "../git-environment.js";
import { runProcess } from "../process/run-process.js";

export interface Versions {
  /** The base with one side's changes. */
  local: string;
  base: string;
  /** The base with the changes that others made in the meantime. */
  incoming: string;
}

const MAX_BYTES = 32 * 1024 * 1024;
/** Git's exit code is the number of conflicts, or a higher number if it failed. */
const MAX_CLASHES = 127;

/**
 * Merges two changed versions of a text line by line. Null if both changed the same lines. Git also reports a conflict
 * if both only added something at the same position, such as at the end of a list of notes. With `keepsAdditions`, both
 * additions stay, with the incoming one first.
 */
export async function mergeTexts(
  versions: Versions,
  { keepsAdditions = false } = {},
): Promise<string | null> {
  const folder = await mkdtemp(join(tmpdir(), "plenara-merge-"));
  try {
    await Promise.all(Object.entries(versions).map(([name, text]) => writeFile(join(folder, name), text)));
    const markers = markersBeside(versions);
    const args = ["merge-file", "-p", "--diff3", `--marker-size=${markers}`, "local", "base", "incoming"];
    const env = { ...withoutRepoSelectors(process.env), LC_ALL: "C" };
    const { code, stdout } = await runProcess("git", args, { cwd: folder, env, maxBytes: MAX_BYTES });
    if (code === 0) return stdout;
    return keepsAdditions && code > 0 && code <= MAX_CLASHES ? withAdditions(stdout, markers) : null;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/**
 * Merges a text that was typed into a field. Such a text never has CRLF, so the result gets the line ends of the stored
 * text. Null if both sides changed the same lines.
 */
export async function mergeTyped({ local, base, incoming }: Versions): Promise<string | null> {
  const [typed, began, stored] = [plain(local), plain(base), plain(incoming)];
  const merged = stored === began || stored === typed ? typed : await mergeLines(typed, began, stored);
  return merged !== null && /^[^\n]*\r\n/.test(incoming) ? merged.replaceAll("\n", "\r\n") : merged;
}

const plain = (text: string) => text.replaceAll("\r\n", "\n");

/**
 * Merges texts whose last line may lack a line end. Null if they can't be merged. Adds the line end first, otherwise
 * that line would count as changed once another line follows it.
 */
async function mergeLines(typed: string, began: string, stored: string): Promise<string | null> {
  const whole = (text: string) => (text === "" || text.endsWith("\n") ? text : `${text}\n`);
  const versions = { local: whole(typed), base: whole(began), incoming: whole(stored) };
  const merged = await mergeTexts(versions, { keepsAdditions: true });
  const isEnded = typed.endsWith("\n") || stored.endsWith("\n");
  return merged === null || isEnded ? merged : merged.replace(/\n$/, "");
}

/**
 * The length of git's conflict markers. They must be longer than any similar row in the texts, such as the "======="
 * that can underline a heading in Markdown.
 */
function markersBeside(versions: Versions): number {
  const rows = Object.values(versions).flatMap((text) => text.match(/[<|=>]{7,}/g) ?? []);
  return rows.reduce((longest, { length }) => Math.max(longest, length), 6) + 1;
}

/**
 * Replaces git's conflict markers with the additions of both sides. Null if both sides changed or removed the same
 * lines of the base.
 */
function withAdditions(text: string, size: number): string | null {
  const [ours, middle, theirs, end] = ["<", "|", "=", ">"].map((sign) => sign.repeat(size));
  const kept: string[] = [];
  let local: string[] = [];
  let begin = 0;
  let part: string | undefined = end;
  for (const line of text.split(/(?<=\n)/)) {
    const marker = [ours, middle, theirs, end].find((each) => each && line.startsWith(each));
    if (marker) part = marker;
    else if (part === middle) return null;
    else if (part === ours) local.push(line);
    else kept.push(line);
    if (marker === ours) begin = kept.length;
    if (marker === end) {
      // Don't add the same text twice. If it is saved again, for example after a lost response, the addition is already
      // there.
      const isThere = `\n${kept.slice(begin).join("")}`.includes(`\n${local.join("")}`);
      if (!isThere) kept.push(...local);
      local = [];
    }
  }
  return kept.join("");
}
