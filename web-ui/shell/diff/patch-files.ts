import { unquoteGitPath } from "../../../common/git-path.js";
import type { LineChange } from "./line-changes.js";

/** Two versions of a text, either complete or only the parts that a patch contains. */
export interface ComparedText {
  before: readonly string[];
  after: readonly string[];
  changes: readonly LineChange[];
  /** The parts of the file that the patch contains. Missing for complete texts. */
  stretches?: readonly Stretch[];
}

/** Consecutive lines of the file that the patch contains. */
interface Stretch {
  /** The index of the first line in `after`. */
  at: number;
  /** The number of that line in the new file. */
  line: number;
}

export interface PatchFile {
  path: string;
  /** What the lines don't show, such as "new" or "renamed from a.txt". */
  notes: readonly string[];
  insertions: number;
  deletions: number;
  text: ComparedText;
  /** This file's part of the patch. */
  source: string;
}

const START = "diff --git ";

/**
 * Returns the files of a git patch, whose prefixes must be "a/" and "b/". Reuses the objects of files that haven't
 * changed since `last`.
 */
export function patchFiles(patch: string, last: readonly PatchFile[] = []): PatchFile[] {
  const known = new Map(last.map((file) => [file.source, file]));
  return sourcesOf(patch).map((source) => known.get(source) ?? readFile(source));
}

function sourcesOf(patch: string): string[] {
  const sources: string[] = [];
  let from = patch.startsWith(START) ? 0 : patch.indexOf(`\n${START}`) + 1;
  while (patch.startsWith(START, from)) {
    const next = patch.indexOf(`\n${START}`, from) + 1;
    sources.push(patch.slice(from, next || undefined));
    from = next || patch.length;
  }
  return sources;
}

function readFile(source: string): PatchFile {
  const lines = source.split("\n");
  if (lines.at(-1) === "") lines.pop();
  const start = lines.findIndex((line) => line.startsWith("@@ "));
  const head = lines.slice(0, start < 0 ? undefined : start);
  const text = readHunks(start < 0 ? [] : lines.slice(start));
  const sum = (from: "fromA" | "fromB", to: "toA" | "toB") =>
    text.changes.reduce((total, change) => total + change[to] - change[from], 0);
  return {
    path: pathOf(head),
    notes: notesOf(head),
    insertions: sum("fromB", "toB"),
    deletions: sum("fromA", "toA"),
    text,
    source,
  };
}

/** The start of a header line, and the function that turns the rest of that line into a note. */
const NOTES: readonly [begin: string, note: (rest: string) => string | null][] = [
  ["new file mode", () => "new"],
  ["deleted file mode", () => "deleted"],
  ["rename from ", (name) => `renamed from ${unquoteGitPath(name)}`],
  ["copy from ", (name) => `copied from ${unquoteGitPath(name)}`],
  ["new mode ", (mode) => (mode === "100755" ? "made executable" : "no longer executable")],
  ["Binary files ", () => "binary"],
  ["GIT binary patch", () => "binary"],
];

function notesOf(head: readonly string[]): string[] {
  return head.flatMap((line) => {
    const found = NOTES.find(([begin]) => line.startsWith(begin));
    return found?.[1](line.slice(found[0].length)) ?? [];
  });
}

function pathOf(head: readonly string[]): string {
  const rest = (begin: string) => {
    const line = head.find((each) => each.startsWith(begin));
    // Git writes a tab after a name that contains spaces.
    return line && unquoteGitPath(line.slice(begin.length).replace(/\t$/, ""));
  };
  const named = [rest("+++ "), rest("--- ")].find((name) => name && name !== "/dev/null");
  if (named) return named.slice(2);
  const [first = ""] = head;
  // A file without changed lines is only named in the first line of its header. The name is there twice, unless the
  // file was renamed.
  const names = first.slice(START.length);
  return rest("rename to ") ?? rest("copy to ") ?? unquoteGitPath(names.slice(0, names.length / 2)).slice(2);
}

function readHunks(lines: readonly string[]): ComparedText {
  const before: string[] = [];
  const after: string[] = [];
  const changes: LineChange[] = [];
  const stretches: Stretch[] = [];
  let [oldLeft, newLeft] = [0, 0];
  let change: LineChange | null = null;
  for (const line of lines) {
    if (oldLeft <= 0 && newLeft <= 0) {
      const hunk = /^@@ -\d+(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/.exec(line);
      if (!hunk) continue;
      oldLeft = Number(hunk[1] ?? 1);
      newLeft = Number(hunk[3] ?? 1);
      // For an empty range, git gives the number of the line before it, so add 1.
      stretches.push({ at: after.length, line: Number(hunk[2]) + (newLeft === 0 ? 1 : 0) });
      change = null;
      continue;
    }
    // Skip git's own remarks, such as "\ No newline at end of file".
    if (line.startsWith("\\")) continue;
    const isOld = !line.startsWith("+");
    const isNew = !line.startsWith("-");
    if (isOld && isNew) change = null;
    else if (!change) {
      change = { fromA: before.length, toA: before.length, fromB: after.length, toB: after.length };
      changes.push(change);
    }
    const text = line.slice(1, line.endsWith("\r") ? -1 : undefined);
    if (isOld) {
      before.push(text);
      oldLeft -= 1;
    }
    if (isNew) {
      after.push(text);
      newLeft -= 1;
    }
    if (change) {
      change.toA = before.length;
      change.toB = after.length;
    }
  }
  return { before, after, changes, stretches };
}

/** Returns how many lines of the file a patch leaves out before each of its stretches. */
export function leftOut({ stretches = [] }: ComparedText): { at: number; lines: number }[] {
  let next = { at: 0, line: 1 };
  return stretches.flatMap((stretch) => {
    const { at, line } = stretch;
    const lines = line - next.line - (at - next.at);
    next = stretch;
    return lines > 0 ? [{ at, lines }] : [];
  });
}
