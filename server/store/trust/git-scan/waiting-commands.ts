import { join } from "node:path";
import { trustEntry } from "../entry.js";
import { readRegularFile } from "../regular-file.js";
import type { FolderTrustEntry } from "../types.js";
import { type WatchedFile, watchContent } from "../watched-file.js";

/** Matches the commands that `git rebase --exec` adds between the steps. */
const COMMAND = /^[ \t]*(?:x|exec)[ \t]+(\S.*)$/gm;

/** Finds the commands of an unfinished rebase. Git advises users to continue it, and then runs them. */
export async function findWaitingCommands(
  gitDir: string,
  shown: (path: string) => string,
): Promise<{ entries: FolderTrustEntry[]; watched: WatchedFile[] }> {
  const file = join(gitDir, "rebase-merge", "git-rebase-todo");
  const watched = [await watchContent(file)];
  const steps = await readRegularFile(file).then(String, () => "");
  const commands = [...steps.matchAll(COMMAND)].map(([, command = ""]) => command);
  if (commands.length === 0) return { entries: [], watched };
  const entry = trustEntry({
    group: "git-settings",
    key: "unfinished rebase",
    value: commands.join("\n"),
    source: shown(file),
    when: "runs when somebody continues it",
    isRare: true,
  });
  return { entries: [entry], watched };
}
