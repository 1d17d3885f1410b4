/*
 * Checks how the program builds command lines that start itself, and how it tells its own hooks
 * from other commands in an agent's settings. The cases share one made-up runtime, whose script
 * path contains a quote, so that the hook cases depend on correct quoting too. Their commands come
 * from cliShellCommand with the same invocation that the checks compare against.
 */
import { execFileSync } from "node:child_process";
import { describe, expect, it } from "vitest";
import {
  type CliRuntime,
  cliInvocation,
  cliShellCommand,
  isAppHookCommand,
  renewAppHook,
} from "./self-invocation.js";

const started: CliRuntime = {
  execPath: "/usr/bin/node",
  isDesktop: false,
  cliEntry: "/opt/it's here/dist/cli.js",
  argv1: "/tmp/other.js",
};

describe("cliInvocation", () => {
  it.each([
    ["the built program", {}, "/usr/bin/node", [started.cliEntry], {}],
    ["the script that runs, without a build", { cliEntry: null }, "/usr/bin/node", ["/tmp/other.js"], {}],
    ["the name alone", { cliEntry: null, argv1: null }, "plenara", [], {}],
    [
      "the desktop's executable as a plain program",
      { isDesktop: true },
      "/usr/bin/node",
      [started.cliEntry],
      { ELECTRON_RUN_AS_NODE: "1" },
    ],
  ])("starts %s", (_, change, exec, args, env) => {
    // Each case overrides only the fields it names. The first one therefore still has argv1, which
    // shows that cliEntry wins.
    expect(cliInvocation({ ...started, ...change })).toEqual({ exec, args, env });
  });
});

describe("cliShellCommand", () => {
  it("passes every word to the shell unchanged", () => {
    const words = ["it's", "$(touch x)", "a\nb", "", "# no comment", "\\"];
    // Node prints the variable and the arguments it received as JSON. With "-e" there is no script
    // path in argv, so slice(1) drops only the executable.
    const invocation = {
      exec: process.execPath,
      args: ["-e", "console.log(JSON.stringify([process.env.MARK, ...process.argv.slice(1)]))", "--"],
      env: { MARK: "a 'b'" },
    };
    const output = execFileSync("/bin/sh", ["-c", cliShellCommand(invocation, words)], { encoding: "utf8" });
    expect(JSON.parse(output)).toEqual(["a 'b'", ...words]);
  });
});

describe("isAppHookCommand", () => {
  const own = cliInvocation(started);
  const ingest = (event: string, slug: string) =>
    cliShellCommand(own, ["hooks", "ingest", "--event", event, "--source", slug, "--task-id", "t-1"]);

  it.each([
    ["an activity hook", `${ingest("Stop", "site")} # plenara`, true],
    ["a slug with quotes", `${ingest("PreToolUse", "it's; 'x'")} # plenara`, true],
    [
      "the memory capture",
      `${cliShellCommand(own, ["memory-capture", "--slug", "a"])} # plenara-memory-capture`,
      true,
    ],
    [
      "the scope check",
      `${cliShellCommand(own, ["hooks", "scope-check", "--slug", "a"])} # plenara-scope-check`,
      true,
    ],
    ["an unknown event", `${ingest("SessionStart", "site")} # plenara`, false],
    ["a missing marker", ingest("Stop", "site"), false],
    ["the marker of another hook", `${ingest("Stop", "site")} # plenara-scope-check`, false],
    ["a command behind the marker", `${ingest("Stop", "site")} # plenara\ntouch x`, false],
    ["a command between the words", `${ingest("Stop", "site")}; touch x # plenara`, false],
    ["another program", `${ingest("Stop", "site").replace("node", "nodd")} # plenara`, false],
    ["a command in front", `touch x; ${ingest("Stop", "site")} # plenara`, false],
    ["another command of the program", `${cliShellCommand(own, ["remove", "site"])} # plenara`, false],
  ])("checks %s", (_, command, expected) => {
    expect(isAppHookCommand(command, own)).toBe(expected);
    // If only the path of Node is outdated, the command gets the current one. A command with anything else in it is
    // never renewed.
    const earlier = command.replace("/usr/bin/node", "/old/node 20/bin/node");
    // The "nodd" case has a foreign program in front of an intact hook. It isn't accepted as our
    // own, but it is renewed, because renewal ignores the old program and puts the current one
    // there.
    const isRenewed = expected || command.includes("nodd");
    expect(renewAppHook(earlier, own)).toBe(isRenewed ? command.replace("nodd", "node") : null);
  });
});
