/*
 * Checks the command and arguments built for Windows without starting anything. The wrappers are
 * real files in a temporary folder, because `windowsShimSpawn` reads them itself. Whether Node is
 * there is simulated through `exists` and `path`.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, win32 } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { cmdArgument, windowsShimSpawn } from "./windows-shim.js";

/**
 * Accepted only if the file also sets `_prog` to node. Alone, this line leads to cmd.exe.
 */
const NPM_START =
  'endLocal & goto #_undefined_# 2>NUL || title %COMSPEC% & "%_prog%"  "%dp0%\\node_modules\\x\\cli.js" %*';

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "shim-"));
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Each call overwrites the same file, so use a wrapper before writing the next.
 */
function wrapper(text: string): string {
  const path = join(folder, "x.cmd");
  writeFileSync(path, text);
  return path;
}

describe("windowsShimSpawn", () => {
  const script = (below: string) => win32.join(folder, below);

  it("starts a program directly if it isn't a wrapper", () => {
    expect(windowsShimSpawn("git.exe", ["a b", "c\n"])).toEqual({ command: "git.exe", args: ["a b", "c\n"] });
  });

  it.each([
    ["npm's form", `SETLOCAL\r\n  SET "_prog=node"\r\n${NPM_START}\r\n`, "node_modules\\x\\cli.js"],
    ["the short form", '@node "%~dp0\\x.js" %*', "x.js"],
    ["a runtime of its own", '@"%~dp0\\node.exe" "%~dp0\\lib\\x.js" %*\r\n', "lib\\x.js"],
  ])("starts the script behind %s without cmd.exe", (_, text, expected) => {
    // Only the Node on the search path exists here, not one beside the wrapper. The line break is
    // allowed because cmd.exe isn't involved.
    const spawn = windowsShimSpawn(wrapper(text), ["two\nlines"], {
      exists: (path) => path === "C:\\n\\node.exe",
      path: "C:\\n",
    });
    expect(spawn).toEqual({ command: "C:\\n\\node.exe", args: [script(expected), "two\nlines"] });
  });

  it("prefers the runtime next to the wrapper", () => {
    const spawn = windowsShimSpawn(wrapper('@node "%~dp0\\x.js" %*'), [], { exists: () => true });
    expect(spawn.command).toBe(script("node.exe"));
  });

  it.each([
    ["a program that is not known to be Node", NPM_START, true],
    ["another script", "@echo %*", true],
    ["a missing runtime", '@node "%~dp0\\x.js" %*', false],
  ])("uses cmd.exe for %s", (_, text, hasNode) => {
    const path = wrapper(text);
    const options = { exists: () => hasNode, path: "" };
    const spawn = windowsShimSpawn(path, ["50% & more"], options);
    expect(spawn.windowsVerbatimArguments).toBe(true);
    // The quoting gives `^"50%^ ^&^ more^"`, and the second escaping turns each `^` into `^^^`.
    // The percent sign gets its empty variable part last. The path is expected unescaped, so the
    // temporary folder's path must not contain characters special to cmd.exe.
    expect(spawn.args.at(-1)).toBe(`"${path} ^^^"50%%cd:~,%^^^ ^^^&^^^ more^^^""`);
    expect(() => windowsShimSpawn(path, ["a\nb"], options)).toThrow(
      `Cannot pass a line break through cmd.exe to ${path}.`,
    );
  });
});

describe("cmdArgument", () => {
  // Backslashes count only before a quote. `a\"b` gets its backslash doubled and one more for the
  // quote, which makes three. A backslash at the end is doubled too, or it would escape the
  // closing quote.
  it.each([
    ["plain", '^"plain^"'],
    ["", '^"^"'],
    ['say "hi"', '^"say^ \\^"hi\\^"^"'],
    ['a\\"b', '^"a\\\\\\^"b^"'],
    ["C:\\a b\\", '^"C:\\a^ b\\\\^"'],
  ])("quotes %j", (text, expected) => {
    expect(cmdArgument(text)).toBe(expected);
  });
});
