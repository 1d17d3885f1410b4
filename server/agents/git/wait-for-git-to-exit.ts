import { runProcess } from "../../lib/process/run-process.js";
import { wait } from "../../lib/wait.js";

const PATIENCE_MS = 60_000;
const RECHECK_AFTER_MS = 100;

/**
 * Waits until the git process that `isIt` recognises by its arguments has exited. Throws if that takes too long. Call
 * this before cleaning up after a killed server, because git keeps running without it.
 */
export async function waitForGitToExit(folder: string, isIt: (args: string) => boolean): Promise<void> {
  const isAtWork = async () => {
    const { stdout } = await runProcess("ps", ["-axww", "-o", "args="]);
    return stdout.split("\n").some(isIt);
  };
  const deadline = Date.now() + PATIENCE_MS;
  while (await isAtWork()) {
    if (Date.now() > deadline)
      throw new Error(`Git is still working on ${folder}. Try again when it has finished.`);
    await wait(RECHECK_AFTER_MS);
  }
}
