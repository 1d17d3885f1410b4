/*
 * Runs real programs, mostly through `/bin/sh`, and compares how they ended and what they printed.
 * The first block puts the same cases to the asynchronous and the synchronous runner, so both must
 * give the same results. The second block tries the asynchronous runner alone, with abort signals,
 * a grace period and starts that take turns. The last one checks how text is cut to a number of
 * bytes.
 */
import { subscribe, unsubscribe } from "node:diagnostics_channel";
import { describe, expect, it } from "vitest";
import { isAlive } from "../../../test/bench/index.js";
import { cutUtf8, type RunOptions } from "./process-result.js";
import { type ProcessResult, runProcess, runProcessSync } from "./run-process.js";

type Runner = (
  command: string,
  args: string[],
  options?: RunOptions,
) => ProcessResult | Promise<ProcessResult>;

const runners: [string, Runner][] = [
  ["runProcess", runProcess],
  ["runProcessSync", runProcessSync],
];

/**
 * The result of a program that succeeds and prints nothing. The cases below list only what differs
 * from it, and `toEqual` still checks the other fields.
 */
const ended = { code: 0, stdout: "", stderr: "", timedOut: false, truncated: false };
/**
 * More than a pipe usually holds, so the child exits while input is still waiting to be written.
 */
const big = "x".repeat(1_000_000);

describe.each(runners)("%s", (_, run) => {
  it.each<[string, string, RunOptions, Partial<ProcessResult>]>([
    [
      "gives both outputs and the exit code",
      "echo out; echo err >&2; exit 3",
      {},
      { code: 3, stdout: "out\n", stderr: "err\n" },
    ],
    ["hands over the input and closes it", "cat", { input: "grüße" }, { stdout: "grüße" }],
    ["closes the input when there is none", "cat; echo end", {}, { stdout: "end\n" }],
    ["does not mind a child that leaves its input unread", "exit 0", { input: big }, {}],
    ["replaces the whole environment", "echo [$HOME][$WORD]", { env: { WORD: "a" } }, { stdout: "[][a]\n" }],
    ["tells a death by signal", "kill -9 $$", {}, { code: -1 }],
  ])("%s", async (_, script, options, expected) => {
    expect(await run("/bin/sh", ["-c", script], options)).toEqual({ ...ended, ...expected });
  });

  it("explains why a program didn't start", async () => {
    const result = await run("/no/such/program", []);
    expect(result).toMatchObject({ code: -1, timedOut: false, truncated: false });
    expect(result.stderr).toContain("ENOENT");
    // The system's own error would name the program here as well.
    expect(await run("/bin/sh", [], { cwd: "/no/such/folder" })).toMatchObject({
      code: -1,
      stderr: "/no/such/folder does not exist",
    });
  });

  it("stops a program at its time limit, together with what it started", async () => {
    // The shell prints the process id of its background `sleep`, so `stdout` tells which process
    // has to be gone afterwards.
    const result = await run("/bin/sh", ["-c", "sleep 60 & echo $!; wait"], { timeoutMs: 2_000 });
    expect(result).toMatchObject({ code: -1, timedOut: true, truncated: false });
    // Poll, because a killed process may remain visible for a moment after the result is there.
    await expect.poll(() => isAlive(Number(result.stdout))).toBe(false);
  });

  it("stops a program that prints too much", async () => {
    const result = await run("/bin/sh", ["-c", "while :; do echo ää; done"], { maxBytes: 100_000 });
    expect(result).toMatchObject({ code: -1, truncated: true, timedOut: false });
    expect(Buffer.byteLength(result.stdout)).toBeLessThanOrEqual(100_000);
    // A limit can fall inside the two bytes of "ä". Half a character would show up as U+FFFD.
    expect(result.stdout).not.toContain("\uFFFD");
  });
});

describe("runProcess", () => {
  it("starts nothing if the signal is already aborted, and ends the child if it is aborted later", async () => {
    // If the shell had started, `stdout` would be "ran\n" instead of empty.
    expect(await runProcess("/bin/sh", ["-c", "echo ran"], { signal: AbortSignal.abort() })).toEqual({
      ...ended,
      code: -1,
      stderr: "aborted",
    });
    const abort = new AbortController();
    const running = runProcess("sleep", ["60"], { signal: abort.signal, timeoutMs: 60_000 });
    abort.abort();
    expect(await running).toMatchObject({ code: -1, timedOut: false });
  });

  it.each([
    ["clean up", "trap 'echo cleaned; exit 0' TERM", "cleaned\n", 20_000],
    ["hold out for so long only", "trap '' TERM", "", 300],
  ])("lets a stopped program %s", async (_, trap, stdout, killGraceMs) => {
    // The shell runs its trap only between commands, so the short sleeps let it react soon. The
    // first program ends itself well within 20 seconds. The second ignores SIGTERM and is killed
    // after 300 ms.
    const script = `${trap}; while :; do sleep 0.05; done`;
    const result = await runProcess("/bin/sh", ["-c", script], { timeoutMs: 2_000, killGraceMs });
    // The first trap exits with 0, but the code is -1 because the program was stopped.
    expect(result).toMatchObject({ code: -1, timedOut: true, stdout });
  });

  it("lets other work run between the starts of many programs", async () => {
    let starts = 0;
    const count = () => {
      starts += 1;
    };
    // Node publishes to this channel whenever it creates a child process.
    subscribe("child_process", count);
    const running = Promise.all(["a", "b", "c"].map((word) => runProcess("echo", [word])));
    // Runs after all promises that are already settled, but before anything else.
    await new Promise((resolve) => process.nextTick(resolve));
    // The first call starts its program at once. The other two wait for later rounds of the event
    // loop.
    const atOnce = starts;
    const outputs = (await running).map(({ stdout }) => stdout);
    unsubscribe("child_process", count);
    expect([atOnce, starts, outputs]).toEqual([1, 3, ["a\n", "b\n", "c\n"]]);
  });

  it("doesn't wait for a grandchild that keeps the output open", async () => {
    // The limit is shorter than the grandchild's 30 seconds, so waiting for the output to close
    // would end in a timeout instead of code 4.
    const result = await runProcess("/bin/sh", ["-c", "sleep 30 & echo $!; exit 4"], { timeoutMs: 20_000 });
    process.kill(Number(result.stdout), "SIGKILL");
    expect(result).toMatchObject({ code: 4, timedOut: false });
  });

  it("keeps characters that arrive in pieces", async () => {
    // These are the two bytes of "ü", C3 and BC. The pause makes them arrive as separate chunks,
    // and the decoder has to hold the first one back.
    const script = "printf '\\303'; sleep 0.05; printf '\\274'";
    expect((await runProcess("/bin/sh", ["-c", script])).stdout).toBe("ü");
  });
});

describe("cutUtf8", () => {
  // "ü" takes two bytes and "😀" four. So "a😀" needs five, and a limit of four leaves only "a".
  it.each([
    ["abc", 3, "abc"],
    ["aü", 2, "a"],
    ["a😀b", 4, "a"],
    ["a😀b", 5, "a😀"],
  ])("cuts %j to %i bytes", (text, limit, expected) => {
    expect(cutUtf8(text, limit)).toBe(expected);
  });
});
