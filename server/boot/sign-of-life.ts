import { open, utimes } from "node:fs/promises";
import { log } from "../lib/log.js";
import { wait } from "../lib/wait.js";

/**
 * Two computers, or two containers, may share a folder and nothing else. Who wants to know whether the server lives that
 * wrote a file there gives the file a time of long ago, and the server gives it the present one. So while nobody asks,
 * nothing is written, and a disk can rest.
 */
const ASKED = new Date("2000-01-01T00:00:00Z");
/** Nobody has answered. Whoever comes next need not wait again. */
const SILENT = new Date("1999-01-01T00:00:00Z");

/** How often a server looks whether it is asked. */
export const LOOK_MS = 2_000;
/** A network folder can show a change late, and a busy server looks late. */
const PATIENCE_MS = 5 * LOOK_MS;
const LOOK_AGAIN_MS = 250;

export async function answerIfAsked(path: string, isOurs: () => Promise<boolean>): Promise<void> {
  try {
    if ((await timeOf(path)) <= ASKED.getTime() && (await isOurs()))
      await utimes(path, new Date(), new Date());
  } catch {
    // The folder is away for a moment.
  }
}

/** Whether the server answers that wrote the file on a host. No clocks are compared: those of two computers differ. */
export async function isAnswered(path: string, host: string, patienceMs = PATIENCE_MS): Promise<boolean> {
  // Kept open: once another server has taken over, the same path leads to its file, which nobody may call silent.
  // Windows sets a time only where one may write.
  const file = await open(path, "r+").catch(() => null);
  try {
    const before = (await file?.stat())?.mtimeMs;
    if (!file || before === SILENT.getTime()) return false;
    log("server", `asking whether Plenara still runs on ${host}, which takes a few seconds`);
    await file.utimes(ASKED, ASKED);
    for (let waited = 0; waited < patienceMs; waited += LOOK_AGAIN_MS) {
      await wait(LOOK_AGAIN_MS);
      const time = await timeOf(path);
      // Some folders keep no times that somebody sets.
      if (time > ASKED.getTime() && time !== before) return true;
    }
    await file.utimes(SILENT, SILENT);
  } catch {
    // The file is gone, or it may not be changed here.
  } finally {
    await file?.close();
  }
  return false;
}

/** Opened, since network folders show old times otherwise. */
async function timeOf(path: string): Promise<number> {
  const file = await open(path);
  try {
    return (await file.stat()).mtimeMs;
  } finally {
    await file.close();
  }
}
