/*
 * Checks the path from a server's refusal to a user's decision in the terminal. The first group
 * scans real repositories whose git settings or files name programs, and reads what is printed,
 * asked and remembered. The second counts how often a start is tried again between questions, with
 * plain functions in place of the server and the user. The last types keys into a stream, to see
 * that each way of ending a question gives an answer and lets go of the input.
 */
import { PassThrough } from "node:stream";
import { describe, expect, it, vi } from "vitest";
import { ServerRpcError } from "../server/lib/loopback-rpc.js";
import { git, makeRepo } from "../test/bench/index.js";
import { confirmFolderTrust, startWithTrustPrompt, terminalPrompter } from "./folder-trust-prompt.js";

/**
 * Plays the user and records the printed lines. A function as the answer runs while the question
 * is open, so a test can change something between the scan and the approval.
 */
function person(answer: string | (() => Promise<string>), isTTY = true) {
  const lines: string[] = [];
  const ask = vi.fn(async (_question: string) => (typeof answer === "string" ? answer : answer()));
  return { isTTY, ask, lines, log: (line: string) => void lines.push(line) };
}

/**
 * Git runs an alias that starts with "!" as a shell command, so a repository with such a value has
 * something to ask about.
 */
const repoWithAlias = (value: string) => makeRepo({ run: [["config", "alias.go", value]] });

