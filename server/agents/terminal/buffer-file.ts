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

/** Where the shell around an agent notes how that ended. */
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

/** The saved output. What an agent left that ended while no server ran is newer. */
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

/** Output for a viewer that has seen a part of it. */
export interface TerminalOutput {
  data: string;
  /** The characters that the terminal had produced at the end of `data`. */
  offset: number;
  /** New with each start and each re-attachment, from where `offset` is counted; empty for saved output. */
  run: string;
}

/** The output of a terminal that is gone, for a viewer that may have seen it already. */
export function diskBufferSince(text: string, offset: number): TerminalOutput {
  const isKnown = offset > 0 && offset === text.length;
  return { data: isKnown ? "" : withoutClipboardWrites(text), offset: text.length, run: "" };
}
