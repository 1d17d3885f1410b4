import { join } from "node:path";
import { resolvesInside } from "../../../agents/git/inside.js";
import { entryExists } from "../../../lib/file-there.js";
import type { MachineStep, MachineStepRunner } from "../machine-step.js";
import { fetchAgain, pagesDirOf } from "./fetch-pages.js";
import { stageSite } from "./stage-site.js";
import { runLogged, type StepLog } from "./step-log.js";

/** Prepares the files that the user approves before they are uploaded. */
export const stageStep: MachineStepRunner = (step) =>
  runLogged(step.signal, async (log) => {
    const stagedDir = join(step.scratchDir, "staged");
    const staged = await stageSite(await fetchedDir(step, log), stagedDir, step.signal);
    log.add(`Staged ${staged.manifest.length} files (${staged.bytes} bytes).`);
    return { ...staged, stagedDir };
  });

/**
 * Returns the folder with the fetched pages. Fetches them again if another machine did that step, or if they have been
 * deleted.
 */
export async function fetchedDir(
  { run, data, scratchDir, signal }: MachineStep,
  log: StepLog,
): Promise<string> {
  const sourceRef = data.sourceRef ?? run.sourceRef;
  let dir = typeof sourceRef === "string" ? pagesDirOf(scratchDir, sourceRef) : null;
  if (dir === null || !(await entryExists(dir))) {
    const reason = "The fetched folder is not in this run's folder on this machine";
    log.add(`${reason}; rebuilding it from the recorded source.`);
    ({ dir } = await fetchAgain(sourceRef, { scratchDir, signal, log }));
  }
  if (await resolvesInside(scratchDir, dir)) return dir;
  throw new Error("The recorded source's output folder leads outside this run's folder; it is not staged.");
}
