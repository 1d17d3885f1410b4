import { join } from "node:path";
import { trustEntry } from "../entry.js";
import { readRegularFile } from "../regular-file.js";
import type { FolderTrustEntry } from "../types.js";
import { type WatchedFile, watchContent } from "../watched-file.js";

/** What `git rebase --exec` leaves for later. */
const COMMAND = /^[ \t]*(?:x|exec)[ \t]+(\S.*)$/gm;

/**
 * Finds the commands of a rebase that somebody has left unfinished. Git advises everybody who looks at its state to
 * continue, and then runs them.
 */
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
