import fs from "node:fs";
import files from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { vi } from "vitest";

/**
 * Returns the files that this process opens during the work. Unlike the time that it takes, this doesn't depend on how
 * busy the machine is.
 */
export async function filesOpened(work: () => Promise<unknown>): Promise<string[]> {
  const opened: string[] = [];
  const note = <Args extends [unknown, ...unknown[]], Result>(open: (...args: Args) => Result) =>
    ((...args) => {
      // The argument may also be a file that is already open.
      if (typeof args[0] === "string") opened.push(args[0]);
      return open(...args);
    }) as typeof open;
  const { open, readFile } = files;
  const { readFileSync, createReadStream } = fs;
  const spies = [
    vi.spyOn(files, "open").mockImplementation(note(open)),
    vi.spyOn(files, "readFile").mockImplementation(note(readFile)),
    vi.spyOn(fs, "readFileSync").mockImplementation(note(readFileSync)),
    vi.spyOn(fs, "createReadStream").mockImplementation(note(createReadStream)),
  ];
  // Also replaces the functions for modules that have imported them by name.
  syncBuiltinESMExports();
  try {
    await work();
  } finally {
    for (const spy of spies) spy.mockRestore();
    syncBuiltinESMExports();
  }
  return opened;
}
