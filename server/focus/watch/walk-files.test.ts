/*
 * Builds a small folder tree and checks the order of the listed files, what is left out, and where
 * the limit applies.
 */
import { mkdir, mkdtemp, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { walkFiles } from "./walk-files.js";

it("lists files by depth and name up to a limit, without symlinked folders or folders like node_modules", async () => {
  const folder = await mkdtemp(join(tmpdir(), "w-"));
  for (const path of ["b/deep/file", "b/a", "z", "É", "f", "node_modules/x", "b/dist/x"]) {
    await mkdir(join(folder, path, ".."), { recursive: true });
    await writeFile(join(folder, path), "");
  }
  await symlink("b", join(folder, "link"));
  // "É" sorts like "e", before "f"; by character code it would come after "z".
  const paths = ["É", "f", "link", "z", "b/a", "b/deep/file"];
  // A limit equal to the number of files doesn't count as truncated.
  expect(await walkFiles(folder, paths.length)).toEqual({ paths, truncated: false });
  expect(await walkFiles(folder, 2)).toEqual({ paths: ["É", "f"], truncated: true });
});