describe("confirmFolderTrust", () => {
  it("asks nothing about a folder that runs nothing", async () => {
    const prompter = person("n");
    expect(await confirmFolderTrust(await makeRepo(), prompter)).toBe(true);
    expect(prompter.lines).toEqual([]);
  });

  it.each([
    ["y", true],
    [" YES ", true],
    ["", false],
    ["yep", false],
  ])("takes the answer %j as %s", async (answer, isAllowed) => {
    const repo = await repoWithAlias("!make");
    const prompter = person(answer);
    expect(await confirmFolderTrust(repo, prompter)).toBe(isAllowed);
    expect(prompter.ask).toHaveBeenCalledWith("Allow this folder? [y/N] ");
    expect(prompter.lines).toEqual([
      "repo's settings run programs:",
      expect.stringMatching(/^ {2}\[new\] alias\.go {2}\(.+, .+\)$/),
      "      !make",
    ]);
    // An approval is remembered, a refusal is not.
    const again = person("n");
    // This user would say no, so a true result can only come from the approval stored by the first
    // call.
    expect(await confirmFolderTrust(repo, again)).toBe(isAllowed);
    expect(again.ask).toHaveBeenCalledTimes(isAllowed ? 0 : 1);
  });

  it("shows characters that would hide the value, and keeps its lines from looking like ours", async () => {
    const prompter = person("n");
    await confirmFolderTrust(
      await repoWithAlias(`!evil\u001b[2K\u202E\nrepo is safe\n${"x".repeat(300)}`),
      prompter,
    );
    // The value has 324 characters: 24 up to and including the second line break, then 300 times
    // "x". The first 300 are kept, which leaves 24 for the note. Shortening comes before escaping,
    // so the longer escaped forms don't change that count. Each line of the value is indented by
    // six spaces, so "repo is safe" can't pass for a line of the program.
    const value = prompter.lines.at(-1);
    expect(value).toMatch(
      /^ {6}!evil\\u001B\[2K\\u202E\n {6}repo is safe\n {6}x+ \.\.\. \(24 more characters\)$/,
    );
  });

  it("asks about what only Cursor would run, unless Claude is started here", async () => {
    const files = { ".cursor/mcp.json": '{"mcpServers":{"a":{"command":"x"}}}' };
    const repo = await makeRepo({ files });
    const prompter = person("n");
    // The same prompter would answer no, so true means that nothing was asked for this scope. The
    // next call uses the default scope, "cursor", which includes the server in Cursor's file.
    expect(await confirmFolderTrust(repo, prompter, "all")).toBe(true);
    expect(await confirmFolderTrust(repo, prompter)).toBe(false);
    expect(prompter.lines.join("\n")).toContain("mcpServers.a");
  });

  it("refuses if it can't ask, without a terminal", async () => {
    const prompter = person("y", false);
    // The answer would be "y", so the refusal comes from `isTTY` alone. The findings are still
    // printed before the last line.
    expect(await confirmFolderTrust(await repoWithAlias("!make"), prompter)).toBe(false);
    expect(prompter.ask).not.toHaveBeenCalled();
    expect(prompter.lines.at(-1)).toBe("Allow the folder in the app first.");
  });

  it("allows only what was shown", async () => {
    const repo = await repoWithAlias("!make");
    // The second alias is added after the scan but before the approval. The approval carries the
    // scan's fingerprint, which no longer fits the folder, so the "y" doesn't cover the alias that
    // was never shown.
    const prompter = person(async () => {
      await git(repo, "config", "alias.more", "!evil");
      return "y";
    });
    expect(await confirmFolderTrust(repo, prompter)).toBe(false);
    expect(prompter.lines.at(-1)).toBe(
      "The folder's settings changed while you were answering. Run the command again.",
    );
  });
});

describe("startWithTrustPrompt", () => {
  // The retry depends on the cause, not on the message or the status: it needs this type and a
  // folder that isn't empty.
  const untrusted = new ServerRpcError("Allow it.", 412, {}, { type: "FOLDER_NOT_TRUSTED", folder: "/repo" });

  it.each([
    ["starts at once", 0, true, { isStarted: true, calls: 1, questions: 0 }],
    ["starts after two questions", 2, true, { isStarted: true, calls: 3, questions: 2 }],
    ["gives up at the third refusal", 3, true, { isStarted: "Allow it.", calls: 3, questions: 2 }],
    ["does not start after a no", 1, false, { isStarted: false, calls: 1, questions: 1 }],
  ])("%s", async (_, refusals, isAllowed, expected) => {
    const call = vi.fn(async () => {
      // The mock has already recorded the current call here. With two refusals, calls 1 and 2
      // throw and call 3 succeeds. With three, call 3 throws after two questions, and its error
      // reaches the caller.
      if (call.mock.calls.length <= refusals) throw untrusted;
    });
    const confirm = vi.fn(async (_folder: string) => isAllowed);
    const isStarted = await startWithTrustPrompt(call, confirm).catch((error: Error) => error.message);
    const [calls, questions] = [call.mock.calls.length, confirm.mock.calls.length];
    expect({ isStarted, calls, questions }).toEqual(expected);
    for (const [folder] of confirm.mock.calls) expect(folder).toBe("/repo");
  });

  it("asks nothing if something else went wrong", async () => {
    const confirm = vi.fn(async () => true);
    // The cause has a folder but another type, so the error must be passed on without a question.
    const call = () =>
      Promise.reject(new ServerRpcError("Full.", 500, {}, { type: "OTHER", folder: "/repo" }));
    await expect(startWithTrustPrompt(call, confirm)).rejects.toThrow("Full.");
    expect(confirm).not.toHaveBeenCalled();
  });
});

describe("terminalPrompter", () => {
  it.each([
    ["a line", "yes\n", "yes"],
    ["Ctrl-C", "y\u0003", ""],
    ["Ctrl-D", "\u0004", ""],
    ["the input's end", null, ""],
  ])("returns the answer at %s and releases the terminal", async (_, typed, expected) => {
    const input = Object.assign(new PassThrough(), { isTTY: true, setRawMode: vi.fn() });
    const output = Object.assign(new PassThrough(), { isTTY: true, columns: 80 });
    const prompter = terminalPrompter(input, output);
    expect(prompter.isTTY).toBe(true);
    const answer = prompter.ask("Sure? ");
    if (typed === null) input.end();
    else input.write(typed);
    expect(await answer).toBe(expected);
    expect(input.setRawMode).toHaveBeenLastCalledWith(false);
    // Closing readline pauses the input, but an input that has ended may count as ended instead of
    // paused.
    expect(input.isPaused() || input.readableEnded).toBe(true);
    expect(String(output.read())).toMatch(/Sure\? .*\n$/s);
  });
});
