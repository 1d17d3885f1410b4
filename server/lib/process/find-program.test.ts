/*
 * Tests both halves of the search for a program: the file names it may have, and the folders in
 * which they are looked up. Most cases pass in the machine's folders and a list of files, so the
 * Windows rules can run on any system. The last test uses real files, because passing `exists`
 * would replace the check for executable files.
 */
import { chmodSync, mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { agentCandidateNames, findAgentOnPath } from "./find-program.js";

describe("agentCandidateNames", () => {
  // `.exe`, `.cmd` and `.bat` come first, in this order. The others share one rank and keep their
  // order, with listed extensions before the added ones, so `.py` precedes `.ps1`. `junk` is
  // dropped because it has no dot.
  it.each([
    ["elsewhere", { platform: "linux" as const }, ["claude"]],
    [
      "on Windows by default",
      { platform: "win32" as const, extensions: ".COM;.EXE;.BAT;.CMD" },
      ["claude.exe", "claude.cmd", "claude.bat", "claude.com", "claude.ps1"],
    ],
    [
      "with extensions of the user's",
      { platform: "win32" as const, extensions: ".PY; .EXE;junk" },
      ["claude.exe", "claude.cmd", "claude.bat", "claude.py", "claude.ps1"],
    ],
  ])("are ordered %s", (_, options, expected) => {
    expect(agentCandidateNames("claude", options)).toEqual(expected);
  });
});

describe("findAgentOnPath", () => {
  const windows = { platform: "win32", home: "C:\\Users\\ann", appData: "R:", localAppData: "L:" } as const;
  const linux = { platform: "linux", home: "/home/ann" } as const;

  // An empty search path counts as given, so PATH isn't read in its place. In ` /a::/b`, the space
  // and the empty entry are removed.
  it.each([
    ["a quoted folder", windows, '"C:\\Tools\\";D:', ["C:\\Tools\\x.exe"], "C:\\Tools\\x.exe"],
    ["the better name in one folder", windows, "D:\\a", ["D:\\a\\x.cmd", "D:\\a\\x.exe"], "D:\\a\\x.exe"],
    ["the installer's folder", windows, "", ["L:\\Programs\\x\\x.exe"], "L:\\Programs\\x\\x.exe"],
    ["the first folder", linux, " /a::/b", ["/b/x", "/a/x"], "/a/x"],
    ["the search path before the usual folders", linux, "/b", ["/usr/local/bin/x", "/b/x"], "/b/x"],
    ["the user's own folder", linux, "/b", ["/home/ann/.local/bin/x"], "/home/ann/.local/bin/x"],
    ["nothing", linux, "/b", ["/c/x"], null],
  ])("finds %s", (_, machine, path, files, expected) => {
    expect(findAgentOnPath("x", { ...machine, path, exists: (file) => files.includes(file) })).toBe(expected);
  });

  it("skips a folder with that name, and a file that isn't executable", () => {
    // The folder with the program comes last, so the search must pass both wrong matches first. A
    // folder can pass the check for execute permission too, which is why the search also asks
    // whether it is a file.
    const folder = mkdtempSync(join(tmpdir(), "path-"));
    const [dotfiles = "", notes = "", bin = ""] = ["dotfiles", "notes", "bin"].map((name) =>
      join(folder, name),
    );
    mkdirSync(join(dotfiles, "tmux"), { recursive: true });
    for (const parent of [notes, bin]) {
      mkdirSync(parent);
      writeFileSync(join(parent, "tmux"), "#!/bin/sh\n");
    }
    chmodSync(join(bin, "tmux"), 0o755);
    expect(findAgentOnPath("tmux", { path: [dotfiles, notes, bin].join(":") })).toBe(join(bin, "tmux"));
  });
});
