import { lstat, readdir, realpath } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { BLUEPRINTS_SUBDIR } from "../../../common/lab/files.js";
import type { Blueprint } from "../../../common/records/blueprint.js";
import { hideLabCopies } from "../../agents/git/exclude.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { isInside } from "../../lib/paths-inside.js";
import { type Refusal, refuse } from "../repository/blueprints-folder.js";
import { blueprintNames } from "../repository/layout.js";
import { type BlueprintCopy, prepareCopy } from "../repository/sync-files.js";
import type { BlueprintStore } from "../store/blueprint-store.js";
import { labsInRepo } from "./find-labs.js";

/**
 * Gives a new worktree the current state of the repository's Labs, which may not be committed yet. An agent that
 * commits all it sees must not commit these. Never fails: a session can do without.
 */
export async function copyLabsIntoWorktree(
  getStore: () => Promise<Pick<BlueprintStore, "list">>,
  repository: string,
  worktree: string,
): Promise<void> {
  try {
    const labs = await labsInRepo(await (await getStore()).list(), repository);
    if (labs.length === 0) return;
    const top = await realpath(worktree);
    const tell = (lab: Blueprint, reason: string) =>
      logWarning("labs", `Lab "${lab.name}" not written into ${worktree}: ${reason}`);
    const prepared = labs.map(async ({ lab, rel }) => {
      const copy = await prepareLab(lab, top, rel).catch((error) => refuse(errorMessage(error)));
      if (!copy.ok) tell(lab, copy.reason);
      return copy.ok && copy.files.length > 0 ? [{ lab, copy }] : [];
    });
    const copies = (await Promise.all(prepared)).flat();
    const files = copies.flatMap(({ copy }) => copy.files.map((file) => relative(top, file)));
    if (files.length === 0) return;
    await hideLabCopies(top, files);
    for (const { lab, copy } of copies) await copy.write().catch((error) => tell(lab, errorMessage(error)));
  } catch (error) {
    logWarning("labs", `Labs not written into ${worktree}: ${errorMessage(error)}`);
  }
}

/**
 * For an agent that works in the user's own checkout: it is sent to the files of a Lab, which may never have been synced.
 * Never fails, like the above.
 */
export async function writeNamedLabs(
  getStore: () => Promise<Pick<BlueprintStore, "list">>,
  repository: string,
  prompt: string,
): Promise<void> {
  try {
    for (const { lab, rel } of await labsInRepo(await (await getStore()).list(), repository)) {
      if (!prompt.includes(join(rel, BLUEPRINTS_SUBDIR, blueprintNames(lab.syncSlug ?? "").md))) continue;
      const copy = await prepareCopy(lab, lab.linkedDir);
      if (copy.ok) await copy.write();
      else logWarning("labs", `Lab "${lab.name}" not written into ${repository}: ${copy.reason}`);
    }
  } catch (error) {
    logWarning("labs", `Labs not written into ${repository}: ${errorMessage(error)}`);
  }
}

async function prepareLab(lab: Blueprint, top: string, rel: string): Promise<BlueprintCopy | Refusal> {
  const target = await labCopyTarget(top, rel);
  if (target === null) return refuse("its folder there is reached through a symlink");
  // So git leaves the place of a submodule, and fetches it into an empty folder only.
  const isEmpty = (await readdir(target).catch(() => null))?.length === 0;
  return isEmpty ? refuse("its folder there is empty") : prepareCopy(lab, target);
}

/** The folder of a worktree that gets a Lab's copy. Null where a link leads there, since it may lead anywhere. */
export async function labCopyTarget(top: string, rel: string): Promise<string | null> {
  const target = join(top, rel);
  const places: string[] = [];
  for (let place = join(target, BLUEPRINTS_SUBDIR); place !== top; place = dirname(place))
    places.unshift(place);
  for (const place of places) {
    const stats = await lstat(place).catch(() => null);
    if (!stats) break;
    if (stats.isSymbolicLink()) return null;
  }
  const real = await realpath(target).catch(() => target);
  return isInside(real, top) ? target : null;
}
