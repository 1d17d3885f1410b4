/*
 * Works out what the old tool left in a repository and sorts it into what can be removed and what
 * a person has to handle. Settings, CLAUDE.md, rule files, the folders above and the tool's own
 * folder are read in turn, and nothing is written. The resulting plan drives the removal, which
 * stops if the plan names files that would be lost. The helpers for rule files and parent folders
 * are exported for use outside the plan.
 */
import { readdir, readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join, relative } from "node:path";
import { counted } from "../../../common/counted.js";
import { isFolder } from "../../lib/file-there.js";
import { isSkerrowRule, mentionsSkerrow, skerrowSectionLines, stripSkerrowHooks } from "./skerrow-texts.js";

/** What the retired memory tool Skerrow left in a repository. */
export interface SkerrowRemovalPlan {
  /** Whether the tool's folder exists, and has to be deleted. */
  deleteSkerrow: boolean;
  hooksToRemove: number;
  editClaudeMd: boolean;
  rulesToDelete: string[];
  /** What the user has to check by hand. */
  leftAlone: string[];
  /** Files in the tool's folder that would be lost with it, because they aren't migrated. */
  unmigratedFiles: string[];
}

export const SETTINGS = ".claude/settings.json";
export const RULES = ".claude/rules";

/**
 * Must match the names that `extractSkerrowDir` reads. A name listed just here would count as
 * migrated and be deleted without having been sent.
 */
const MIGRATED = ["voxbury.md", "buglog.json", "memory.md"];
const OWN_FILES = [
  "SKERROW.md",
  "anatomy.md",
  "config.json",
  "cron-manifest.json",
  "cron-state.json",
  "daemon.log",
  "designqc-report.json",
  "identity.md",
  "reframe-frameworks.md",
  "suggestions.json",
  "token-ledger.json",
  ".DS_Store",
];
const OWN_FOLDERS = ["hooks", "designqc-captures"];
/**
 * Needs a part between "conflict." and the ending: "buglog.conflict.2.json" matches, but
 * "buglog.conflict.json" doesn't and is reported as unmigrated.
 */
const OWN_COPY = /^(?:voxbury|buglog|memory)\.conflict\..*\.(?:md|json)$/;

const readText = (path: string) => readFile(path, "utf8").catch(() => null);

/** Checks what has to be removed, and changes nothing. */
export async function buildPlan(repoPath: string): Promise<SkerrowRemovalPlan> {
  const leftAlone: string[] = [];
  const settings = await readText(join(repoPath, SETTINGS));
  // Null means either no settings file or one that can't be parsed. The next check tells them
  // apart, because just the second needs the user.
  const stripped = settings === null ? null : stripSkerrowHooks(settings);
  if (settings !== null && !stripped) leftAlone.push(`${SETTINGS} (unreadable JSON)`);

  const section = skerrowSectionLines((await readText(join(repoPath, "CLAUDE.md"))) ?? "");
  if (section.unsafe) leftAlone.push(`CLAUDE.md (${section.unsafe})`);

  const rulesToDelete: string[] = [];
  for (const name of await ruleFiles(repoPath)) {
    const path = `${RULES}/${name}`;
    const text = (await readText(join(repoPath, path))) ?? "";
    // A rule file is deleted whole or not at all. One that mixes the tool's rules with others
    // stays for the user to edit.
    if (isSkerrowRule(text)) rulesToDelete.push(path);
    else if (mentionsSkerrow(text)) leftAlone.push(`${path} (mixed rules, not only Skerrow)`);
  }
  // These settings lie outside the repository, so their hooks are reported but not counted in
  // `hooksToRemove`.
  for (const folder of ancestorsOf(repoPath, homedir(), 6)) {
    const path = join(folder, SETTINGS);
    const hooks = stripSkerrowHooks((await readText(path)) ?? "")?.removed ?? 0;
    if (hooks > 0) {
      const words = `${counted(hooks, "Skerrow hook")} registered above this project`;
      leftAlone.push(`${path} (${words}, firing for every repo beneath it — edit by hand)`);
    }
  }
  const unmigratedFiles = (await unmigratedSkerrowFiles(join(repoPath, ".skerrow"))).map(
    (file) => `.skerrow/${file}`,
  );
  // Listed here for the user to read, and in `unmigratedFiles` for `removeSkerrow` to refuse on.
  for (const file of unmigratedFiles)
    leftAlone.push(`${file} (not migrated and not Skerrow's own; move it out of .skerrow before removal)`);
  const deleteSkerrow = await isFolder(join(repoPath, ".skerrow"));
  return {
    deleteSkerrow,
    hooksToRemove: stripped?.removed ?? 0,
    editClaudeMd: section.removed,
    rulesToDelete,
    leftAlone,
    unmigratedFiles,
  };
}

/**
 * Ignores `leftAlone`, so a plan that holds just manual work counts as nothing to do.
 */
export const isNothingToDo = (plan: SkerrowRemovalPlan) =>
  !plan.deleteSkerrow && plan.hooksToRemove === 0 && !plan.editClaudeMd && plan.rulesToDelete.length === 0;

/**
 * Looks at the top level of the rules folder alone. A missing folder gives an empty list.
 */
export async function ruleFiles(repoPath: string): Promise<string[]> {
  const entries = await readdir(join(repoPath, RULES), { withFileTypes: true }).catch(() => []);
  return entries
    .flatMap((entry) => (entry.isFile() && entry.name.endsWith(".md") ? [entry.name] : []))
    .sort();
}

/** Returns the files that are neither migrated nor made by the tool, as paths in its folder. */
export async function unmigratedSkerrowFiles(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true, recursive: true }).catch(() => []);
  return entries
    .filter((entry) => !entry.isDirectory())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)).replaceAll("\\", "/"))
    .filter((path) => {
      const [top = "", ...below] = path.split("/");
      // Below the top level, just the first folder counts: "hooks/a.js" belongs to the tool, while
      // "notes/voxbury.md" is reported although the migration knows that file name.
      if (below.length > 0) return !OWN_FOLDERS.includes(top);
      return !MIGRATED.includes(top) && !OWN_FILES.includes(top) && !OWN_COPY.test(top);
    })
    .sort();
}

/** Returns up to `most` folders above a folder, starting with its parent. Stops before the home folder. */
export function ancestorsOf(folder: string, home: string, most: number): string[] {
  const found: string[] = [];
  // Ends at the root, which is its own parent and isn't included. For `/home/u/Sites/app` with the
  // home `/home/u`, the result is `/home/u/Sites`.
  for (let at = dirname(folder); found.length < most && at !== dirname(at); at = dirname(at)) {
    if (at === home) break;
    found.push(at);
  }
  return found;
}
