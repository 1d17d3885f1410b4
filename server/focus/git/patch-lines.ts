import { unquoteGitPath } from "../../../common/git-path.js";

/** A line from the new version of a file in a patch. */
export interface PatchLine {
  path: string;
  line: number;
  isAdded: boolean;
  text: string;
}

/** Calls `take` for each line of the new versions in a git patch. The patch must use the prefixes "a/" and "b/". */
export function readPatch(patch: string, take: (line: PatchLine) => void): void {
  let path: string | null = null;
  let line = 0;
  let left = { old: 0, new: 0 };
  for (const text of patch.split("\n")) {
    if (left.old > 0 || left.new > 0) {
      const isAdded = text.startsWith("+");
      if (text.startsWith("-")) left.old--;
      // Skip lines with a backslash, which are notes from git. Don't expect a leading space, because empty lines may
      // have none, depending on the user's settings.
      else if (!text.startsWith("\\")) {
        if (path !== null) take({ path, line, isAdded, text: text.slice(1) });
        line++;
        left = { old: left.old - (isAdded ? 0 : 1), new: left.new - 1 };
      }
      continue;
    }
    if (text.startsWith("+++ ")) path = pathOf(text.slice(4));
    const hunk = /^@@ -\d+(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/.exec(text);
    if (!hunk) continue;
    line = Number(hunk[2]);
    left = { old: Number(hunk[1] ?? 1), new: Number(hunk[3] ?? 1) };
  }
}

/** Returns the path from a "+++" line; null for a deleted file. Git adds a tab after names with spaces. */
function pathOf(name: string): string | null {
  const path = unquoteGitPath(name.replace(/\t$/, ""));
  return path === "/dev/null" ? null : path.replace(/^b\//, "");
}
