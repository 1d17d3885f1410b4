import { lstat, mkdir, readdir, realpath } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { BLUEPRINTS_SUBDIR } from "../../../common/lab/files.js";
import type { Blueprint } from "../../../common/records/blueprint.js";
import { notePlaced } from "../../agents/memory/placed-files.js";
import { hidePlacedFiles } from "../../agents/worktrees/exclude.js";
import { entryExists } from "../../lib/file-there.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { isInside } from "../../lib/paths-inside.js";
import { type Refusal, refuse } from "../repository/blueprints-folder.js";
import { blueprintNames } from "../repository/layout.js";
import { type BlueprintCopy, prepareCopy } from "../repository/sync-files.js";
import type { BlueprintStore } from "../store/blueprint-store.js";
import { labsInRepo } from "./find-labs.js";

/**
 * Copies the current state of the repository's Labs into a new worktree, because it may not be committed yet. Hides the
 * copies from git, so that the agent doesn't commit them. If the prompt mentions a Lab whose folder doesn't exist yet,
 * creates the folder, because the agent may have to build something there. Never throws.
 */
export async function copyLabsIntoWorktree(
  getStore: () => Promise<Pick<BlueprintStore, "list">>,
  repository: string,
  worktree: string,
  prompt = "",
): Promise<void> {
  try {
    const labs = await labsInRepo(await (await getStore()).list(), repository);
    if (labs.length === 0) return;
    const top = await realpath(worktree);
    const logNotWritten = (lab: Blueprint, reason: string) =>
      logWarning("labs", `Lab "${lab.name}" not written into ${worktree}: ${reason}`);
    const prepared = labs.map(async ({ lab, rel }) => {
      const isNamed = isNamedIn(prompt, { lab, rel });
      const copy = await prepareLab(lab, top, rel, isNamed).catch((error) => refuse(errorMessage(error)));
      if (!copy.ok) logNotWritten(lab, copy.reason);
      return copy.ok && copy.files.length > 0 ? [{ lab, copy }] : [];
    });
    const copies = (await Promise.all(prepared)).flat();
    const files = copies.flatMap(({ copy }) => copy.files.map((file) => relative(top, file)));
    if (files.length === 0) return;
    // Also hide the temporary names that the files briefly have while they are being written.
    await hidePlacedFiles(worktree, [...files, ...files.map((file) => `${file}.tmp`)]);
    const written: string[] = [];
    for (const { lab, copy } of copies) {
      const paths = await copy.write().catch((error) => void logNotWritten(lab, errorMessage(error)));
      written.push(...(paths ?? []));
    }
    await notePlaced(
      worktree,
      written.map((file) => relative(top, file)),
    );
  } catch (error) {
    logWarning("labs", `Labs not written into ${worktree}: ${errorMessage(error)}`);
  }
}

/**
 * Writes the Labs that a prompt mentions into the user's own checkout, for an agent that works there, because they may
 * never have been synced. Never throws.
 */
export async function writeNamedLabs(
  getStore: () => Promise<Pick<BlueprintStore, "list">>,
  repository: string,
  prompt: string,
): Promise<void> {
  try {
    for (const { lab, rel } of await labsInRepo(await (await getStore()).list(), repository)) {
      if (!isNamedIn(prompt, { lab, rel })) continue;
      const copy = await prepareCopy(lab, lab.linkedDir);
      if (copy.ok) await copy.write();
      else logWarning("labs", `Lab "${lab.name}" not written into ${repository}: ${copy.reason}`);
    }
  } catch (error) {
    logWarning("labs", `Labs not written into ${repository}: ${errorMessage(error)}`);
  }
}

/** Whether a prompt contains the path of a Lab's document. */
function isNamedIn(prompt: string, { lab, rel }: { lab: Blueprint; rel: string }): boolean {
  return prompt.includes(join(rel, BLUEPRINTS_SUBDIR, blueprintNames(lab.syncSlug ?? "").md));
}

async function prepareLab(
  lab: Blueprint,
  top: string,
  rel: string,
  isNamed: boolean,
): Promise<BlueprintCopy | Refusal> {
  const target = await labCopyTarget(top, rel);
  if (target === null) return refuse("its folder there is reached through a symlink");
  if (isNamed && !(await entryExists(target))) {
    await mkdir(target, { recursive: true });
    return prepareCopy(lab, target);
  }
  // Don't write into an empty folder. It may belong to a submodule, which git can only fetch while the folder stays
  // empty.
  const isEmpty = (await readdir(target).catch(() => null))?.length === 0;
  return isEmpty ? refuse("its folder there is empty") : prepareCopy(lab, target);
}

/**
 * Returns the folder in a worktree for a Lab's copy. Null if its path contains a symlink, because that could lead out
 * of the worktree.
 */
export async function labCopyTarget(top: string, rel: string): Promise<string | null> {
  const target = join(top, rel);
  const folders: string[] = [];
  for (let current = join(target, BLUEPRINTS_SUBDIR); current !== top; current = dirname(current))
    folders.unshift(current);
  for (const current of folders) {
    const stats = await lstat(current).catch(() => null);
    if (!stats) break;
    if (stats.isSymbolicLink()) return null;
  }
  const real = await realpath(target).catch(() => target);
  return isInside(real, top) ? target : null;
}
