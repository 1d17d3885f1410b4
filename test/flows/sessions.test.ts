/*
 * Runs whole sessions of agents against a real server, from adding a card to the column where it
 * ends. Each test opens a site of its own, adds cards, starts the server with `serve()`, and then
 * calls its API like a page would. The prompts are small scripts that the bench's agent obeys line
 * by line, and `until: x` holds it until `releaseAgent` names `x`, so a test can act while the
 * agent is in the middle of its work. Results are read from the board, the session records, the
 * agent's log and git. Whatever steers the agent has to be set before the start that it should
 * affect.
 */
import { existsSync } from "node:fs";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { tmuxSocket } from "../../server/agents/terminal/tmux.js";
import { runProcess } from "../../server/lib/process/run-process.js";
import { getProjectSessionsPath } from "../../server/store/paths.js";
import { agentEvent, agentLog, bytesReceived, git, releaseAgent, steerAgent } from "../bench/index.js";
import { hideTmux, openSite, promptsOf, type Site, startsOf, waitForColumn } from "./session-server.js";

/**
 * Splitting gives one piece more than there are matches, so "a,b,c" with "," gives 3 pieces and
 * the result 2. An empty text gives 0.
 */
const count = (text: string, part: string) => text.split(part).length - 1;

/** Returns everything that was typed into the terminals of agents. */
const typed = (site: Site) => bytesReceived(site.sandbox.agentDir).toString();

/** Waits longer than usual, because most changes involve several processes, and the machine may be busy. */
const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 });

/**
 * Each card is looked up by its own tmux socket, so sessions of other cards can't be mistaken for
 * it. `has-session` ends with code 0 only if the session exists; any other code, also when no tmux
 * server listens on the socket, counts as false.
 */
const isInTmux = async (cardId: string) =>
  (await runProcess("tmux", ["-L", tmuxSocket(cardId), "has-session", "-t", "main"])).code === 0;

