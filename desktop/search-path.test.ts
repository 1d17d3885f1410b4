/*
 * Runs `loginShellPath` against small shell scripts that are written to disk and named in `SHELL`,
 * so that a real process start and its real output are tested. A second table gives `augmentPath`
 * fixed lists, with the platform and home folder as arguments, so that it covers Windows and macOS
 * from any machine.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, describe, expect, it } from "vitest";
import { augmentPath } from "../server/lib/process/usual-folders.js";
import { fileSandbox } from "../test/bench/index.js";
import { loginShellPath } from "./search-path.js";

const { SHELL } = process.env;
afterEach(() => {
  process.env.SHELL = SHELL;
});

/** Makes this script the user's login shell. */
function useShell(script: string): string {
  const path = join(fileSandbox().tmpDir, "shell");
  writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  process.env.SHELL = path;
  return path;
}

describe("loginShellPath", () => {
  it.each([
    ["alone", ""],
    ["after a greeting", "echo Welcome back; echo; printf '\\033]0;title\\007\\033[?2004h';"],
    ["before a goodbye", "trap 'printf Bye/bye; exit 1' EXIT;"],
    ["where the start file opens tmux", '[ -z "$TMUX" ] && exit 1;'],
    [
      "where the start file goes over to another shell",
      `[ -n "$OTHER" ] || { export OTHER=1; exec bash -c 'exec -a "$0" bash' "$0"; };`,
    ],
    ["while a program of the profile lives on", "sleep 1 &"],
  ])("finds the path %s", async (_, profile) => {
    // The shell is started with `-ilc` and the question, so `$2` is the question and `eval` prints
    // the mark with `/a:/b`. In the case that goes over to another shell, bash gets no arguments
    // and reads the question from its input, which runs this script again with `OTHER` set.
    useShell(`${profile} PATH=/a:/b; eval "$2"`);
    // The limit is shorter than the one-second sleep in the last case, so the path has to be found
    // while that program still runs.
    expect(await loginShellPath(900)).toBe("/a:/b");
  });

  // The three scripts reach the three errors in turn: exit code 0 without a mark, a failure whose
  // trimmed error output becomes the message, and a time-out.
  it.each([
    ["says nothing", "exit 0", /produced an empty PATH/],
    ["fails", "echo broken >&2; exit 3", /^broken$/],
    ["hangs", "exec sleep 5", /did not answer within 200 ms/],
  ])("fails with a shell that %s", async (_, script, reason) => {
    useShell(script);
    await expect(loginShellPath(200)).rejects.toThrow(reason);
  });
});

// Empty and relative entries are dropped, but a duplicate stays: `/x::/x` gives `/x:/x` before the
// added folders. A usual folder that is already in the list isn't added again.
it.each([
  ["/usr/bin:/usr/local/bin", "linux", "/usr/bin:/usr/local/bin:/opt/homebrew/bin:/home/a/.local/bin"],
  ["", "darwin", "/opt/homebrew/bin:/usr/local/bin:/home/a/.local/bin"],
  ["/x::/x", "linux", "/x:/x:/opt/homebrew/bin:/usr/local/bin:/home/a/.local/bin"],
  ["./node_modules/.bin:.:/x", "linux", "/x:/opt/homebrew/bin:/usr/local/bin:/home/a/.local/bin"],
  [
    '"C:\\My tools";bin;D:\\x',
    "win32",
    '"C:\\My tools";D:\\x;/home/a/AppData/Roaming/npm;/home/a/.local/bin',
  ],
] as const)("adds the usual folders to %j on %s", (path, platform, wanted) => {
  expect(augmentPath(path, platform, "/home/a")).toBe(wanted);
});
