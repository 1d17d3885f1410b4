/*
 * Carries out the removal of the old tool in one repository, in an order that deletes nothing
 * until the knowledge is stored elsewhere. A plan is made first, then come migration, a check of
 * the team's memory and a backup, and a failure in any of these returns a reason with the files
 * still in place. After that the settings, CLAUDE.md, rules and the tool's folder are changed, and
 * the sync is turned off last. One result object is filled along the way.
 */
import { mkdir, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { replaceForeignFile } from "../../lib/atomic-write.js";
import { isMissing } from "../../lib/file-error.js";
import { errorMessage } from "../../lib/log.js";
import { getSkerrowBackupDir } from "../../store/paths.js";
import {
  buildPlan,
  isNothingToDo,
  RULES,
  ruleFiles,
  SETTINGS,
  type SkerrowRemovalPlan,
} from "./removal-plan.js";
import { skerrowSectionLines, stripSkerrowHooks } from "./skerrow-texts.js";

export interface LocalRemoval {
  plan: SkerrowRemovalPlan;
  applied: boolean;
  nothingToDo: boolean;
  /** Why nothing was removed, or what failed after the removal. Null if nothing went wrong. */
  reason: string | null;
  backupDir: string | null;
  migratedSnippets: number | null;
  refusedSnippets: number;
  leftAlone: string[];
}

interface RemovalSteps {
  repoPath: string;
  slug: string;
  apply: boolean;
  now?: Date;
  /** Sends the tool's knowledge to the team's memory. */
  migrate(): Promise<{ snippets: number; refused: number }>;
  /** Returns how many entries the team's memory has about the project. */
  verify(): Promise<{ snippets: number }>;
  setSyncSkerrowOff(): Promise<void>;
}

/**
 * Removes the old memory tool from a repository. First sends its knowledge to the team's memory and makes a backup, so
 * that nothing gets lost.
 */
export async function removeSkerrow(steps: RemovalSteps): Promise<LocalRemoval> {
  const { repoPath, slug, apply, now = new Date() } = steps;
  const plan = await buildPlan(repoPath);
  const result: LocalRemoval = {
    plan,
    applied: false,
    nothingToDo: isNothingToDo(plan),
    reason: null,
    backupDir: null,
    migratedSnippets: null,
    refusedSnippets: 0,
    leftAlone: plan.leftAlone,
  };
  if (!apply || result.nothingToDo) return result;
  // Copies `result` at the moment of the refusal. A refusal after the migration therefore still
  // tells how many snippets were sent, while `applied` stays false.
  const refuse = (reason: string): LocalRemoval => ({ ...result, reason });

  // Checked before the migration, so that a refusal for this reason has sent nothing yet.
  if (plan.unmigratedFiles.length > 0) {
    const files = plan.unmigratedFiles.join(", ");
    return refuse(
      `.skerrow holds files the migration does not carry, so nothing was removed: ${files}. Move them out of .skerrow, then run the removal again.`,
    );
  }
  try {
    const { snippets, refused } = await steps.migrate();
    result.migratedSnippets = snippets;
    result.refusedSnippets = refused;
  } catch (error) {
    return refuse(`Migration failed, so nothing was removed: ${errorMessage(error)}`);
  }
  try {
    const { snippets } = await steps.verify();
    if (snippets === 0)
      return refuse(
        "The migration reported success but the corpus holds nothing for this project, so nothing was removed.",
      );
  } catch (error) {
    return refuse(`Could not verify the corpus, so nothing was removed: ${errorMessage(error)}`);
  }
  try {
    result.backupDir = (await backupBeforeRemoval({ repoPath, slug, now })).dir;
  } catch (error) {
    return refuse(`Backup failed, so nothing was removed: ${errorMessage(error)}`);
  }
  await removeFiles(repoPath, plan);
  // Set before the sync is turned off. If that step fails, the result says both that the removal
  // was applied and what is left to do.
  result.applied = true;
  try {
    await steps.setSyncSkerrowOff();
  } catch (error) {
    result.reason = `Removed, but could not turn Skerrow sync off: ${errorMessage(error)}`;
  }
  return result;
}

/** Copies every file that the removal may change, and checks each copy. */
export async function backupBeforeRemoval({
  repoPath,
  slug,
  now,
}: {
  repoPath: string;
  slug: string;
  now: Date;
}): Promise<{ dir: string; files: string[] }> {
  // Makes the time usable as a folder name, since Windows allows no colons there: "T10:20:30.123Z"
  // becomes "T10-20-30Z".
  const time = now
    .toISOString()
    .replace(/\.\d+Z$/, "Z")
    .replace(/[:.]/g, "-");
  const dir = getSkerrowBackupDir(slug, time);
  const own = await readdir(join(repoPath, ".skerrow"), { withFileTypes: true, recursive: true }).catch(
    () => [],
  );
  // Paths are relative to the repository, so the backup has the same layout and can be copied back
  // over it. All Markdown rule files are included, not just those that the plan deletes.
  const candidates = [
    ...own.flatMap((entry) =>
      entry.isFile() ? [relative(repoPath, join(entry.parentPath, entry.name))] : [],
    ),
    "CLAUDE.md",
    SETTINGS,
    ...(await ruleFiles(repoPath)).map((name) => `${RULES}/${name}`),
  ];
  const files: string[] = [];
  for (const path of candidates) {
    const bytes = await readFile(join(repoPath, path)).catch((error: unknown) => {
      // CLAUDE.md and the settings are candidates even if they don't exist. Another read error is
      // thrown, because the removal must not go on with an incomplete backup.
      if (isMissing(error)) return null;
      throw error;
    });
    // Skips missing files alone. An empty file gives an empty buffer, which is truthy, so it is
    // copied too.
    if (!bytes) continue;
    const copy = join(dir, path);
    // The modes let just the owner open the copies on systems with POSIX permissions, whatever the
    // originals allowed.
    await mkdir(dirname(copy), { recursive: true, mode: 0o700 });
    await writeFile(copy, bytes, { mode: 0o600, flush: true });
    const { size } = await stat(copy);
    // Compares the size on disk with the bytes read, not the contents. A mismatch ends the backup,
    // and `removeSkerrow` then refuses.
    if (size !== bytes.length)
      throw new Error(
        `Backup verification failed for ${path}: wrote ${size} bytes, expected ${bytes.length}. Nothing has been removed.`,
      );
    files.push(path);
  }
  return { dir, files };
}

/**
 * Removes the tool's files and settings. Reads the settings and CLAUDE.md again, because they may have changed since
 * the plan was made.
 */
async function removeFiles(repoPath: string, plan: SkerrowRemovalPlan): Promise<void> {
  // Returning null leaves the file untouched, so settings without the tool's hooks aren't
  // rewritten.
  await change(join(repoPath, SETTINGS), (text) => {
    const stripped = stripSkerrowHooks(text);
    return stripped && stripped.removed > 0 ? stripped.text : null;
  });
  await change(join(repoPath, "CLAUDE.md"), (text) => {
    const section = skerrowSectionLines(text);
    return section.removed ? section.text : null;
  });
  // With `force`, a rule file that has vanished since the plan was made is no error.
  for (const rule of plan.rulesToDelete) await rm(join(repoPath, rule), { force: true });
  // Comes last, so that if an earlier step throws, the folder still exists and the next plan finds
  // work to do.
  await rm(join(repoPath, ".skerrow"), { recursive: true, force: true });
}

/**
 * Rewrites a file with the result of `edit`, and writes nothing if the file is missing or `edit`
 * returns null. Other read errors are thrown, which also stops the steps after it.
 */
async function change(path: string, edit: (text: string) => string | null): Promise<void> {
  const text = await readFile(path, "utf8").catch((error: unknown) => {
    if (isMissing(error)) return null;
    throw error;
  });
  const next = text === null ? null : edit(text);
  if (next !== null) await replaceForeignFile(path, next);
}