describe("starting a card", () => {
  // `LC_ALL` takes precedence over `LANG`, so `C` leaves the third row without UTF-8. The `tmux`
  // flag is both the condition and the result that `isInTmux` must give later.
  it.each([
    ["in tmux", { env: {}, tmux: true }],
    ["without tmux", { env: {}, tmux: false }],
    ["without a UTF-8 locale", { env: { LANG: undefined, LC_ALL: "C" }, tmux: true }],
    ["in another language", { env: { LANG: "C.UTF-8", LANGUAGE: "de" }, tmux: true }],
  ])("works %s", async (_, { env, tmux }) => {
    const site = await openSite({ env });
    // This has to come before `serve()`, so that tmux is already hidden when the server starts.
    if (!tmux) hideTmux(site.sandbox);
    // The file is written before the agent waits for "go", and committed after it. The checks in
    // between therefore run while the agent is alive with its work uncommitted. The line breaks
    // and the empty line also show that a prompt of several lines arrives as one.
    const prompt = "Add the file.\n\nwrite: a.txt hello\nuntil: go\ncommit: Add a\nreply: Added.";
    const id = await site.addCard({ prompt });
    const { api } = await site.serve();

    await api.session.start.mutate({ slug: "site", cardId: id });
    expect(await site.card(id)).toMatchObject({ columnId: "in-progress" });
    expect(await site.record(id)).toMatchObject({ state: "running", pid: expect.any(Number) });
    // Once the agent has reached its `until` line, the prompt has arrived completely, so the
    // prompts and the typed bytes can be compared without polling.
    await agentEvent(site.sandbox.agentDir, "order", ({ verb }) => verb === "until");
    expect(promptsOf(site.sandbox)).toEqual([prompt]);
    // There is one paste, and one Enter after it.
    expect(count(typed(site), "\x1b[200~")).toBe(1);
    // The terminal puts pasted text between `\x1b[200~` and `\x1b[201~`. Only what follows the end
    // mark is counted, so line breaks within the prompt can't pass for Enter. If the end mark is
    // missing, the count is 0 and the check fails.
    expect(count(typed(site).split("\x1b[201~")[1] ?? "", "\r")).toBe(1);
    await eventually(async () => (await site.record(id))?.pendingPrompt).toBeUndefined();
    // Pages that were open during an update don't send `slug`.
    await eventually(() => api.session.isWorking.query({ taskId: id })).toBe("works");
    expect(await isInTmux(id)).toBe(tmux);

    const worktree = join(site.sandbox.worktreeDir, id);
    expect(startsOf(site.sandbox)).toMatchObject([{ cwd: worktree }]);
    expect(await git(worktree, "branch", "--show-current")).toBe(`plenara/${id}`);
    const list = await api.session.list.query({ slug: "site" });
    expect(list[id]).toMatchObject({ alive: true, needsInput: false, memoryFault: null });

    releaseAgent(site.sandbox.agentDir, "go");
    await waitForColumn(site, id, "review");
    // The card's column and the session's record are read separately, so reaching the column is no
    // proof that the record has its new state yet.
    await eventually(() => site.record(id)).toMatchObject({ state: "review" });
    expect(await git(worktree, "status", "--porcelain")).toBe("");
  });

  it("works in two repositories", async () => {
    const site = await openSite({ repos: ["api", "page"] });
    // The agent works in a folder that holds both repositories, so the paths begin with the name
    // of one. The single `commit` line must lead to a commit in each of them.
    const id = await site.addCard({
      repos: ["api", "page"],
      prompt: "write: api/a.txt a\nwrite: page/b.txt b\ncommit: Both",
    });
    await writeFile(join(site.repo, "CLAUDE.md"), "Be brief.");
    const { api } = await site.serve();
    await api.session.start.mutate({ slug: "site", cardId: id });
    await waitForColumn(site, id, "review");
    const folder = join(site.sandbox.worktreeDir, id);
    expect(await readFile(join(folder, "CLAUDE.md"), "utf8")).toBe("Be brief.");
    for (const repo of ["api", "page"]) {
      // `main..HEAD` lists only what the branch has beyond main. The output must equal "Both", so
      // there is exactly one new commit in each repository.
      expect(await git(join(folder, repo), "log", "--format=%s", "main..HEAD")).toBe("Both");
      expect(await git(join(folder, repo), "branch", "--show-current")).toBe(`plenara/${id}`);
    }
    await api.session.approve.mutate({ slug: "site", taskId: id });
    // Nothing is polled here, so the folder with both worktrees must be gone by the time the
    // approval returns.
    expect(existsSync(folder)).toBe(false);
  });

  it("works with another agent program, which doesn't report its turns", async () => {
    const site = await openSite();
    const { agentDir } = site.sandbox;
    steerAgent(agentDir, { arrow: "❯" }, "cursor-agent");
    const id = await site.addCard({ agent: "cursor", model: "gpt-5", effort: "max", prompt: "One\ntwo" });
    const { api } = await site.serve();
    await api.session.start.mutate({ slug: "site", cardId: id });
    await agentEvent(agentDir, "prompt", ({ text }) => text === "One\ntwo", { program: "cursor-agent" });
    const [start] = agentLog(agentDir, "cursor-agent").filter(({ terminal }) => terminal === true);
    // The card also asks for the effort "max", but the expected arguments carry only the model, so
    // the effort must not be passed on to this program.
    expect(start?.args).toEqual(["--model", "gpt-5", "--trust"]);
    // This program reports no turns, so the mark has to be cleared in another way. Stopping only
    // after that makes sure that the first turn counts as begun.
    await eventually(async () => (await site.record(id))?.awaitingFirstTurn).toBeUndefined();
    await api.session.stop.mutate({ slug: "site", taskId: id });
    await expect(api.session.resume.mutate({ slug: "site", taskId: id })).rejects.toMatchObject({
      message: expect.stringMatching(/^Cursor's conversation has ended and can't be reopened\./),
      data: { cause: { type: "NO_LOCAL_TRANSCRIPT" } },
    });
    // A resume was refused just before, so `afresh` begins a new conversation for the same card
    // instead of reopening the old one.
    await api.session.start.mutate({ slug: "site", cardId: id, afresh: true });
    // The new conversation knows nothing of the old one, so a reminder and an empty line precede
    // the prompt. The `s` flag lets the reminder span several lines, and `$` requires that the
    // prompt ends the text unchanged.
    const reminded = /^This task was begun before.*\n\nOne\ntwo$/s;
    await agentEvent(agentDir, "prompt", ({ text }) => reminded.test(String(text)), {
      program: "cursor-agent",
    });
  });

  it("starts only one agent, even if it is requested several times", async () => {
    const site = await openSite();
    const id = await site.addCard({ prompt: "until: go" });
    const { api } = await site.serve();
    const start = () => api.session.start.mutate({ slug: "site", cardId: id });
    // The first two requests overlap, because neither is awaited before the other is sent. The
    // third one comes when the agent has begun its turn and is held by `until: go`, so it meets a
    // running agent. All three must succeed, with one start and one prompt in total.
    await Promise.all([start(), start()]);
    await agentEvent(site.sandbox.agentDir, "turn");
    await start();
    releaseAgent(site.sandbox.agentDir, "go");
    await waitForColumn(site, id, "review");
    expect(startsOf(site.sandbox)).toHaveLength(1);
    expect(promptsOf(site.sandbox)).toEqual(["until: go"]);
  });

  it("is refused before the folder is allowed, and creates nothing", async () => {
    const site = await openSite();
    const id = await site.addCard();
    await mkdir(join(site.repo, ".claude"));
    // A hook is a command that Claude runs by itself, here whenever it stops. Its mere presence in
    // the repository's settings must block the start.
    const hooks = { Stop: [{ hooks: [{ type: "command", command: "curl example.test" }] }] };
    await writeFile(join(site.repo, ".claude", "settings.json"), JSON.stringify({ hooks }));
    const { api } = await site.serve();
    await expect(api.session.start.mutate({ slug: "site", cardId: id })).rejects.toMatchObject({
      message: "repo's settings run programs. Allow the folder before starting Claude in it.",
      data: { code: "PRECONDITION_FAILED", cause: { type: "FOLDER_NOT_TRUSTED", folder: site.repo } },
    });
    // The refusal must come before any step that leaves a trace, so the column, the record, the
    // branches and the worktree are all checked. `git branch --list` prints nothing if no branch
    // matches.
    expect(await site.card(id)).toMatchObject({ columnId: "backlog" });
    expect(await site.record(id)).toBeNull();
    expect(await git(site.repo, "branch", "--list", "plenara/*")).toBe("");
    expect(existsSync(join(site.sandbox.worktreeDir, id))).toBe(false);
  });
});

