/*
 * Tries the pinned readers on real files, at the exact size limit and on things that aren't
 * regular files.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { fileSandbox } from "../../test/bench/index.js";
import { readPinnedFile, readPinnedStart } from "./pinned-file.js";

it("reads regular files of a known size, and never blocks", async () => {
  const folder = mkdtempSync(join(fileSandbox().tmpDir, "pinned-"));
  const at = (name: string) => join(folder, name);
  // Each "ä" takes two bytes, so the file has 100,000: a limit of 100,000 just fits, 99,999
  // doesn't, and the first 4 bytes are two letters.
  const text = "ä".repeat(50_000);
  writeFileSync(at("file"), text);
  symlinkSync("file", at("link"));
  mkdirSync(at("folder"));
  execFileSync("mkfifo", [at("pipe")]);

  expect(String(await readPinnedFile(at("file"), 100_000))).toBe(text);
  expect(String(await readPinnedStart(at("file"), 4))).toBe("ää");
  await expect(readPinnedFile(at("file"), 99_999)).rejects.toThrow("is larger than 99999 bytes");
  await expect(readPinnedFile(at("none"), 10)).rejects.toMatchObject({ code: "ENOENT" });
  // Nobody writes to the pipe, so a plain open for reading would wait forever.
  for (const name of ["link", "folder", "pipe"])
    await expect(readPinnedStart(at(name), 10)).rejects.toThrow();
});
