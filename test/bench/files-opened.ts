import fs from "node:fs";
import files from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { vi } from "vitest";

/** The files that this process opens while the work goes on: unlike times, a busy machine changes nothing about them. */
export async function filesOpened(work: () => Promise<unknown>): Promise<string[]> {
  const opened: string[] = [];
  const note = <Args extends [unknown, ...unknown[]], Result>(open: (...args: Args) => Result) =>
    ((...args) => {
      // Some are open already.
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
  // For those who have imported them by name.
  syncBuiltinESMExports();
  try {
    await work();
  } finally {
    for (const spy of spies) spy.mockRestore();
    syncBuiltinESMExports();
  }
  return opened;
}