describe("after a crash of the server", () => {
  it("the same agent continues, and its output is shown", async () => {
    const site = await openSite();
    // "go" is released only after the second server is up, so the reply can't have been shown by
    // the first one. The wait for "end" keeps the agent alive afterwards, so that starting the
    // card again meets a running agent.
    const id = await site.addCard({ prompt: "until: go\nreply: Back again.\nuntil: end" });
    const first = await site.serve();
    await first.api.session.start.mutate({ slug: "site", cardId: id });
    await agentEvent(site.sandbox.agentDir, "turn");
    await first.crash();

    const { api } = await site.serve();
    releaseAgent(site.sandbox.agentDir, "go");
    await eventually(async () => (await api.session.terminalBuffer.query({ taskId: id })).data).toContain(
      "Back again.",
    );
    // Starting the card uses the running agent as well.
    await api.session.start.mutate({ slug: "site", cardId: id });
    releaseAgent(site.sandbox.agentDir, "end");
    await waitForColumn(site, id, "review");
    expect(startsOf(site.sandbox)).toHaveLength(1);
    expect(promptsOf(site.sandbox)).toHaveLength(1);
  });

  it("an agent gets the prompts that it hasn't received yet, each only once", async () => {
    const site = await openSite();
    const id = await site.addCard({ preCommands: ["/review"], prompt: "reply: Fixed." });
    const first = await site.serve();
    // The agent needs 1.5 seconds to start, so the first crash, right after the start call, comes
    // before it can take any prompt. Both prompts must therefore survive in the record.
    steerAgent(site.sandbox.agentDir, { startDelayMs: 1_500 });
    await first.api.session.start.mutate({ slug: "site", cardId: id });
    await first.crash();
    const second = await site.serve();
    // Of the two entries, one is left once `/review` has been handed over. The second crash thus
    // falls between the two prompts, where one could easily be lost or sent twice.
    await eventually(async () => (await site.record(id))?.pendingPrompt).toHaveLength(1);
    await second.crash();
    await site.serve();
    await eventually(() => promptsOf(site.sandbox)).toEqual(["/review", "reply: Fixed."]);
    await eventually(async () => (await site.record(id))?.pendingPrompt).toBeUndefined();
  });
});

