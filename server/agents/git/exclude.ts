import { mkdir, readdir, readFile, realpath, rename } from "node:fs/promises";
import { dirname, join, parse } from "node:path";
import { BLUEPRINTS_SUBDIR } from "../../../common/lab/files.js";
import { replaceFile, replaceForeignFile } from "../../lib/atomic-write.js";
import { isMissing } from "../../lib/file-error.js";
import { entryExists } from "../../lib/file-there.js";
import { isInside } from "../../lib/paths-inside.js";
import { readPinnedFile } from "../../lib/pinned-file.js";
import { getBundledSkillsDir } from "../../store/paths.js";
import { isFolderTrusted } from "../../store/trust/folder-trust.js";
import { resolveGitEntry } from "../../store/trust/git-scan/git-folders.js";
import { gitRead, gitRun, withRepoLock } from "./run-git.js";
import { gitRunPastLock } from "./run-past-lock.js";

const SKILLS = ".claude/skills/";
/** Ends the names of copies that are not in their place yet. */
export const HALF_MADE = ".part";
export const HOOK_FILE = ".claude/settings.local.json";

/**
 * Keeps what a session start puts into a folder out of git's sight: seen as somebody's changes, it would be
 * committed, and would keep a finished worktree from being removed. Call it whenever hooks are installed, best
 * after the folder passed the trust gate, whose scan it then shares. Never fails.
 */
export async function hideSessionFiles(folder: string): Promise<void> {
  try {
    const git = await resolveGitEntry(folder);
    if (!git) return;
    const isLinkedWorktree = git.gitDir !== git.commonDir;
    const skills = isLinkedWorktree ? await shippedSkills() : { add: [] };
    await changeExcludeFile(folder, { ...skills, add: [...skills.add, HOOK_FILE] });
    // Exclusion does not count for a file that the repository itself holds. Git refuses for any other.
    if (isLinkedWorktree) await gitRead(folder, ["update-index", "--skip-worktree", "--", HOOK_FILE]);
  } catch {
    // The session works without.
  }
}

/** Any other skill is somebody's work. All of them were hidden once, in every checkout of a repository. */
async function shippedSkills(): Promise<ExcludeChange> {
  return { add: [...(await shippedSkillFolders()), `${SKILLS}*${HALF_MADE}/`], drop: SKILLS };
}

/** The places in a worktree of the skills that ship with the app. */
export async function shippedSkillFolders(): Promise<string[]> {
  const bundled = getBundledSkillsDir();
  const names = (await readdir(bundled).catch(() => [])).sort();
  const areSkills = await Promise.all(names.map((name) => entryExists(join(bundled, name, "SKILL.md"))));
  return names.filter((_, index) => areSkills[index]).map((name) => `${SKILLS}${name}/`);
}

/**
 * Runs a task while a worktree has the repository's own version of the hook file. A merge that changes this file
 * is refused otherwise: git takes the hooks for somebody's open edit. The agent gets them back in any case.
 */
export async function withoutHookFile<T>(worktree: string, task: () => Promise<T>): Promise<T> {
  const file = join(worktree, HOOK_FILE);
  const aside = `${file}.aside`;
  const hide = (flag: string) => gitRead(worktree, ["update-index", flag, "--", HOOK_FILE]);
  await rename(file, aside);
  try {
    await hide("--no-skip-worktree");
    await gitRun(worktree, ["checkout", "HEAD", "--", HOOK_FILE], { check: true });
    return await task();
  } finally {
    await rename(aside, file);
    await hide("--skip-worktree");
  }
}

const IGNORE_FILE = ".gitignore";
const MAX_IGNORE_BYTES = 1024 * 1024;

/**
 * Keeps git from seeing the copies of Labs that a worktree is about to get, given by their paths in it. The exclude
 * file won't do: all checkouts share it, and in the user's own the same files may wait to be committed. Of a file that
 * the repository holds, git overlooks what becomes of it in this worktree.
 */
