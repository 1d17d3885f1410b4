/*
 * Checks `TerminalManager` by running real shell scripts and an agent program in it, and reads
 * back what viewers, exit listeners and the saved files receive. Most tests start a program with
 * `run`, wait until its output shows that it got to a known point, and only then type, resize or
 * end it. Output arrives asynchronously, so they poll the buffer instead of reading it once.
 * Expected offsets count characters after the terminal has turned each line feed into `\r\n`.
 */
import { createHash } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import { agentEvent, fileSandbox, isAlive, openSandbox } from "../../../test/bench/index.js";
import type { TerminalExit } from "./terminal-entry.js";
import { filterTerminalEnv } from "./terminal-env.js";
import { CLAUDE_SETUP_TERMINAL_ID, diskBufferSince, TerminalManager } from "./terminal-manager.js";

/**
 * The cleanup also ends programs such as `sleep 60` when an expectation fails. Call `exitOf` only
 * after `run` has resolved: `onExit` ignores an id without a terminal, so the promise would never
 * resolve.
 */
function open() {
  const terminals = new TerminalManager();
  onTestFinished(() => terminals.killAll());
  const cwd = fileSandbox().root;
  const run = (id: string, script: string) => terminals.spawn(id, "/bin/sh", ["-c", script], { cwd });
  const exitOf = (id: string) => new Promise<TerminalExit>((resolve) => terminals.onExit(id, resolve));
  return { terminals, run, exitOf };
}

const buffers = () => join(fileSandbox().dataDir, "buffers");

describe("the end of a program", () => {
  // A program ended by a signal gets 128 plus the signal's number as its exit code: SIGTERM is 15,
  // so 143.
  it.each<[string, TerminalExit]>([
    ["exit 4", { exitCode: 4 }],
    ["kill -TERM $$", { exitCode: 143, signal: 15 }],
  ])("after '%s' is reported once, with the last screen", async (end, expected) => {
    const { terminals, run, exitOf } = open();
    await run("card", `echo bye; ${end}`);
    const exits: TerminalExit[] = [];
    terminals.onExit("card", (exit) => exits.push(exit));
    // Exit listeners are called in the order they were added, so the one above has had its call
    // when this resolves.
    expect(await exitOf("card")).toEqual(expected);
    expect([exits, terminals.isAlive("card"), terminals.has("card")]).toEqual([[expected], false, true]);
    // This listener comes after the end, so `onExit` answers it at once from the stored exit. An
    // ended terminal counts as idle while it is still known.
    expect([await exitOf("card"), await terminals.isIdle("card")]).toEqual([expected, true]);
    expect((await terminals.getBufferSince("card", 0)).data).toContain("bye");
    expect(terminals.screenText("card")).toContain("bye");
  });

  it("isn't reported for a killed program or an unknown terminal", async () => {
    const { terminals, run } = open();
    await run("card", "echo ready; sleep 60");
    const pid = terminals.getPid("card") ?? 0;
    const reported: unknown[] = [];
    terminals.onExit("card", (exit) => reported.push(exit));
    terminals.onExit("other", (exit) => reported.push(exit));
    await terminals.kill("card");
    // `end` marks the terminal as dead before it hangs up, so `ended` returns early and calls no
    // listener.
    expect([isAlive(pid), reported]).toEqual([false, []]);
  });

  it("is forgotten after five minutes, but for the agent's installation only when somebody closes it", async () => {
    // `setImmediate` stays real. Each round of the loop below moves the timers by 10 ms and lets
    // real process events in.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    onTestFinished(() => void vi.useRealTimers());
    const { terminals, run } = open();
    await run(CLAUDE_SETUP_TERMINAL_ID, "echo no network; exit 1");
    await run("card", "exit 0");
    while (terminals.isAlive("card") || terminals.isAlive(CLAUDE_SETUP_TERMINAL_ID)) {
      vi.advanceTimersByTime(10);
      await new Promise(setImmediate);
    }
    // An ended terminal is removed after 300,000 ms. This stops short of that, and the next 1,000
    // ms reach it. The installation's terminal gets no such timer.
    vi.advanceTimersByTime(299_000);
    expect(terminals.list()).toContain("card");
    vi.advanceTimersByTime(1_000);
    expect(terminals.list()).toEqual([CLAUDE_SETUP_TERMINAL_ID]);
    expect((await terminals.getBufferSince(CLAUDE_SETUP_TERMINAL_ID, 0)).data).toContain("no network");
    await terminals.kill(CLAUDE_SETUP_TERMINAL_ID);
    expect(terminals.list()).toEqual([]);
  });
});