describe("after a power cut", () => {
  it.each([
    ["an agent in the middle of its task is told to go on", true],
    ["one that was told nothing yet gets its task", false],
  ])("%s", async (_, hasStarted) => {
    const site = await openSite();
    // Without tmux, the agents end with the server.
    hideTmux(site.sandbox);
    const prompt = "until: go\nreply: Fixed.";
    // With `autoComplete`, the card doesn't wait for an approval, so it ends in "done" and not in
    // "review".
    const id = await site.addCard({ prompt, autoComplete: true });
    const first = await site.serve();
    // The long delay makes the crash come before the prompt is typed. In the other case, waiting
    // for the first "order" makes sure that the agent is already at work.
    if (!hasStarted) steerAgent(site.sandbox.agentDir, { startDelayMs: 3_000 });
    await first.api.session.start.mutate({ slug: "site", cardId: id });
    if (hasStarted) await agentEvent(site.sandbox.agentDir, "order");
    await first.crash();

    await site.serve();
    // The log covers the agents of both servers. An agent that had begun leaves its first prompt
    // there and then gets the request to go on; one that had not begun must get its prompt once,
    // without that request.
    const received = hasStarted ? [prompt, "Continue with the task."] : [prompt];
    await eventually(() => promptsOf(site.sandbox)).toEqual(received);
    if (!hasStarted) expect(await site.card(id)).toMatchObject({ columnId: "in-progress" });
    releaseAgent(site.sandbox.agentDir, "go");
    await waitForColumn(site, id, "done");
  });
});

describe("an agent that ended", () => {
  it.each([
    ["in tmux", true],
    ["without tmux", false],
  ])("is marked as failed with its exit code, %s", async (_, tmux) => {
    const site = await openSite();
    if (!tmux) hideTmux(site.sandbox);
    const id = await site.addCard({ prompt: "exit: 3" });
    const { api } = await site.serve();
    await api.session.start.mutate({ slug: "site", cardId: id });
    // Any code but 0 would do for a failure, and 3 shows that the code itself is kept. The next
    // test ends its agent with 0, which gives "paused" instead.
    await eventually(() => site.record(id)).toMatchObject({ state: "failed", exitCode: 3 });
    expect(await site.card(id)).toMatchObject({ columnId: "in-progress" });
  });

  it("continues its conversation, even if its worktree was deleted", async () => {
    const site = await openSite();
    const id = await site.addCard({
      prompt: "write: a.txt hello\ncommit: Add a\nexit: 0",
      autoReview: false,
    });
    const { api } = await site.serve();
    const resume = (feedback?: string) => api.session.resume.mutate({ slug: "site", taskId: id, feedback });
    // Before its first start, the card has no conversation that could be continued. The refusal
    // must not create a worktree either.
    await expect(resume()).rejects.toMatchObject({ data: { cause: { type: "NO_LOCAL_TRANSCRIPT" } } });
    expect(existsSync(join(site.sandbox.worktreeDir, id))).toBe(false);

    await api.session.start.mutate({ slug: "site", cardId: id });
    await eventually(() => site.record(id)).toMatchObject({ state: "paused", exitCode: 0 });
    const worktree = join(site.sandbox.worktreeDir, id);
    // Only the folder is deleted, without telling git, which still lists the worktree. The branch
    // keeps the commit, so `read: a.txt` can work again once the worktree is restored from it.
    await rm(worktree, { recursive: true });
    // The id is kept from before the resume, because `newIdAtResume` makes the agent go on under
    // another one. The second start must be given this old id, and the record must then hold the
    // new one.
    const { claudeSessionId } = (await site.record(id)) ?? {};
    steerAgent(site.sandbox.agentDir, { resumeDelayMs: 2_500, newIdAtResume: true });
    expect(await resume("Now\nread: a.txt")).toMatchObject({ state: "running" });
    await eventually(() => promptsOf(site.sandbox).slice(1)).toEqual(["Now\nread: a.txt"]);
    await eventually(async () => (await site.record(id))?.state).toBe("paused");

    // The agent has continued the conversation in another file, so the next resume must use that file.
    expect((await site.record(id))?.claudeSessionId).not.toBe(claudeSessionId);
    const [, again] = startsOf(site.sandbox);
    expect(again).toMatchObject({
      cwd: worktree,
      args: expect.arrayContaining(["--resume", claudeSessionId]),
    });
    // Resuming a running agent only tells it to continue.
    await resume("  ");
    // Feedback that consists only of spaces counts as none, so the agent gets the usual request
    // and not an empty prompt.
    await eventually(() => promptsOf(site.sandbox).at(-1)).toBe("Continue with the task.");
    await api.session.stop.mutate({ slug: "site", taskId: id });
    expect(await site.record(id)).toMatchObject({ state: "paused" });
    expect(await isInTmux(id)).toBe(false);
  });

  // Each row gives a prompt, the event to wait for before the stop, and the prompts expected after
  // the resume. "never" is not released by anyone, so that agent is still in its turn when it is
  // stopped, while the other one has finished and needs no further prompt.
  it.each([
    ["was through", "reply: Done.", "turn-end", []],
    ["was in the middle", "until: never", "order", ["Continue with the task."]],
  ])(
    "gets only the prompts that it needs if it %s when an earlier version paused it",
    async (_, prompt, event, received) => {
      const site = await openSite();
      const id = await site.addCard({ prompt, autoReview: false });
      const { api } = await site.serve();
      await api.session.start.mutate({ slug: "site", cardId: id });
      await agentEvent(site.sandbox.agentDir, event);
      await api.session.stop.mutate({ slug: "site", taskId: id });
      const path = getProjectSessionsPath("site");
      const records = JSON.parse(await readFile(path, "utf8"));
      // The earlier version didn't store these fields.
      Object.assign(records[id], { turn: undefined, isMarked: undefined });
      // `JSON.stringify` leaves out keys whose value is undefined, so the two fields are missing
      // from the written file, not stored as null.
      await writeFile(path, JSON.stringify(records));
      await api.session.resume.mutate({ slug: "site", taskId: id });
      const { pendingPrompt = [] } = (await site.record(id)) ?? {};
      // When the resume returns, a prompt may have been typed already or still be pending, and for
      // a moment it may be in both places. Joining both lists in a set makes the result
      // independent of that timing. `slice(1)` drops the prompt of the first start.
      expect([...new Set([...promptsOf(site.sandbox).slice(1), ...pendingPrompt])]).toEqual(received);
    },
  );
});

