/*
 * Exercises the Focus procedures through an in-process caller, so a call passes input validation,
 * the procedure and the session store without any HTTP. Before each test a hook opens a new
 * sandbox, builds a server context in it and takes the caller and the session manager from that
 * context. Tests mostly put sessions straight into the store with `open`, then read or change them
 * through the caller. Where a live agent, GitHub or a model would be needed, a spy replaces a
 * method of the manager, the workspace or a helper module. That relies on the context handing the
 * procedures the same objects that the tests hold.
 */
import { appendFileSync, mkdirSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import { type FocusSession, focusSetupPatchSchema } from "../../common/records/focus-session.js";
import { answerTool, git, makeRepo, openSandbox, type Sandbox } from "../../test/bench/index.js";
import { createAppCaller } from "../api/app-router.js";
import type { ServerContext } from "../api/context.js";
import { createServerContext } from "../boot/create-server-context.js";
import * as waiting from "../lib/wait.js";
import { getFocusAssetsDir } from "../store/paths.js";
import type { FocusManager } from "./manager/focus-manager.js";
import * as pullRequests from "./pull-requests/lookup.js";

/**
 * These four are assigned again before each test, so code that runs while the tests are being
 * collected must not read them.
 */
let sandbox: Sandbox;
let ctx: ServerContext;
let focus: ReturnType<typeof createAppCaller>["focus"];
let manager: FocusManager;

beforeEach(async () => {
  // Some spies replace exports of modules, which outlive the context of a single test, so they
  // have to be undone here.
  vi.restoreAllMocks();
  // The sandbox comes first, so that it is already in place when the context and its store are
  // created.
  sandbox = openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  focus = createAppCaller(ctx).focus;
  manager = await ctx.getFocusManager();
});

/**
 * Writes a session directly to the store and returns its id. Tests need this because
 * `focus.create` takes no input, and fields such as `runtime` or `timeEntries` must be there from
 * the start.
 */
async function open(fields: Partial<FocusSession> = {}): Promise<string> {
  return (await (await ctx.getFocusStore()).createFrom(fields.name ?? "", fields)).id;
}

/**
 * Meant for `toMatchObject`, which compares just these two properties and ignores the rest of the
 * error.
 */
const refusal = (code: string, message: string) => ({ code, message });

describe("a session in Focus", () => {
  it("can be created, named, copied, saved and deleted", async () => {
    const { id: sessionId } = await focus.create();
    await focus.updateSetup({ sessionId, patch: { name: "Research", color: "red" } });
    const copy = await focus.duplicate({ sessionId });
    expect(copy).toMatchObject({ name: "Research (copy)", color: "red", saved: false });
    // Saving as a template marks the session itself and adds no second record: the list below
    // still has two names.
    expect(await focus.saveAsTemplate({ sessionId })).toMatchObject({ saved: true, isTemplate: true });
    expect((await focus.list()).map(({ name }) => name)).toEqual(["Research", "Research (copy)"]);
    expect(await focus.discard({ sessionId })).toEqual({ ok: true });
    // Discarding twice is fine. The second call finds no session and still answers `ok`.
    expect(await focus.discard({ sessionId })).toEqual({ ok: true });
    expect((await focus.list()).map(({ name }) => name)).toEqual(["Research (copy)"]);
  });

  it("reports errors with the right code and message", async () => {
    const sessionId = "gone-1";
    const unknown = "Focus session not found";
    await expect(focus.get({ sessionId })).rejects.toMatchObject(refusal("NOT_FOUND", unknown));
    // `duplicate` goes through `edited` and `get` doesn't. So the same missing session comes back
    // with another code, and with its id in the message.
    await expect(focus.duplicate({ sessionId })).rejects.toMatchObject(
      refusal("BAD_REQUEST", `${unknown}: gone-1`),
    );
    // These ids fail because of their form, before any lookup. `gone-1` above has a valid form and
    // is merely not found. The rule also holds for ids inside a list.
    await expect(focus.get({ sessionId: "../a" })).rejects.toThrow("Invalid session id");
    await expect(focus.cardStates({ sessionIds: ["a.b"] })).rejects.toThrow("Invalid session id");
    await open({ name: "Beta" });
    // Names are compared trimmed and without regard to case, so this one clashes with `Beta`. The
    // message quotes the new name after trimming, not the existing one.
    const patch = { name: " beta " };
    await expect(focus.updateSetup({ sessionId: await open(), patch })).rejects.toMatchObject(
      refusal("BAD_REQUEST", 'A session named "beta" already exists'),
    );
  });

  // Null is a valid value in a patch and takes the field away. The last row shows that an unlisted
  // key makes the whole patch invalid, although `name` is fine, so `saved` can't be set this way.
  it.each<[string, object, boolean]>([
    ["a field taken away", { color: null, effort: null }, true],
    ["a model with a version", { subagentModel: "eu.claude:1[1m]" }, true],
    ["a model that reads as an option", { subagentModel: "a b" }, false],
    ["a field that isn't listed", { name: "Site", saved: true }, false],
  ])("checks a patch with %s: %j is valid: %s", (_, patch, isFine) => {
    expect(focusSetupPatchSchema.safeParse(patch).success).toBe(isFine);
  });

  it("counts the time of its running entry up to now", async () => {
    // The entries are measured from one fixed time. The summary reads the clock a little later,
    // and the rounding to minutes below absorbs that difference.
    const now = Date.now();
    const minutesAgo = (minutes: number) => new Date(now - minutes * 60_000).toISOString();
    const entry = { overrideMs: null, source: "run", loggedAt: null } as const;
    // The entry `now` has a stored end of a minute ago. Because it is the active one, it must
    // count up to the present instead.
    await open({
      timeEntries: [
        { ...entry, id: "past", start: minutesAgo(60), end: minutesAgo(50) },
        { ...entry, id: "logged", start: minutesAgo(60), end: minutesAgo(55), loggedAt: minutesAgo(1) },
        { ...entry, id: "now", start: minutesAgo(10), end: minutesAgo(1) },
      ],
      activeTimeEntryId: "now",
      detectedMcp: ["docs"],
    });
    const [summary] = await focus.list();
    // 10 minutes of `past`, 5 of `logged` and 10 of `now` make 25. With the stored end, `now`
    // would give 9 and the sum would be 24.
    expect(Math.round((summary?.trackedMs ?? 0) / 60_000)).toBe(25);
    // The entry with a `loggedAt` is left out here: 10 + 10 = 20.
    expect(Math.round((summary?.unloggedMs ?? 0) / 60_000)).toBe(20);
    // The session has no start time, like a local chat that has ended. So the summary uses the start of its last run.
    const lastSpawnedAt = minutesAgo(10);
    expect(summary).toMatchObject({ mcpCount: 1, running: false, isBlank: false, lastSpawnedAt });
  });
});

describe("the state that a session's page polls", () => {
  it("leaves out the record if the page has the latest one", async () => {
    const sessionId = await open({ name: "Site" });
    const { session } = await focus.get({ sessionId });
    // `updatedAt` works as the version of the record. A page sends back the one it has, and gets
    // `session: null` as long as that is still the latest, while live values such as `running`
    // come with each answer.
    const known = session?.updatedAt;
    expect(await focus.get({ sessionId, known })).toMatchObject({ session: null, running: false });
    // Saving gives the record another `updatedAt`, so the same `known` now brings back the whole
    // record.
    await focus.save({ sessionId });
    expect((await focus.get({ sessionId, known })).session).toMatchObject({ name: "Site", saved: true });
  });

  it("contains the agent's branch and its usage", async () => {
    const tree = join(sandbox.root, "tree");
    // The repository gets a second working tree on the branch `side`. It plays the folder that the
    // agent has moved to, while the session keeps pointing at the main one.
    const repo = await makeRepo({ sandbox, run: [["worktree", "add", "-q", "-b", "side", tree]] });
    const fields = { workingProjectDir: repo, claudeSessionId: "talk" };
    const sessionId = await open(fields);
    expect(await focus.get({ sessionId })).toMatchObject({ branch: "main", worktree: null, usage: null });
    // The session knows its conversation, but there is no transcript yet. That is another state
    // than having no conversation at all, which is checked at the end.
    expect(await focus.searchTranscript({ sessionId, query: "go" })).toEqual({ state: "missing" });

    // The transcript is found by its file name, which is the session's `claudeSessionId`. The name
    // of the project folder doesn't matter here.
    const folder = join(sandbox.claudeConfigDir, "projects", "any");
    mkdirSync(folder, { recursive: true });
    const startedAt = new Date().toISOString();
    // This line supplies the folder and the time that decide about the branch below. The answer
    // after it supplies the model and the tokens for the usage.
    const said = { type: "user", cwd: tree, timestamp: startedAt, message: { content: "let's go" } };
    const answer = { type: "assistant", message: { model: "opus", usage: { output_tokens: 1_000 } } };
    appendFileSync(join(folder, "talk.jsonl"), `${JSON.stringify(said)}\n${JSON.stringify(answer)}\n`);
    // Polled, because the usage needn't be there on the first call after the transcript has been
    // written.
    await expect.poll(async () => (await focus.get({ sessionId })).usage).toMatchObject({ costUsd: 0.02 });
    // The agent's folder only counts if it is from the current run.
    const store = await ctx.getFocusStore();
    const running = vi.spyOn(manager, "isRunning");
    // Each row holds whether the agent runs, when it was started, and the expected branch. The
    // folder of a stopped agent is ignored, and so is a line written a minute before the start. In
    // the last row the line and the start have the same time, which still counts as the current
    // run.
    const starts: [boolean, string, string][] = [
      [false, startedAt, "main"],
      [true, new Date(Date.now() + 60_000).toISOString(), "main"],
      [true, startedAt, "side"],
    ];
    for (const [isRunning, spawnedAt, branch] of starts) {
      running.mockReturnValue(isRunning);
      await store.setSpawnedAt(sessionId, spawnedAt);
      const worktree = branch === "side" ? { name: "tree" } : null;
      expect(await focus.get({ sessionId })).toMatchObject({ branch, worktree });
    }
    // The search ignores case, so `GO` finds `let's go`. The `index` of a result is what
    // `transcriptEntry` takes to fetch the full text.
    expect(await focus.searchTranscript({ sessionId, query: "GO" })).toMatchObject({
      state: "ok",
      results: [{ index: 0, snippet: "let's go" }],
    });
    expect(await focus.transcriptEntry({ sessionId, index: 0 })).toMatchObject({ text: "let's go" });

    // It has the same folder and conversation id as the first session. Its runtime alone makes the
    // branch and the usage null.
    const local = await open({ ...fields, runtime: "local" });
    expect(await focus.get({ sessionId: local })).toMatchObject({ branch: null, usage: null });
    const silent = await open();
    expect(await focus.searchTranscript({ sessionId: silent, query: "go" })).toEqual({
      state: "no-conversation",
    });
    expect(await focus.transcriptEntry({ sessionId: silent, index: 0 })).toBeNull();
  });
});

describe("the cards of sessions", () => {
  it("show turn, branch and pull request, in the requested order", async () => {
    const repo = await makeRepo({ sandbox });
    const pr = { number: 7, headRefName: "main", state: "OPEN" };
    // The `gh` command gets a prepared answer, so the pull request comes from here and not from
    // the network.
    answerTool(sandbox, { tool: "gh", args: ["pr", "view"], stdout: JSON.stringify(pr) });
    const [coded, plain] = [await open({ workingProjectDir: repo }), await open()];
    // The spy answers for both sessions, so even the one without a folder shows a turn.
    vi.spyOn(await ctx.getFocusWorkspace(), "turnState").mockReturnValue("waiting");
    const turn = "waiting";
    // `coded` was opened first but is asked for last, so the order comes from the request. The
    // unknown id is dropped without an error and leaves no gap.
    expect(await focus.cardStates({ sessionIds: [plain, "gone", coded] })).toMatchObject([
      { id: plain, turn, branch: null, pr: null },
      { id: coded, turn, branch: "main", pr: { number: 7 } },
    ]);
    // One more than the limit of 12. Repeated ids count too, as the length of the list is checked.
    await expect(focus.cardStates({ sessionIds: Array(13).fill(plain) })).rejects.toThrow();
  });

  it("don't wait if GitHub doesn't answer", async () => {
    const repo = await makeRepo({ sandbox });
    // The lookup never settles and the wait ends at once, so the time limit is reached without the
    // test having to sit it out. The card then keeps its branch and lacks only the pull request.
    vi.spyOn(pullRequests, "cachedPullRequest").mockReturnValue(new Promise(() => {}));
    vi.spyOn(waiting, "wait").mockResolvedValue();
    const sessionId = await open({ workingProjectDir: repo });
    expect(await focus.cardStates({ sessionIds: [sessionId] })).toMatchObject([{ branch: "main", pr: null }]);
  });
});

describe("an agent in Focus", () => {
  // The input schema wants exactly 16 hexadecimal digits. With another form, the calls would fail
  // there and never reach the refusals tested below.
  const menuId = "0123456789abcdef";
  type Call = (sessionId: string) => Promise<unknown>;
  // These are functions because the table below is built before the hook has run. `focus` is read
  // when they are called.
  const command: Call = (sessionId) => focus.sendCommand({ sessionId, text: "go" });
  const answer: Call = (sessionId) => focus.answerPrompt({ sessionId, menuId, index: 1 });
  const pause: Call = (sessionId) => focus.pauseTimer({ sessionId });

  // Null stands for a session that doesn't exist, and `{}` for one whose agent was never started.
  it.each<[string, Call, Partial<FocusSession> | null, string]>([
    ["no session", command, null, "Session not found"],
    ["no session", pause, null, "Session not found"],
    ["a chat without an agent", command, { runtime: "local" }, "Local sessions have no terminal"],
    ["a chat without an agent", answer, { runtime: "local" }, "Local sessions have no terminal"],
    ["an agent that doesn't run", command, {}, "Session is not running"],
    ["an agent that doesn't run", answer, {}, "Session is not running"],
    ["an agent that doesn't run", pause, {}, "Session is not running"],
  ])("refuses a call for %s", async (_, call, fields, message) => {
    const sessionId = fields ? await open(fields) : "gone";
    const before = await (await ctx.getFocusStore()).get(sessionId);
    await expect(call(sessionId)).rejects.toThrow(message);
    // `toBe` wants the very same object, so replacing the record with an equal one would fail too.
    expect(await (await ctx.getFocusStore()).get(sessionId)).toBe(before);
  });

  it("answers a question and pauses the timer while the agent is running", async () => {
    // Makes the session count as running without starting a process.
    vi.spyOn(manager, "isRunning").mockReturnValue(true);
    const answered = vi.spyOn(manager, "answerPrompt").mockResolvedValue({ freeText: true });
    const sessionId = await open();
    expect(await answer(sessionId)).toEqual({ freeText: true });
    expect(answered).toHaveBeenCalledWith(sessionId, menuId, 1);
    expect(await pause(sessionId)).toMatchObject({ timerPaused: true });
    expect(await focus.resumeTimer({ sessionId })).toMatchObject({ timerPaused: false });
  });

  it("sends a saved prompt with its images to an agent, and only the text to a local model", async () => {
    const injectText = vi.spyOn(manager, "injectText").mockResolvedValue();
    // Drops the first argument and joins the rest with commas, so the sent text shows which images
    // were passed: `Look:` with two images becomes `Look:,a.png,b.png`.
    const compose = vi.spyOn(manager, "composeInjectionText").mockImplementation((_, ...all) => all.join());
    const localChat = vi.spyOn(manager, "localChat").mockResolvedValue({ text: "local" });
    // Its error is a returned value, not an exception, and `inject` has to hand it on unchanged.
    const childQuery = vi.spyOn(manager, "childQuery").mockResolvedValue({ text: "", error: "no" });
    // Returns just the two ids that `inject` needs, ready to be spread into its input.
    async function withPrompt(fields: Partial<FocusSession>) {
      const sessionId = await open(fields);
      const prompt = { sessionId, name: "p", body: "Look:", images: ["a.png", "b.png"] };
      const { injections } = await focus.addInjection(prompt);
      return { sessionId, injectionId: injections[0]?.id ?? "" };
    }
    const main = { kind: "main" } as const;
    const agent = await withPrompt({});
    expect(await focus.inject({ ...agent, target: main })).toEqual({ text: "" });
    expect(injectText).toHaveBeenCalledWith(agent.sessionId, "Look:,a.png,b.png");

    const child = { kind: "child", childId: "c" } as const;
    expect(await focus.inject({ ...agent, target: child })).toEqual({ text: "", error: "no" });
    expect(childQuery).toHaveBeenCalledWith(agent.sessionId, "c", "Look:,a.png,b.png");

    const chat = await withPrompt({ runtime: "local" });
    // The agent's prompts have already gone through `compose`. Clearing forgets those calls but
    // keeps the replaced behavior, so the check below covers the local chat alone.
    compose.mockClear();
    expect(await focus.inject({ ...chat, target: main })).toEqual({ text: "local" });
    expect(localChat).toHaveBeenCalledWith(chat.sessionId, "Look:");
    expect(compose).not.toHaveBeenCalled();

    // The schema leaves `childId` optional for both kinds of target, so the procedure has to
    // refuse this combination itself.
    await expect(focus.inject({ ...agent, target: { kind: "child" } })).rejects.toMatchObject(
      refusal("BAD_REQUEST", "childId required for child injection"),
    );
    await expect(focus.inject({ ...agent, injectionId: "x", target: main })).rejects.toMatchObject(
      refusal("NOT_FOUND", "Injection not found"),
    );
  });

  it("stops the question of a side chat that is removed", async () => {
    // Watched but not replaced, so the manager's own method still runs.
    const dropChild = vi.spyOn(manager, "dropChild");
    const sessionId = await open();
    const { children } = await focus.addChild({ sessionId, model: "haiku" });
    const childId = children[0]?.id ?? "";
    expect((await focus.removeChild({ sessionId, childId })).children).toEqual([]);
    // Taking the child out of the record isn't enough, as the manager may still be waiting for its
    // answer. It is told the child's id alone, without the session.
    expect(dropChild).toHaveBeenCalledWith(childId);
  });
});

describe("the events of a session", () => {
  // Collects events until the stream ends, so it never returns for a stream that stays open. If
  // the stream fails, the collected events are lost and the error is passed on.
  const read = async (sessionId: string) => {
    const events = [];
    for await (const event of await focus.events({ sessionId })) events.push(event);
    return events;
  };

  it("end at once without a folder, and with an error message if they fail", async () => {
    await expect(read("gone")).rejects.toMatchObject(refusal("NOT_FOUND", "Session not found"));
    expect(await read(await open())).toEqual([{ kind: "hello", turn: "none", locked: false, paths: [] }]);
    const events = vi.spyOn(await ctx.getFocusWorkspace(), "events");
    // Fails after one event, so the error turns up while the stream is being read and not when it
    // is opened.
    events.mockImplementation(async function* () {
      yield { kind: "turns" };
      throw new Error("");
    });
    // A folder is needed, since the events of a session without one end at once.
    const broken = read(await open({ workingProjectDir: sandbox.root }));
    await expect(broken).rejects.toThrow("Cannot watch the working folder");
  });
});

it("shows the changes of a commit, whatever the user's git settings are", async () => {
  // By default git writes such a name in its headers as quoted octal codes. The check below wants
  // it readable.
  const repo = await makeRepo({ sandbox, files: { "ä.txt": "a\n" } });
  writeFileSync(join(repo, "ä.txt"), "b\n");
  await git(repo, "commit", "-qam", "change");
  // Mnemonic prefixes put other letters in place of `a/` and `b/`, and forced colors add escape
  // codes around the lines. Either would break code that parses the patch.
  await git(repo, "config", "diff.mnemonicPrefix", "true");
  await git(repo, "config", "color.ui", "always");
  const hash = (await git(repo, "rev-parse", "HEAD")).trim();
  const sessionId = await open({ workingProjectDir: repo });
  // A shortened hash in capitals is accepted as well.
  const { diff, truncated } = await focus.gitCommitDiff({ sessionId, hash: hash.slice(0, 8).toUpperCase() });
  expect([diff, truncated]).toEqual([expect.stringContaining("--- a/ä.txt\n+++ b/ä.txt\n"), false]);
  expect(diff).toContain("\n-a\n+b\n");
  // `main` is something git could resolve, but it isn't a hash. `--help` would reach git as an
  // option, and the last one is a digit too long.
  for (const refused of ["main", "--help", `${hash}0`])
    await expect(focus.gitCommitDiff({ sessionId, hash: refused })).rejects.toThrow("Invalid commit hash");
  // This has the form of a hash but matches no commit, which must also end as a refusal and not as
  // an internal error.
  await expect(focus.gitCommitDiff({ sessionId, hash: "00000000" })).rejects.toMatchObject({
    code: "BAD_REQUEST",
  });
});

it("lists attached files, newest first, and deletes only those", async () => {
  const sessionId = await open();
  expect(await focus.listFiles({ sessionId })).toEqual([]);
  const folder = join(getFocusAssetsDir(sessionId), "files");
  // The subfolder is there to show that the list contains files only.
  mkdirSync(join(folder, "sub"), { recursive: true });
  for (const [at, name] of ["old.txt", "new.txt"].entries()) {
    writeFileSync(join(folder, name), name);
    // `utimesSync` takes seconds, so the files get the times 1 and 2, and `new.txt` is listed with
    // 2,000 milliseconds. Its size is 7 because its content is its own name.
    utimesSync(join(folder, name), at + 1, at + 1);
  }
  expect(await focus.listFiles({ sessionId })).toEqual([
    { name: "new.txt", size: 7, mtimeMs: 2_000, absolutePath: join(folder, "new.txt") },
    expect.objectContaining({ name: "old.txt" }),
  ]);
  // The first name would lead out of the folder. Names of a wrong form and names without a file
  // get different messages.
  for (const [name, message] of [
    ["../../session.json", "Invalid file name"],
    [".hidden", "Invalid file name"],
    ["none.txt", "File not found"],
  ] as const)
    await expect(focus.deleteFile({ sessionId, name })).rejects.toThrow(message);
  expect(await focus.deleteFile({ sessionId, name: "new.txt" })).toEqual({ ok: true });
  expect((await focus.listFiles({ sessionId })).map(({ name }) => name)).toEqual(["old.txt"]);
});

it("merges changes to the same text or list from two windows, and refuses conflicting ones", async () => {
  const sessionId = await open();
  const noteId = (await focus.addNote({ sessionId, title: "Plan", text: "a\nb\nc" })).notes[0]?.id ?? "";
  const injectionId =
    (await focus.addInjection({ sessionId, name: "Ask", body: "a\nb\nc" })).injections[0]?.id ?? "";
  await focus.updateSetup({ sessionId, patch: { frontloadedContext: "a\nb\nc", skills: ["x"] } });
  // Plays one window that saves everything it shows. `began` is the text the window started from,
  // and both windows pass the same one, so the server can tell what each has changed.
  const saveAll = async (text: string, skills: string[]) => {
    const began = "a\nb\nc";
    await focus.updateNote({ sessionId, noteId, patch: { text }, began: { text: began } });
    await focus.updateInjection({ sessionId, injectionId, patch: { body: text }, began: { body: began } });
    return focus.updateSetup({
      sessionId,
      patch: { frontloadedContext: text, skills },
      began: { frontloadedContext: began, skills: ["x"] },
    });
  };
  await saveAll("A\nb\nc", ["x", "theirs"]);
  // The second window doesn't know about the first one's `A`. It changed only the last line, so
  // both changes survive. For the skills, each side's addition is kept, and their order is left
  // open.
  expect(await saveAll("a\nb\nC", ["x", "mine"])).toMatchObject({
    notes: [{ title: "Plan", text: "A\nb\nC" }],
    injections: [{ name: "Ask", body: "A\nb\nC" }],
    frontloadedContext: "A\nb\nC",
    skills: expect.arrayContaining(["x", "mine", "theirs"]),
  });
  // The stored first line is `A` by now, and this changes the same line from `a` to `other`. There
  // is no way to keep both.
  const clash = { sessionId, noteId, patch: { text: "other\nb\nc" }, began: { text: "a\nb\nc" } };
  await expect(focus.updateNote(clash)).rejects.toMatchObject({ code: "CONFLICT" });
});

it("refuses unknown fields only in strict schemas", async () => {
  const sessionId = await open();
  const { notes } = await focus.addNote({ sessionId, title: "To do", kind: "checklist" });
  const noteId = notes[0]?.id ?? "";
  const [note] = (await focus.addChecklistItem({ sessionId, noteId, text: "a" })).notes;
  const item = { sessionId, noteId, itemId: note?.items[0]?.id ?? "" };
  // `done` belongs to a checklist item and `createdAt` to neither patch.
  const more = { done: true, createdAt: "never" };
  await expect(focus.updateChecklistItem({ ...item, patch: more })).rejects.toThrow();
  const { injections } = await focus.addInjection({ sessionId, name: "p" });
  const changed = await focus.updateInjection({
    sessionId,
    injectionId: injections[0]?.id ?? "",
    patch: { body: "text", ...more },
  });
  // The unknown fields were dropped without an error, and nothing but the body has changed.
  expect(changed.injections).toEqual([{ ...injections[0], body: "text" }]);
  // One millisecond short of a minute.
  await expect(focus.addTimeEntry({ sessionId, date: "2026-03-10", durationMs: 59_999 })).rejects.toThrow();
});