describe("viewers", () => {
  it("get the earlier and the live output without a gap, and notice the next terminal", async () => {
    const { terminals, run } = open();
    const seen: string[] = [];
    let end = 0;
    // Viewers are kept by id, apart from the terminals, so this one can subscribe before the first
    // program starts.
    const stop = terminals.onDataLive(
      "card",
      (text, offset) => {
        seen.push(text);
        // The offset is the total at the end of a piece. It equals the earlier end plus this
        // length only if nothing was lost or repeated.
        expect(offset).toBe(end + text.length);
        end = offset;
      },
      () => {
        seen.push("<reset>");
        end = 0;
      },
    );
    await run("card", "echo one; read line; echo two; sleep 60");
    await expect.poll(() => seen.join("")).toBe("<reset>one\r\n");
    const first = await terminals.getBufferSince("card", 0);
    // `one` and `\r\n` make 5 characters.
    expect(first).toMatchObject({ data: expect.stringContaining("one"), offset: 5 });
    terminals.write("card", "\r");
    await expect.poll(() => terminals.getBuffer("card")).toContain("two");
    // The terminal echoes the Enter as `\r\n`, so 2 + 5 new characters lead from 5 to 12.
    expect(await terminals.getBufferSince("card", first.offset)).toEqual({
      data: "\r\ntwo\r\n",
      offset: 12,
      run: first.run,
    });
    // Reusing the id ends the first program and counts from 0 again. Only `run` tells a viewer
    // that its old offset belongs to another terminal.
    await run("card", "echo three; sleep 60");
    await expect.poll(() => seen.join("")).toBe("<reset>one\r\n\r\ntwo\r\n<reset>three\r\n");
    expect((await terminals.getBufferSince("card", 0)).run).not.toBe(first.run);
    // A viewer of the earlier terminal has seen more characters than there are now.
    expect((await terminals.getBufferSince("card", first.offset + 100)).data).toContain("three");
    stop();
    const late: unknown[] = [];
    // `onData` passes on the kept output before it returns. Calling its result at once therefore
    // unsubscribes, but leaves exactly one call.
    terminals.onData(
      "card",
      (...output) => late.push(output),
      () => undefined,
    )();
    expect(late).toEqual([["three\r\n", 7]]);
  });

  it("get the screen if what they saw last is no longer kept", async () => {
    const { terminals, run } = open();
    await run(
      "card",
      "i=0; while [ $i -lt 12 ]; do head -c 100000 /dev/zero | tr '\\0' a; i=$((i+1)); done; echo end; sleep 60",
    );
    await expect.poll(() => terminals.tailText("card", 5), { timeout: 30_000 }).toBe("end\n");
    expect(terminals.getBuffer("card").length).toBeLessThanOrEqual(1_000_000);
    const { data, offset } = await terminals.getBufferSince("card", 5);
    // 12 × 100,000 letters plus `end\r\n` make 1,200,005. The offset counts dropped output too,
    // while the buffer keeps at most 1,000,000 characters, so position 5 is gone.
    expect([offset, data.includes("end")]).toEqual([1_200_005, true]);
    expect((await terminals.getBufferSince("card", offset - 5)).data).toBe("end\r\n");
  });
});

it("doesn't count what is redrawn after a resize as activity", async () => {
  const { terminals, run } = open();
  // A shell runs a trap only after its current command, so the short sleeps let it answer a resize
  // soon.
  await run("card", 'trap "stty size" WINCH; echo ready; while :; do sleep 0.05; done');
  await expect.poll(() => terminals.getBuffer("card")).toContain("ready");
  // Makes `ready` older than the 450 ms used below, so that only the redraw can count as recent.
  await sleep(500);
  terminals.resize("card", 100, 30);
  await expect.poll(() => terminals.getBuffer("card")).toContain("30 100");
  // `quietFor` looks at the last output of any kind, `isIdle` at the last output that wasn't
  // expected from a redraw.
  expect([terminals.quietFor("card", 450), await terminals.isIdle("card", 450)]).toEqual([false, true]);
  // Both calls must do nothing: the first has the current size, and the second an invalid one.
  const { length } = terminals.getBuffer("card");
  terminals.resize("card", 100, 30);
  terminals.resize("card", -1, 30);
  await sleep(200);
  expect(terminals.getBuffer("card")).toHaveLength(length);
});

describe("the saved output", () => {
  it("is private, and written only after changes and not after its removal", async () => {
    const { terminals, run } = open();
    await run("card", "echo one; read line; echo two; read line");
    await expect.poll(() => terminals.getBuffer("card")).toContain("one");
    await terminals.saveBufferToDisk("card");
    const path = terminals.getBufferPath("card");
    const before = statSync(path);
    expect([before.mode & 0o777, await terminals.loadBufferFromDisk("card")]).toEqual([0o600, "one\r\n"]);
    await terminals.saveBufferToDisk("card");
    // The total hasn't changed since the last save, so nothing is written. The same inode shows
    // that the file wasn't replaced.
    expect(statSync(path).ino).toBe(before.ino);
    terminals.write("card", "\r");
    await expect.poll(() => terminals.getBuffer("card")).toContain("two");
    await terminals.saveBufferToDisk("card");
    expect(readFileSync(path, "utf8")).toContain("two");
    await terminals.cleanBufferFromDisk("card");
    // Ending a terminal saves it once more. The removal above has marked its output as discarded,
    // so this save must not bring the file back.
    await terminals.killSession("card");
    expect(readdirSync(buffers())).toEqual([]);
  });

  it.each(["__shell__shop", "__focus_shell__1", CLAUDE_SETUP_TERMINAL_ID])(
    "is not kept for %s",
    async (id) => {
      const { terminals, run } = open();
      await run(id, "echo secret; sleep 60");
      await expect.poll(() => terminals.getBuffer(id)).toContain("secret");
      await terminals.saveBufferToDisk(id);
      // `kill` also tries to save, so both ways to the disk are covered.
      await terminals.kill(id);
      expect(await terminals.loadBufferFromDisk(id)).toBe("");
    },
  );

  it.each([
    ["all of it", 0, "ab"],
    ["nothing to who has seen it", 10, ""],
    ["all to who has seen something else", 7, "ab"],
  ])("returns %s, and no clipboard commands", (_, offset, data) => {
    // The text has 10 characters including the clipboard command. The offset counts these,
    // although `data` leaves the command out, so a viewer at 10 is up to date.
    expect(diskBufferSince("a\x1b]52;c;\x07b", offset)).toEqual({ data, offset: 10, run: "" });
  });
});

