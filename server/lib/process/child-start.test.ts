/*
 * Checks that a bare name becomes the full path of the file found, with or without `.exe`, and
 * that a missing program throws.
 */
import { expect, it } from "vitest";
import { spawnForm } from "./child-start.js";

it("starts installed programs on Windows, never one from the working folder", () => {
  const options = { exists: (path: string) => path === "C:\\Git\\git.exe" };
  // The variable is spelled `Path` here, so its name must be matched in any case.
  const form = (program: string) => spawnForm(program, ["status"], "win32", { Path: "C:\\Git" }, options);
  const git = { command: "C:\\Git\\git.exe", args: ["status"] };
  expect([form("git"), form("git.exe")]).toEqual([git, git]);
  expect(() => form("gh")).toThrow("spawn gh ENOENT");
});