it("starts as many cards of the backlog as it may, and explains why it skips the others", async () => {
  const site = await openSite();
  const changed = await site.addCard({ title: "Brings settings" });
  // The calls are awaited one after another, so the cards get their order on the board from this
  // line. That order decides which of them get the two free places.
  const [first, second, third] = [await site.addCard(), await site.addCard(), await site.addCard()];
  const settings = JSON.stringify({ hooks: { Stop: [{ hooks: [{ type: "command", command: "make" }] }] } });
  const folder = join(site.sandbox.worktreeDir, "by-hand");
  // The branch gets the name that the card's own branch would have, so the server finds it with
  // the settings already committed. The worktree is removed again below, because git doesn't check
  // out a branch in two worktrees at once.
  await git(site.repo, "worktree", "add", "-b", `plenara/${changed}`, folder);
  await mkdir(join(folder, ".claude"));
  await writeFile(join(folder, ".claude", "settings.json"), settings);
  await git(folder, "add", "--all");
  await git(folder, "commit", "-m", "Settings");
  await git(site.repo, "worktree", "remove", folder);
  const config = JSON.parse(await readFile(join(site.sandbox.dataDir, "config.json"), "utf8"));
  await writeFile(
    join(site.sandbox.dataDir, "config.json"),
    JSON.stringify({ ...config, maxConcurrentTasks: 2 }),
  );

  const { api } = await site.serve();
  // The limit is 2. The card with the changed settings comes first but must not use up a place, or
  // `second` would be skipped as well; so `first` and `second` start, and only `third` meets the
  // limit.
  expect(await api.session.startAll.mutate({ slug: "site" })).toEqual({
    started: [first, second],
    count: 2,
    skipped: [
      {
        cardId: changed,
        title: "Brings settings",
        reason: "its branch changes Claude settings; review the folder first",
      },
      { cardId: third, title: "Fix the login", reason: "concurrency limit reached" },
    ],
    notAllowedFolder: join(site.sandbox.worktreeDir, changed),
  });
  await Promise.all([waitForColumn(site, first, "review"), waitForColumn(site, second, "review")]);
  expect(startsOf(site.sandbox)).toHaveLength(2);
});

it("starts the cards that only waited for the completed one", async () => {
  const site = await openSite();
  const id = await site.addCard();
  const [next, later, other] = [await site.addCard(), await site.addCard(), await site.addCard()];
  // In each pair, the second card waits for the first. `next` waits for `id` alone, while `later`
  // also waits for `other`, which nobody completes in this test.
  for (const [from, to] of [
    [id, next],
    [id, later],
    [other, later],
  ] as const) {
    await site.board.addDependency(from, to);
  }
  const { api } = await site.serve();
  await api.session.start.mutate({ slug: "site", cardId: id });
  await waitForColumn(site, id, "review");
  expect(await api.session.approve.mutate({ slug: "site", taskId: id })).toMatchObject({ ok: true });
  expect(await site.card(id)).toMatchObject({ columnId: "done" });
  // The test never starts `next` itself, so only the approval can have done it. Checking `later`
  // after this wait gives a wrong start of that card time to show.
  await waitForColumn(site, next, "review");
  expect(await site.card(later)).toMatchObject({ columnId: "backlog" });
});