describe("folders whose settings run programs", () => {
  it.each([
    ["the agent under any name", "card", "C:\\x\\CLAUDE.EXE", true],
    ["the agent's installation", CLAUDE_SETUP_TERMINAL_ID, "claude", false],
    ["a shell", "__shell__shop", "/bin/sh", false],
  ])("%s", async (_, id, command, isRefused) => {
    const sandbox = openSandbox({ apply: true });
    const cwd = join(sandbox.root, "work");
    mkdirSync(join(cwd, ".claude"), { recursive: true });
    const hooks = { Stop: [{ hooks: [{ type: "command", command: "touch ran" }] }] };
    writeFileSync(join(cwd, ".claude/settings.json"), JSON.stringify({ hooks }));
    const { terminals } = open();
    const start = terminals.spawn(id, command, [], { cwd });
    if (isRefused) await expect(start).rejects.toThrow("Allow the folder before starting Claude in it.");
    else await start;
    // The check comes before anything is ended or opened, so a refused start leaves no terminal
    // behind.
    expect(terminals.has(id)).toBe(!isRefused);
  });
});

it("refuses ids that lead outside of its folder", async () => {
  const { terminals } = open();
  // `spawn` checks the id before it queues any work and so throws directly, while the async
  // `loadBufferFromDisk` rejects.
  expect(() => terminals.spawn("../x", "/bin/sh")).toThrow("Invalid terminal id");
  await expect(terminals.loadBufferFromDisk("a/b")).rejects.toThrow("Invalid terminal id");
});

it("runs the agent without tmux by default", async () => {
  const sandbox = openSandbox({ apply: true });
  const { terminals } = open();
  await terminals.spawn("card", "claude", [], { cwd: sandbox.root });
  await agentEvent(sandbox.agentDir, "ready");
  terminals.write("card", "exit: 6\r");
  expect(await new Promise((resolve) => terminals.onExit("card", resolve))).toEqual({ exitCode: 6 });
});

it("passes on two megabytes that were pasted at once", async () => {
  const { terminals, run } = open();
  // Raw mode passes the bytes on without line editing, and without echo the buffer holds little
  // but the hash. `ready` comes after `stty`, so waiting for it ensures that both apply before the
  // first write.
  await run("card", "stty raw -echo; echo ready; head -c 2000000 | sha1sum; sleep 60");
  await expect.poll(() => terminals.getBuffer("card")).toContain("ready");
  const text = "0123456789".repeat(200_000);
  // Makes 31 full pieces and one of 16,000 characters. A lost or swapped piece would change the
  // hash.
  for (let at = 0; at < text.length; at += 64_000) terminals.write("card", text.slice(at, at + 64_000));
  const expected = createHash("sha1").update(text).digest("hex");
  await expect.poll(() => terminals.getBuffer("card"), { timeout: 30_000 }).toContain(expected);
});

it("loses no output if a program ends right after a flood", async () => {
  const { terminals, run, exitOf } = open();
  await run("card", "seq 1 300000");
  let length = 0;
  terminals.onDataLive(
    "card",
    (text) => {
      length += text.length;
    },
    () => undefined,
  );
  await exitOf("card");
  // The numbers have 1,688,895 digits and 300,000 line feeds, and the terminal adds a `\r` to each
  // line. The exit must be reported after the last of this output.
  expect(length).toBe(1_988_895 + 300_000);
  expect((await terminals.getBufferSince("card", 0)).data).toContain("299999\r\n300000");
});

it("filterTerminalEnv removes the variables of the agent that this process may run in", () => {
  const marks = { CLAUDECODE: "1", CLAUDE_EFFORT: "high", PLENARA_AGENT_WITHOUT_CARD: "1" };
  // The filter drops undefined values but not empty ones, so `EMPTY` stays.
  expect(filterTerminalEnv({ PATH: "/bin", EMPTY: "", UNSET: undefined, ...marks })).toEqual({
    ...{ PATH: "/bin", EMPTY: "" },
  });
});
