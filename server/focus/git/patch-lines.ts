import { unquoteGitPath } from "../../../common/git-path.js";

/** A line of a file's new version, as a patch shows it. */
export interface PatchLine {
  path: string;
  line: number;
  isAdded: boolean;
  text: string;
}

/** Gives each line of the new versions that a patch of git shows. Its prefixes have to be "a/" and "b/". */
export function readPatch(patch: string, take: (line: PatchLine) => void): void {
  let path: string | null = null;
  let line = 0;
  let left = { old: 0, new: 0 };
  for (const text of patch.split("\n")) {
    if (left.old > 0 || left.new > 0) {
      const isAdded = text.startsWith("+");
      if (text.startsWith("-")) left.old--;
      // Behind a backslash git remarks something. An empty line may lack its blank, if the user likes it so.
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

/** Git writes a tab behind a name that holds blanks. */
function pathOf(name: string): string | null {
  const path = unquoteGitPath(name.replace(/\t$/, ""));
  return path === "/dev/null" ? null : path.replace(/^b\//, "");
}
