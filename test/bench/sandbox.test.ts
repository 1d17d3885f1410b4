/*
 * Checks that a sandbox replaces the environment, cleans up after itself, and that the guard
 * refuses environments in which a real home or agent could be reached. The sandbox tests start
 * real processes and look at their pids after `close()`. The guard tests first accept an untouched
 * sandbox, then spoil one thing and expect an error.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { homedir, userInfo } from "node:os";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { assertIsolated, assertIsolatedLoginShell, fileSandbox, isAlive, openSandbox } from "./index.js";

describe("a sandbox", () => {
  it("is the environment of the test file itself", () => {
    const sandbox = fileSandbox();
    expect(homedir()).toBe(sandbox.home);
    // `homedir()` follows HOME, while `userInfo()` asks the system's account database, so it still
    // knows the real home.
    expect(homedir()).not.toBe(userInfo().homedir);
    expect(process.env).toMatchObject(sandbox.env);
  });

  it("restores the environment when it closes, and leaves no folder", async () => {
    const before = { ...process.env };
    const sandbox = openSandbox({ apply: true, env: { PLENARA_EXTRA: "1", LANG: undefined } });
    expect(process.env).toMatchObject({ HOME: sandbox.home, PLENARA_EXTRA: "1" });
    expect(process.env.LANG).toBeUndefined();
    await sandbox.close();
    expect({ ...process.env }).toEqual(before);
    expect(existsSync(sandbox.root)).toBe(false);
  });

  it("ends and reports a process that was left running, even one that is detached from its parent", async () => {
    const sandbox = openSandbox();
    // Without the redirection, `sleep` would hold the output pipe open and `execFileSync` would
    // wait for it. `setsid` moves it to a session of its own, so only its environment still leads
    // to the sandbox.
    const script = "setsid sleep 61 >/dev/null 2>&1 & echo $!";
    const pid = Number(execFileSync("/bin/sh", ["-c", script], { env: sandbox.env, encoding: "utf8" }));
    expect(isAlive(pid)).toBe(true);
    // `sleep 61` outlasts the grace period of 6 seconds, so it is killed and reported. The command
    // still starts with "setsid" if it is read before `sleep` takes over.
    await expect(sandbox.close()).rejects.toThrow(/Left running after the test:\n {2}\d+ (setsid )?sleep 61/);
    expect(isAlive(pid)).toBe(false);
  });

  it("ends terminals by their socket", async () => {
    const sandbox = openSandbox();
    const tmux = (...args: string[]) => execFileSync("tmux", args, { env: sandbox.env, encoding: "utf8" });
    tmux("-L", "card", "new-session", "-d", "sleep 62");
    const pid = Number(tmux("-L", "card", "display-message", "-p", "#{pane_pid}"));
    // Must not reject: the tmux server is ended through its socket before the search for leftover
    // processes begins.
    await sandbox.close();
    expect(isAlive(pid)).toBe(false);
  });
});

describe("the guard", () => {
  const foreignAgent = (folder: string) => {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "claude"), "#!/bin/sh\n", { mode: 0o755 });
    return folder;
  };

  it.each([
    ["the real home", () => ({ HOME: userInfo().homedir }), /real home folder/],
    ["no home", () => ({ HOME: undefined }), /real home folder/],
    [
      "a foreign agent behind the stand-in on the search path",
      (env: Record<string, string>) => ({
        PATH: `${env.PATH}:${foreignAgent(join(env.HOME ?? "", "tools"))}`,
      }),
      /tools\/claude is a real agent/,
    ],
    [
      "a foreign agent in a folder that the program adds",
      (env: Record<string, string>) => {
        // This folder isn't in the sandbox's `PATH`, and the returned change is empty, so the file
        // alone has to cause the refusal.
        foreignAgent(join(env.HOME ?? "", ".local/bin"));
        return {};
      },
      /\.local\/bin\/claude is a real agent/,
    ],
  ])("refuses %s", (_, change, sentence) => {
    const { env } = openSandbox();
    // Has to run before `change`, which may put an agent into the home folder.
    expect(() => assertIsolated(env)).not.toThrow();
    expect(() => assertIsolated({ ...env, ...change(env) })).toThrow(sentence);
  });

  it("refuses a real agent that only a login shell finds", () => {
    const { env, home } = openSandbox();
    expect(() => assertIsolatedLoginShell(env)).not.toThrow();
    const folder = foreignAgent(join(home, "tools"));
    writeFileSync(join(home, ".profile"), `PATH="$PATH:${folder}"\n`);
    expect(() => assertIsolated(env)).not.toThrow();
    expect(() => assertIsolatedLoginShell(env)).toThrow(/tools\/claude is a real agent/);
  });
});
