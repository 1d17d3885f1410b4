import { realpath } from "node:fs/promises";
import { relative, sep } from "node:path";
import { gitRead } from "../../agents/git/run-git.js";

/** One letter for a changed file: untracked, conflicted, modified, added, deleted or renamed. */
export type StatusLetter = "U" | "C" | "M" | "A" | "D" | "R";

const CONFLICTS = new Set(["DD", "AU", "UD", "UA", "DU", "AA", "UU"]);
const LETTERS: Record<string, StatusLetter> = { M: "M", T: "M", A: "A", C: "A", D: "D", R: "R" };

const underWay = new Map<string, Promise<ReadonlyMap<string, StatusLetter> | null>>();

/** Null outside a repository. One run of git serves all that ask while it is under way. */
export function gitStatusLetters(realRoot: string): Promise<ReadonlyMap<string, StatusLetter> | null> {
  const current = underWay.get(realRoot);
  if (current) return current;
  const run = readLetters(realRoot).finally(() => underWay.delete(realRoot));
  underWay.set(realRoot, run);
  return run;
}

async function readLetters(realRoot: string): Promise<ReadonlyMap<string, StatusLetter> | null> {
  const top = await gitRead(realRoot, ["rev-parse", "--show-toplevel"], { timeoutMs: 5_000 });
  const realTop = top.code === 0 && (await realpath(top.stdout.replace(/\n$/, "")).catch(() => null));
  if (!realTop) return null;
  const args = ["status", "--porcelain=v1", "-z", "--untracked-files=all", "--renames"];
  const status = await gitRead(realRoot, args, { timeoutMs: 15_000 });
  if (status.code !== 0) return null;
  const prefix = relative(realTop, realRoot).split(sep).join("/");
  return lettersBelow(prefix && `${prefix}/`, status.stdout);
}

export function lettersBelow(prefix: string, output: string): ReadonlyMap<string, StatusLetter> {
  const letters = new Map<string, StatusLetter>();
  const records = output.split("\0");
  for (let at = 0; at < records.length; at++) {
    const record = records[at] ?? "";
    if (record.length < 4) continue;
    const state = record.slice(0, 2);
    // Behind a renamed or copied file stands where it came from.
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