export async function hideLabCopies(worktree: string, files: readonly string[]): Promise<void> {
  const folders = [...new Set(files.map((file) => dirname(file)))];
  const paths = [...files, ...folders.map((folder) => join(folder, IGNORE_FILE))];
  // In a new worktree only what the repository holds is there. Mostly that is nothing, and git need not be asked.
  const areThere = await Promise.all(paths.map((path) => entryExists(join(worktree, path))));
  const present = paths.filter((_, index) => areThere[index]);
  if (present.length > 0) await overlookChanges(worktree, present);
  for (const folder of folders) {
    const names = files.filter((file) => dirname(file) === folder).map((file) => `/${parse(file).name}.*`);
    await addIgnoreLines(join(worktree, folder, IGNORE_FILE), [`/${IGNORE_FILE}*`, ...new Set(names)]);
  }
}

async function overlookChanges(worktree: string, paths: readonly string[]): Promise<void> {
  const listing = ["--literal-pathspecs", "ls-files", "-z", "--", ...paths];
  const { stdout } = await gitRead(worktree, listing, { check: true });
  const held = stdout.split("\0").filter(Boolean);
  if (held.length === 0) return;
  await gitRead(worktree, ["update-index", "--skip-worktree", "--", ...held], { check: true });
}

async function addIgnoreLines(path: string, lines: readonly string[]): Promise<void> {
  const text = await readPinnedFile(path, MAX_IGNORE_BYTES).then(String, () => "");
  const lineEnd = text === "" || text.endsWith("\n") ? "" : "\n";
  await replaceFile(path, `${text}${lineEnd}${lines.join("\n")}\n`, { mode: 0o644 });
}

/**
 * Puts the repository's own Lab files back in the place of hidden copies, and gives whether it did. Git refuses to
 * merge a newer Lab over a copy, and would refuse an agent that merges by hand as well.
 */
export async function giveLabFilesBack(worktree: string): Promise<boolean> {
  const labFiles = `:(glob)**/${BLUEPRINTS_SUBDIR}/*`;
  const { stdout } = await gitRead(worktree, ["ls-files", "-v", "-z", "--", labFiles]);
  const hidden = stdout
    .split("\0")
    .filter((line) => line.startsWith("S "))
    .map((line) => line.slice(2));
  if (hidden.length === 0) return false;
  // In this order nobody ever sees a copy as a change, wherever it is cut off.
  const restore = ["--literal-pathspecs", "checkout", "--ignore-skip-worktree-bits", "HEAD", "--", ...hidden];
  const { code } = await gitRunPastLock(worktree, restore);
  if (code !== 0) return false;
  return (await gitRunPastLock(worktree, ["update-index", "--no-skip-worktree", "--", ...hidden])).code === 0;
}

/** Adds lines to the exclude file that all checkouts of a folder's repository share. */
export function addExcludeEntries(folder: string, entries: readonly string[]): Promise<void> {
  return changeExcludeFile(folder, { add: entries });
}

interface ExcludeChange {
  add: readonly string[];
  drop?: string;
}

async function changeExcludeFile(folder: string, change: ExcludeChange): Promise<void> {
  const git = await resolveGitEntry(folder);
  if (!git) return;
  const file = join(git.commonDir, "info", "exclude");
  // A link there was asked about like everything else that git would write through.
  const folderOfFile = await realpath(dirname(file)).catch(() => dirname(file));
  const target = await realpath(file).catch(() => join(folderOfFile, "exclude"));
  if (!isInside(target, git.commonDir) && !(await isFolderTrusted(folder, "git"))) return;
  const nextText = async () => {
    const text = await readFile(file, "utf8").catch((error) => {
      if (isMissing(error)) return "";
      throw error;
    });
    const next = withChange(text, change);
    return next === text ? null : next;
  };
  // It holds all of it since the first card, and the queue may be long: a large worktree takes seconds.
  if ((await nextText()) === null) return;
  await withRepoLock(folder, async () => {
    const text = await nextText();
    if (text === null) return;
    await mkdir(dirname(file), { recursive: true });
    await replaceForeignFile(file, text, 0o644);
  });
}

function withChange(text: string, { add, drop }: ExcludeChange): string {
  const lines = text.split("\n").filter((line) => line.replace(/\r$/, "") !== drop);
  const kept = lines.join("\n");
  const missing = add.filter((entry) => !lines.includes(entry) && !lines.includes(`${entry}\r`));
  if (missing.length === 0) return kept;
  const lineEnd = kept === "" || kept.endsWith("\n") ? "" : "\n";
  return `${kept}${lineEnd}${missing.join("\n")}\n`;
}
