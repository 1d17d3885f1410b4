/*
 * Checks which Python command is chosen, and that a success is remembered. The results are kept
 * for each platform across calls, so a failed search must come before a successful one here.
 */
import { expect, it } from "vitest";
import { resolvePython } from "./resolve-python.js";

it("finds Python 3 on Windows by the version of each command, and only searches again if it found none", async () => {
  const asked: string[] = [];
  const find = (answers: Record<string, string>) =>
    resolvePython({
      platform: "win32",
      async versionOf(command, args) {
        asked.push([command, ...args].join(" "));
        return answers[command] ?? "";
      },
    });
  // Version 2.7.18 doesn't start with `Python 3.`, so all three commands are asked and nothing is
  // kept.
  expect(await find({ python: "Python 2.7.18" })).toBeNull();
  expect(asked).toEqual(["py -3 --version", "python --version", "python3 --version"]);
  const python = { command: "python", args: [] };
  expect(await find({ python: "Python 3.12.1" })).toEqual(python);
  // No command answers now, so this result can only be the remembered one.
  expect(await find({})).toEqual(python);
});

it("uses python3 elsewhere", async () => {
  const find = (isThere: boolean) => resolvePython({ platform: "linux", which: async () => isThere });
  expect(await find(false)).toBeNull();
  expect(await find(true)).toEqual({ command: "python3", args: [] });
});
