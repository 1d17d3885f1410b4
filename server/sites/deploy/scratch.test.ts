/*
 * Checks which scratch folders the cleanup removes and which run ids can name a folder.
 */
import { mkdir, readdir, utimes } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { getDeployScratchDir } from "../../store/paths.js";
import { openScratchDir, removeStaleScratch, scratchDirFor } from "./scratch.js";
import { workHere } from "./work-here.js";

it("removes what runs left a week ago, but nothing that is in use", async () => {
  await removeStaleScratch();
  const longAgo = new Date(Date.now() - 8 * 86_400_000);
  for (const id of ["old", "busy", "new"]) {
    const dir = scratchDirFor(id);
    await openScratchDir(dir);
    if (id !== "new") await utimes(dir, longAgo, longAgo);
  }
  // As old as the others but without the "deploy-" prefix, so the cleanup must leave it alone.
  await mkdir(join(getDeployScratchDir(), "mine"));
  await utimes(join(getDeployScratchDir(), "mine"), longAgo, longAgo);
  // Cleans up while "busy" has work here, which must protect its old folder.
  await workHere("busy", () => removeStaleScratch());
  expect((await readdir(getDeployScratchDir())).sort()).toEqual(["deploy-busy", "deploy-new", "mine"]);
});

// The id becomes part of a folder name, so separators and dots must not lead elsewhere.
it.each(["..", "a/b", "a b", ""])("refuses the run id %j", (id) => {
  expect(() => scratchDirFor(id)).toThrow("The run id is not valid.");
});
