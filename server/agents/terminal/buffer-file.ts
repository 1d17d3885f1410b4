import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { replaceFile } from "../../lib/atomic-write.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { ensureDir } from "../../store/json-file.js";
import { getDataDir } from "../../store/paths.js";
import { forgetAgentEnd, readAgentEnd } from "./agent-shell.js";
import { withoutClipboardWrites } from "./escape-sequences.js";

const buffersDir = () => join(getDataDir(), "buffers");

export function bufferPath(terminalId: string): string {
  return join(buffersDir(), `${assertPlainName(terminalId, "terminal id")}.buf`);
}

/** Returns the path where the shell around an agent records how the agent ended. */
export function agentEndPath(terminalId: string): string {
  return join(buffersDir(), assertPlainName(terminalId, "terminal id"));
}

export async function writeBuffer(
  terminalId: string,
  text: string,
  mayRename: () => boolean,
): Promise<boolean> {
  const path = bufferPath(terminalId);
  await ensureDir(buffersDir());
  return (await replaceFile(path, text, { flush: false, mayRename: async () => mayRename() })) !== null;
}

/**
 * Returns the saved output. If an agent ended while no server was running, its last screen is newer, so that is
 * returned instead.
 */
export async function readBuffer(terminalId: string): Promise<string> {
  const end = await readAgentEnd(agentEndPath(terminalId));
  return end?.screen || readFile(bufferPath(terminalId), "utf8").catch(() => "");
}

export async function removeBuffer(terminalId: string): Promise<void> {
  const path = bufferPath(terminalId);
  await Promise.all([rm(path, { force: true }), forgetAgentEnd(agentEndPath(terminalId))]).catch(
    () => undefined,
  );
}

/** Output for a viewer that has already seen a part of it. */
export interface TerminalOutput {
  data: string;
  /** How many characters the terminal had produced at the end of `data`. */
  offset: number;
  /** Changes with each start and each reconnection, because `offset` then starts at 0 again. Empty for saved output. */
  run: string;
}

/** Returns the output of a terminal that is gone. Empty if the viewer has already seen all of it. */
export function diskBufferSince(text: string, offset: number): TerminalOutput {
  const isKnown = offset > 0 && offset === text.length;
  return { data: isKnown ? "" : withoutClipboardWrites(text), offset: text.length, run: "" };
}
