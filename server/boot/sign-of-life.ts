import { open, utimes } from "node:fs/promises";
import { log } from "../lib/log.js";
import { wait } from "../lib/wait.js";

/**
 * Two computers or containers may share a folder and nothing else. To find out whether the server that wrote a file is
 * still running, another process sets the file's time to this value. The server answers by setting it to the present.
 * While nobody asks, nothing is written, so a disk can rest.
 */
const ASKED = new Date("2000-01-01T00:00:00Z");
/** The file gets this time if no server has answered, so that the next process that asks doesn't need to wait again. */
const SILENT = new Date("1999-01-01T00:00:00Z");

/** How often a server checks whether it is being asked. */
export const CHECK_EVERY_MS = 2_000;
/** How long to wait for an answer. A network folder can show a change late, and a busy server checks late. */
const PATIENCE_MS = 5 * CHECK_EVERY_MS;
const RECHECK_AFTER_MS = 250;

export async function answerIfAsked(path: string, isOurs: () => Promise<boolean>): Promise<void> {
  try {
    if ((await timeOf(path)) <= ASKED.getTime() && (await isOurs()))
      await utimes(path, new Date(), new Date());
  } catch {
    // The folder may be unavailable for a moment. The next check tries again.
  }
}

/**
 * Whether the server on `host` that wrote a file answers. Doesn't compare the file's time with this computer's clock,
 * because the clocks of two computers differ.
 */
export async function isAnswered(path: string, host: string, patienceMs = PATIENCE_MS): Promise<boolean> {
  // Keep the file open. Once another server has taken over, the same path leads to its file, which must not be marked
  // as silent. Windows only lets us set a file's time if it is open for writing.
  const file = await open(path, "r+").catch(() => null);
  try {
    const before = (await file?.stat())?.mtimeMs;
    if (!file || before === SILENT.getTime()) return false;
    log("server", `asking whether Plenara still runs on ${host}, which takes a few seconds`);
    await file.utimes(ASKED, ASKED);
    for (let waited = 0; waited < patienceMs; waited += RECHECK_AFTER_MS) {
      await wait(RECHECK_AFTER_MS);
      const time = await timeOf(path);
      // Also compare with the time from before, because some folders ignore the times that we set.
      if (time > ASKED.getTime() && time !== before) return true;
    }
    await file.utimes(SILENT, SILENT);
  } catch {
    // The file is gone, or may not be changed here.
  } finally {
    await file?.close();
  }
  return false;
}

/** Opens the file, because network folders may show an old time otherwise. */
async function timeOf(path: string): Promise<number> {
  const file = await open(path);
  try {
    return (await file.stat()).mtimeMs;
  } finally {
    await file.close();
  }
}
