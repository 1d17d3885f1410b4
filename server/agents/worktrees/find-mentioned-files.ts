import { stat } from "node:fs/promises";
import { relative, resolve } from "node:path";
import { isInside } from "../../lib/paths-inside.js";
import { type ConversationEntry, userWords, wordsOf } from "../conversation/entry.js";
import { newestConversation } from "../conversation/find-conversation.js";
import { lastEntries } from "../conversation/read-entries.js";
import { mainCheckoutOf } from "../git/main-checkout.js";
import { isSameFile } from "../git/same-file.js";
import { cardFolderOf } from "../git/worktree-path.js";

/**
 * Returns the files in a worktree that its agent mentioned in an answer. The path of a folder, such as an app for
 * macOS, ends with "/".
 */
export async function findMentionedFiles(worktree: string): Promise<string[]> {
  // If the card has several repositories, its agent works in the folder around their worktrees.
  const workspace = (await cardFolderOf(worktree)) ?? worktree;
  const conversation = await newestConversation(workspace);
  const entries = conversation ? await lastEntries(conversation.path).catch(() => []) : [];
  const words = answersIn(entries).flatMap((answer) => answer.split(/[\s`'"()<>[\]*]+/));
  // Cut off what follows a file's ending, such as a dash, because it belongs to the sentence.
  const names = words.flatMap((word) => /^.*\.\w+/.exec(word) ?? []);
  const mentioned: string[] = [];
  for (const path of new Set(names.map((name) => resolve(workspace, name)))) {
    const found = isInside(path, worktree) && path !== worktree && (await stat(path).catch(() => null));
    if (!found) continue;
    // Leave out files that are the same in the project's folder. Agents copy settings from there, and mention them.
    const original = await mainCheckoutOf(path);
    if (original !== null && (await isSameFile(path, original))) continue;
    mentioned.push(relative(worktree, path) + (found.isDirectory() ? "/" : ""));
  }
  return mentioned;
}

/**
 * The agent's last message before each message of the user, and its last one of all. Its other messages only comment on
 * its work.
 */
function answersIn(entries: readonly ConversationEntry[]): string[] {
  const answers: string[] = [];
  let last = "";
  for (const entry of entries) {
    if (entry.speaker === "assistant") last = wordsOf(entry) || last;
    else if (userWords(entry) !== null) answers.push(last);
  }
  return [...answers, last];
}
