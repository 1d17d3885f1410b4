/*
 * Runs a real FocusWorkspace on a temporary repository, with terminals whose screens the tests set
 * by hand. A test starts an agent with `spawn`, collects a window's events with `listen`, then
 * redraws the screen or appends to the conversation file and checks what comes out: events, locks,
 * the turn log and calls to the workspace's needs. Events and turns are recorded in the
 * background, so most checks poll, while checks without polling rely on effects that are
 * synchronous or were awaited. The last tests call the event queue, the parsers and the clipboard
 * reader directly.
 */
import { appendFileSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import type { FocusLiveEvent } from "../../../common/focus/live-events.js";
import { answerTool, makeRepo, openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { parseEntries } from "../../agents/conversation/entry.js";
import { agentProjectDir } from "../../agents/conversation/find-conversation.js";
import type { ExitListener } from "../../agents/terminal/terminal-entry.js";
import { readClipboard } from "./copied-text.js";
import { parseCopyNotice } from "./copy-notice.js";
import { EventStream } from "./event-stream.js";
import { FocusWorkspace } from "./focus-workspace.js";
import { touchedPaths } from "./touched-paths.js";

/**
 * The first test shows how these screens are read: as the states "working", "waiting" and "idle".
 */
const WORKING = "✻ Pondering… (3s · esc to interrupt)";
const ASKING = "Do you want to go on?\n❯ 1. Yes\n  2. No\n";
const IDLE = "> ";

/** Terminals whose screens the test sets. */
class Screens {
  /**
   * A terminal counts as alive as long as it has an entry here, even if its screen is empty.
   */
  private readonly shown = new Map<string, string>();
  private readonly listeners = new Map<string, Set<() => void>>();
  private readonly exits = new Map<string, ExitListener[]>();

  /**
   * The screen must be stored before the listeners run, because they get no text and have to read
   * it with `screenText`.
   */
  draw(id: string, screen: string): void {
    this.shown.set(id, screen);
    for (const listener of this.listeners.get(id) ?? []) listener();
  }
  /**
   * Removes the screen first, so that listeners already see a dead terminal. They run
   * synchronously in the order of registration, which FocusWorkspace relies on to handle an exit
   * before the ActivityWatcher does.
   */
  exit(id: string): void {
    this.shown.delete(id);
    for (const listener of this.exits.get(id) ?? []) listener({ exitCode: 0 });
  }
  isAlive = (id: string) => this.shown.has(id);
  screenText = (id: string) => this.shown.get(id) ?? "";
  onExit = (id: string, listener: ExitListener) => {
    this.exits.set(id, [...(this.exits.get(id) ?? []), listener]);
  };
  onDataLive = (id: string, data: (text: string, offset: number) => void) => {
    const own = this.listeners.get(id) ?? new Set();
    // A wrapper for each registration keeps two registrations of the same function apart, so that
    // releasing one leaves the other in place.
    const listener = () => data("", 0);
    this.listeners.set(id, own.add(listener));
    return () => void own.delete(listener);
  };
}

let sandbox: Sandbox;
let folder: string;
let screens: Screens;
let workspace: FocusWorkspace;
let awake: boolean[];
let copies: [number, string][];
let lockFiles: boolean;
/**
 * Snapshots and screen checks can take longer than the second for which `expect.poll` waits by
 * default.
 */
const PATIENCE = { timeout: 30_000 };

beforeEach(async () => {
  sandbox = openSandbox({ apply: true });
  folder = await makeRepo({ sandbox, files: { "src/app.php": "old\n", "b.txt": "b\n" } });
  mkdirSync(join(sandbox.root, "snapshots"));
  [screens, awake, copies, lockFiles] = [new Screens(), [], [], true];
  workspace = new FocusWorkspace({
    terminal: screens,
    snapshotDirFor: (id) => join(sandbox.root, "snapshots", id),
    // Read again at each call, so a test can change `lockFiles` after the workspace has been
    // created.
    lockFiles: () => lockFiles,
    keepAwake: (on) => awake.push(on),
    onClaudeCopy: (_, chars, to) => copies.push([chars, to]),
    followConversation: async () => null,
  });
  onTestFinished(() => workspace.close());
});

/**
 * The conversation id must match the file name that `say` writes, or the agent's prompts and edits
 * aren't found.
 */
const session = (id = "s1") => ({ id, workingProjectDir: folder, claudeSessionId: `c-${id}` });

/** Starts an idle agent and returns its terminal. */
async function spawn(id = "s1"): Promise<string> {
  const terminal = `__focus__${id}`;
  // Draw before following the agent, so that its terminal is alive and idle when the workspace
  // first looks at it.
  screens.draw(terminal, IDLE);
  await workspace.beforeSpawn(session(id));
  await workspace.afterSpawn(session(id), terminal);
  return terminal;
}

async function listen(id = "s1"): Promise<FocusLiveEvent[]> {
  const events: FocusLiveEvent[] = [];
  // The returned array keeps growing until the test finishes, when the function from `subscribe`
  // ends the subscription.
  onTestFinished(await workspace.subscribe(id, folder, (event) => events.push(event)));
  return events;
}

/** Adds an entry to an agent's conversation. */
async function say(id: string, entry: object): Promise<void> {
  const dir = await agentProjectDir(folder);
  mkdirSync(dir, { recursive: true });
  appendFileSync(join(dir, `c-${id}.jsonl`), `${JSON.stringify(entry)}\n`);
}
const asks = (id: string, content: string) => say(id, { type: "user", message: { content } });
const edits = (id: string, file_path: string) =>
  say(id, {
    type: "assistant",
    message: { content: [{ type: "tool_use", name: "Edit", input: { file_path } }] },
  });

/**
 * Keeps the order and repetitions, so a test can compare the whole course of a turn, such as
 * "working 1" and then "idle 1".
 */
const turnsOf = (events: FocusLiveEvent[]) =>
  events.flatMap((event) => (event.kind === "turn" ? [`${event.state} ${event.turnId}`] : []));

it("reports a turn with a question in it, records it once and locks its files", async () => {
  const terminal = await spawn();
  // The second window shows another session in the same folder. It gets lock and file events, but
  // no turn events, because those go only to windows of the agent's own session.
  const [events, others] = [await listen(), await listen("other")];
  // This command was answered at once, so it started no turn.
  await asks("s1", "/model opus");
  await asks("s1", "Fix the app");
  screens.draw(terminal, WORKING);
  await expect.poll(() => turnsOf(events), PATIENCE).toEqual(["working 1"]);
  const { log } = await workspace.recordsOf(session());
  // The event is sent before the log has saved the turn, so wait for the entry separately.
  await expect.poll(() => log.list(), PATIENCE).toHaveLength(1);
  await edits("s1", join(folder, "src/app.php"));
  const save = (...paths: string[]) => workspace.assertFileWritable(folder, paths);
  // No polling is needed after the edit was added, because `assertFileWritable` reads the
  // conversation itself before it checks the locks.
  await expect(save("src/app.php")).rejects.toThrow(
    "Claude is working on src/app.php; try again when it finishes",
  );
  // "./src/" is normalized to "src", and the locked "src/app.php" starts with "src/", so a folder
  // can't be written while a file in it is locked.
  await expect(save("./src/")).rejects.toThrow("Claude is working on src/app.php");
  // A successful check also marks b.txt as the user's own write, so the write below causes no
  // `turnFile` event. The rejected paths were never marked.
  await expect(save("b.txt")).resolves.toBeUndefined();
  await expect(workspace.assertUnlocked(join(folder, "src"))).rejects.toThrow("Claude is working; try again");
  writeFileSync(join(folder, "src/app.php"), "new\n");
  writeFileSync(join(folder, "b.txt"), "mine\n");
  await expect
    .poll(() => events.filter(({ kind }) => kind === "turnFile"))
    .toMatchObject([{ path: "src/app.php" }]);
  await expect
    .poll(() => others.findLast(({ kind }) => kind === "lock"))
    .toMatchObject({
      locked: true,
      paths: ["src/app.php"],
    });
  // A question pauses the work: the touched files are cleared and the agent no longer counts as
  // working, so the same save now succeeds. The turn itself stays open and keeps its number 1 when
  // work goes on.
  screens.draw(terminal, ASKING);
  await expect.poll(() => turnsOf(events), PATIENCE).toHaveLength(2);
  await save("src/app.php");
  screens.draw(terminal, WORKING);
  await expect.poll(() => turnsOf(events), PATIENCE).toHaveLength(3);
  screens.draw(terminal, IDLE);
  await expect
    .poll(() => turnsOf(events), PATIENCE)
    .toEqual(["working 1", "waiting 1", "working 1", "idle 1"]);
  // `keepAwake` is called only when the value changes, so the question accounts for the false and
  // true in the middle.
  expect(awake).toEqual([true, false, true, false]);
  await expect.poll(async () => (await log.list()).at(0)?.endedAt, PATIENCE).toBeTruthy();
  // b.txt is listed although the user saved it: own writes are left out of locks and `turnFile`
  // events, but not out of the turn's recorded files.
  expect(await log.list()).toMatchObject([
    {
      prompt: "Fix the app",
      files: [
        { status: "M", path: "b.txt" },
        { status: "M", path: "src/app.php" },
      ],
    },
  ]);
});

it("sends few lists of locked files, not one for each file, while an agent unpacks an archive", async () => {
  const terminal = await spawn();
  const events = await listen();
  screens.draw(terminal, WORKING);
  await expect.poll(() => turnsOf(events), PATIENCE).toEqual(["working 1"]);
  const names = Array.from({ length: 500 }, (_, at) => `file-${at}.php`);
  for (const name of names) writeFileSync(join(folder, name), "");
  const locks = () => events.flatMap((event) => (event.kind === "lock" ? [event.paths.length] : []));
  // The last list must be complete, which shows that combining the events loses no file.
  await expect.poll(() => locks().at(-1), PATIENCE).toBe(names.length);
  expect(locks().length).toBeLessThan(names.length / 5);
});

it("ends the turn of a killed agent, reports that, and deletes its snapshots on request", async () => {
  const terminal = await spawn();
  const events = await listen();
  screens.draw(terminal, WORKING);
  await expect.poll(() => turnsOf(events), PATIENCE).toEqual(["working 1"]);
  screens.exit(terminal);
  // Checked without polling, because the exit is handled synchronously. Turn 0 marks an end that
  // the workspace reports itself, not one seen on the screen.
  expect(turnsOf(events)).toEqual(["working 1", "idle 0"]);
  expect(workspace.turnState("s1")).toBe("none");
  await workspace.forget("s1");
  expect(() => readFileSync(join(sandbox.root, "snapshots/s1/HEAD"))).toThrow("ENOENT");
});

it("records what an agent writes while it is being ended", async () => {
  const terminal = await spawn();
  const events = await listen();
  screens.draw(terminal, WORKING);
  await expect.poll(() => turnsOf(events), PATIENCE).toEqual(["working 1"]);
  const { log } = await workspace.recordsOf(session());
  // Wait until the start of the turn is in the log, so that last.txt is written after it and
  // counts as a change.
  await expect.poll(() => log.list(), PATIENCE).toHaveLength(1);
  let end = () => {};
  workspace.onKilled("s1", new Promise<void>((resolve) => (end = resolve)));
  expect(turnsOf(events)).toEqual(["working 1", "idle 0"]);
  writeFileSync(join(folder, "last.txt"), "");
  end();
  // Waits for the previous agent's last turn, which in turn waits for the promise given to
  // `onKilled`. After this the log can be read without polling.
  await workspace.beforeSpawn(session());
  expect(await log.list()).toMatchObject([{ end: true, files: [{ status: "A", path: "last.txt" }] }]);
});

it("keeps the turn open if the agent outlives the server, and closes it when the server has restarted", async () => {
  const terminal = await spawn();
  const events = await listen();
  screens.draw(terminal, WORKING);
  await expect.poll(() => turnsOf(events), PATIENCE).toEqual(["working 1"]);
  await workspace.close();
  // The closed workspace has released the terminal's output, so this redraw must not produce an
  // "idle" event.
  screens.draw(terminal, IDLE);
  expect(turnsOf(events)).toEqual(["working 1"]);
  // The same needs give the new workspace the same terminals and snapshot folders, as after a
  // restart.
  const next = new FocusWorkspace(workspace.needs);
  onTestFinished(() => next.close());
  expect(await (await next.recordsOf(session())).log.list()).toMatchObject([{ n: 1, endedAt: null }]);
  await next.afterSpawn(session(), terminal);
  const { log } = await next.recordsOf(session());
  await expect.poll(async () => (await log.list()).at(0)?.endedAt, PATIENCE).toBeTruthy();
});

it("doesn't count the user's saves as the agent's work if files aren't locked", async () => {
  lockFiles = false;
  const terminal = await spawn();
  const events = await listen();
  screens.draw(terminal, WORKING);
  await expect.poll(() => turnsOf(events), PATIENCE).toEqual(["working 1"]);
  await workspace.assertFileWritable(folder, ["b.txt"]);
  writeFileSync(join(folder, "b.txt"), "mine");
  // Wait until the file event has arrived, or the empty list below would prove nothing.
  await expect.poll(() => events.some(({ kind }) => kind === "fs")).toBe(true);
  expect(events.filter(({ kind }) => kind === "turnFile")).toEqual([]);
  // The setting only concerns single files; the folder as a whole is locked whenever an agent
  // works in it.
  await expect(workspace.assertUnlocked(folder)).rejects.toThrow("Claude is working");
});

it("reports a copy once while the notice is on the screen", async () => {
  const terminal = await spawn();
  // The second screen differs but holds the same notice, so it isn't reported again. The idle
  // screen makes the workspace forget the notice.
  for (const screen of [
    "copied 42 chars to clipboard",
    "copied 42 chars to clipboard .",
    IDLE,
    "copied 1 char to tmux buffer",
  ]) {
    screens.draw(terminal, screen);
    // Longer than the 300 ms between looks at the screen; otherwise a screen could be replaced
    // before it was read.
    await new Promise((resolve) => setTimeout(resolve, 350));
  }
  expect(copies).toEqual([
    [42, "clipboard"],
    [1, "tmux"],
  ]);
});

describe("events", () => {
  it("start with the current state, and end when the reader stops", async () => {
    const stop = new AbortController();
    const events = workspace.events("s1", folder, stop.signal);
    expect((await events.next()).value).toEqual({ kind: "hello", turn: "none", locked: false, paths: [] });
    expect((await events.next()).value).toEqual({ kind: "watch", mode: "ok" });
    // This read waits on an empty queue, so the abort has to wake it up for the generator to end.
    const next = events.next();
    stop.abort();
    expect(await next).toMatchObject({ done: true });
    await expect(workspace.events("s1", join(folder, "gone"), stop.signal).next()).rejects.toThrow("ENOENT");
  });

  it("are replaced by one overview if a window doesn't read them", async () => {
    const stop = new AbortController();
    const stream = new EventStream(() => ({ kind: "resync", turn: "idle", locked: false, paths: [] }));
    // Events 0 to 1999 fill the queue of 2,000. Event 2000 finds it full, so the overview replaces
    // everything including that event, and 2001 is queued behind it.
    for (let at = 0; at <= 2_001; at++) stream.push({ kind: "git", at });
    const events = stream.read(stop.signal);
    expect([(await events.next()).value, (await events.next()).value]).toMatchObject([
      { kind: "resync" },
      { at: 2_001 },
    ]);
    stop.abort();
  });
});

it("parses copy notices and the files in tool calls", () => {
  expect(parseCopyNotice("… copied 5 chars to tmux buffer (")).toEqual({ chars: 5, to: "tmux" });
  expect(parseCopyNotice("copied it")).toBeNull();
  const use = (input: object) =>
    JSON.stringify({ type: "assistant", message: { content: [{ type: "tool_use", input }] } });
  // The broken line and the call without a path are skipped, and the other paths keep their order.
  // The relative "b" stays as it is, because FollowedAgent resolves it later.
  const text = [use({ file_path: "/a" }), "{broken", use({ notebook_path: "b" }), use({})].join("\n");
  expect(touchedPaths(parseEntries(text))).toEqual(["/a", "b"]);
});

it("reads the copied text from the system's clipboard", async () => {
  vi.stubEnv("WAYLAND_DISPLAY", "wayland-0");
  // A failing wl-paste gives null, so xclip is asked next. Its final newline is kept, because only
  // the Windows branch removes one.
  answerTool(sandbox, { tool: "wl-paste", exit: 1 }, { tool: "xclip", stdout: "a text\n" });
  expect(await readClipboard("linux")).toBe("a text\n");
  answerTool(sandbox, { tool: "wl-paste", stdout: "another" });
  expect(await readClipboard("linux")).toBe("another");
});
