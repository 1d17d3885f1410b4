/*
 * Runs the sandbox's replaced tools as child processes, and checks what a caller sees: output,
 * exit codes, and state that lasts from one call to the next. Tests first set up what a tool
 * needs, then start it with the sandbox's environment. Each test opens its own sandbox, so that
 * answers and logged calls don't mix.
 */
import { execFile } from "node:child_process";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import {
  answerTool,
  freePort,
  git,
  makeRepo,
  openSandbox,
  type Sandbox,
  serveOverSsh,
  toolCalls,
} from "./index.js";

interface Reply {
  code: number;
  stdout: string;
  stderr: string;
}

/**
 * Settles for failing tools too, so that tests can compare their exit codes. A tool that can't be
 * started gives NaN, because its error code is a word such as ENOENT.
 */
function call(sandbox: Sandbox, tool: string, args: string[], input = ""): Promise<Reply> {
  return new Promise((settle) => {
    const child = execFile(tool, args, { env: sandbox.env, cwd: sandbox.home }, (error, stdout, stderr) =>
      settle({ code: error ? Number(error.code) : 0, stdout, stderr }),
    );
    // Ends standard input even when there is none to send, because a tool that reads to the end
    // would otherwise wait forever.
    child.stdin?.end(input);
  });
}

describe("a stand-in", () => {
  it("returns the test's answers, logs each call, and fails if it has no answer", async () => {
    const sandbox = openSandbox();
    answerTool(sandbox, { tool: "gh", args: ["pr"], stdout: "every time" });
    // The first call fits both answers, and this later one wins. Its single use is then spent, so
    // the same call gets "every time" next.
    answerTool(sandbox, {
      tool: "gh",
      args: ["pr", "view"],
      words: ["--json"],
      exit: 4,
      stderr: "once",
      times: 1,
    });

    expect(await call(sandbox, "gh", ["pr", "view", "7", "--json"])).toEqual({
      code: 4,
      stdout: "",
      stderr: "once",
    });
    expect(await call(sandbox, "gh", ["pr", "view", "7", "--json"])).toMatchObject({
      code: 0,
      stdout: "every time",
    });
    // These words don't start with "pr", so neither answer fits. The call is still logged.
    expect(await call(sandbox, "gh", ["repo", "delete"])).toMatchObject({
      code: 97,
      stderr: "The stand-in for gh has no answer to: gh repo delete\n",
    });
    const calls = toolCalls(sandbox, "gh");
    expect(calls.map(({ args }) => args.join(" "))).toEqual([
      "pr view 7 --json",
      "pr view 7 --json",
      "repo delete",
    ]);
    expect(calls[0]).toMatchObject({ cwd: sandbox.home, env: expect.arrayContaining(["HOME"]) });
  });

  it("stores secrets between calls, for both keychain tools", async () => {
    const sandbox = openSandbox();
    const item = ["-s", "plenara", "-a", "token"];
    expect(await call(sandbox, "security", ["find-generic-password", ...item, "-w"])).toMatchObject({
      code: 44,
    });
    // Once JavaScript has resolved its own escapes, the tool reads "a \"b\" \\c" and must store a
    // "b" \c.
    const line = 'add-generic-password -s plenara -a token -w "a \\"b\\" \\\\c" -U\n';
    expect(await call(sandbox, "security", ["-i"], line)).toMatchObject({ code: 0 });
    expect(await call(sandbox, "security", ["find-generic-password", ...item, "-w"])).toMatchObject({
      stdout: 'a "b" \\c\n',
    });

    const attributes = ["service", "plenara", "account", "me"];
    expect(await call(sandbox, "secret-tool", ["lookup", ...attributes])).toEqual({
      code: 1,
      stdout: "",
      stderr: "",
    });
    // The secret goes in through standard input, and comes back without the line break that
    // security adds.
    await call(sandbox, "secret-tool", ["store", "--label=plenara", ...attributes], "key");
    expect(await call(sandbox, "secret-tool", ["lookup", ...attributes])).toMatchObject({ stdout: "key" });
  });

  it("clones over ssh without a network, and keeps the original address", async () => {
    const sandbox = openSandbox();
    const shop = await makeRepo({ sandbox, files: { "a.txt": "a" } });
    serveOverSsh(sandbox, "host.test", "shop.git", shop);
    const clone = join(sandbox.home, "clone");
    expect(await call(sandbox, "git", ["clone", "git@host.test:shop.git", clone])).toMatchObject({ code: 0 });
    // The clone must record the address as typed, not the path of the local repository behind it.
    expect(await git(clone, "remote", "get-url", "origin")).toBe("git@host.test:shop.git");
    expect(await call(sandbox, "git", ["clone", "git@host.test:none.git"])).toMatchObject({
      stderr: expect.stringContaining("Repository not found"),
    });
  });

  it("runs containers that respond on their port until they are removed", async () => {
    const sandbox = openSandbox();
    const docker = (...args: string[]) => call(sandbox, "docker", args);
    const port = await freePort();
    const label = ["--label", "card=c1"];
    await docker("network", "create", ...label, "net");
    const run = [
      "run",
      "-d",
      "--name",
      "box",
      "--network",
      "net",
      "-p",
      `127.0.0.1:${port}:4566`,
      "-v",
      "/a:/a",
    ];
    expect(await docker(...run, ...label, "image:1")).toMatchObject({ code: 0 });
    expect(await docker("port", "box", "4566")).toMatchObject({ stdout: `127.0.0.1:${port}\n` });
    expect(
      await docker("ps", "--filter", "label=card=c1", "--format", '{{.Names}}\t{{.Label "card"}}'),
    ).toMatchObject({
      stdout: "box\tc1\n",
    });
    // The container may not listen yet when the run command returns. String turns a refused
    // connection into text, which isn't 200, so polling goes on.
    await expect
      .poll(() => fetch(`http://127.0.0.1:${port}/health`).then((it) => it.status, String))
      .toBe(200);
    expect(await docker("rm", "-f", "-v", "box")).toMatchObject({ code: 0 });
    expect(await docker("ps", "-aq", "--filter", "label=card=c1")).toMatchObject({ stdout: "" });
    // Checked once, without polling, so the port must be closed by the time the rm command
    // returns.
    await expect(fetch(`http://127.0.0.1:${port}/health`)).rejects.toThrow();
  });
});
