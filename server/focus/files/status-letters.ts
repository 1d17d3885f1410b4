import { realpath } from "node:fs/promises";
import { relative, sep } from "node:path";
import { gitRead } from "../../agents/git/run-git.js";
import { threadSlices } from "../../agents/git/thread-time.js";
import { SharedRuns } from "../../lib/shared-runs.js";

/** Untracked, conflicted, modified, added, deleted or renamed. */
export type StatusLetter = "U" | "C" | "M" | "A" | "D" | "R";

/** After this many records, checks whether it is time to let other requests run. There can be tens of thousands. */
const RECORDS_AT_ONCE = 1_000;
const CONFLICTS = new Set(["DD", "AU", "UD", "UA", "DU", "AA", "UU"]);
const LETTERS: Record<string, StatusLetter> = { M: "M", T: "M", A: "A", C: "A", D: "D", R: "R" };

type Letters = ReadonlyMap<string, StatusLetter>;

const runs = new SharedRuns<Letters | null>();

/**
 * Returns the changed files with their letters; null outside a repository, or if git fails. All open folders of the
 * file tree ask at once, so they share one run of git.
 */
export function gitStatusLetters(realRoot: string): Promise<Letters | null> {
  return runs.ask(realRoot, () => readLetters(realRoot));
}

async function readLetters(realRoot: string): Promise<Letters | null> {
  const top = await gitRead(realRoot, ["rev-parse", "--show-toplevel"], { timeoutMs: 5_000 });
  const realTop = top.code === 0 && (await realpath(top.stdout.replace(/\n$/, "")).catch(() => null));
  if (!realTop) return null;
  const args = ["status", "--porcelain=v1", "-z", "--untracked-files=all", "--renames"];
  const status = await gitRead(realRoot, args, { timeoutMs: 15_000 });
  if (status.code !== 0) return null;
  const prefix = relative(realTop, realRoot).split(sep).join("/");
  return lettersBelow(prefix && `${prefix}/`, status.stdout);
}

async function lettersBelow(prefix: string, output: string): Promise<Letters> {
  const letters = new Map<string, StatusLetter>();
  const records = output.split("\0");
  const slice = threadSlices();
  for (let at = 0; at < records.length; at++) {
    if (at % RECORDS_AT_ONCE === 0 && slice.isOver()) await slice.next();
    const record = records[at] ?? "";
    if (record.length < 4) continue;
    const state = record.slice(0, 2);
    // Skip the old path, which git prints after a renamed or copied file.
    if (/[RC]/.test(state)) at++;
    const path = record.slice(3);
    const letter = letterOf(state);
    if (letter && path.startsWith(prefix)) letters.set(path.slice(prefix.length), letter);
  }
  return letters;
}

function letterOf(state: string): StatusLetter | undefined {
  if (state === "??") return "U";
  if (CONFLICTS.has(state)) return "C";
  const [index = "", tree = ""] = state;
  return LETTERS[tree === " " ? index : tree];
}
