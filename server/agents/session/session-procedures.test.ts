/*
 * Calls the session procedures through the app's router, so that the checks of their input run
 * too. Each test gets its own sandbox, server context and a project whose slug is `site`. Cards
 * and session records are made through the real managers, and `cat` or `echo` takes the place of
 * an agent in the terminal. A session therefore counts as running only after a test has opened a
 * terminal under the card's id, whatever its record says.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import type { Card } from "../../../common/records/board.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import { makeRepo, openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import type { OpenedContext } from "../../boot/create-server-context.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { recordTokenOutcome, tokenFingerprint } from "../../store/cloud/token-outcome.js";
import { PERMISSION_PROMPT } from "./hook-events.js";

let sandbox: Sandbox;
let ctx: OpenedContext;
let session: ReturnType<typeof createAppCaller>["session"];

// The sandbox comes first because the context and the repository are made within it. The terminals
// are killed after each test, since `cat` would otherwise wait for input forever.
beforeEach(async () => {
  sandbox = openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  session = createAppCaller(ctx).session;
  onTestFinished(() => ctx.terminalManager.killAll());
  await ctx.registry.add(await makeRepo({ sandbox }), "Site");
});

/**
 * Creates a card in two steps: first with the fields that each test needs, then with `changes`,
 * such as `notes`, which override them. Returns the id under which the tests also file the session
 * and the terminal.
 */
async function addCard(changes: Partial<Card> = {}): Promise<string> {
  const board = await ctx.getBoardManager("site");
  const { id } = await board.createCard({
    ...{ title: "Login", prompt: "Do it.", columnId: "backlog", isolation: "direct", baseRef: "" },
  });
  await board.updateCard(id, changes);
  return id;
}

/** Opens a terminal that shows what is typed into it. It runs no agent. */
const openTerminal = (id: string) => ctx.terminalManager.spawn(id, "cat", []);

it("refuses ids that could lead to other paths", async () => {
  // Both ids contain a slash. The same message is expected for `taskId` and `feedbackCardId`, so
  // the two inputs have to follow the same rule.
  const refused = { code: "BAD_REQUEST", message: expect.stringContaining("That is not the id of a card.") };
  await expect(session.terminalBuffer({ taskId: "../config" })).rejects.toMatchObject(refused);
  await expect(session.prepareRevision({ slug: "site", feedbackCardId: "a/b" })).rejects.toMatchObject(
    refused,
  );
});

describe("list", () => {
  it.each([
    ["an older token", { recorded: "older" }, "stale"],
    ["an older token that its servers ask for anew", { recorded: "older", transport: "stdio" }, null],
    ["the same token", { recorded: "token" }, null],
    ["no noted token", { recorded: "" }, null],
    [
      "a token that the cloud refused since",
      { recorded: "token", transport: "stdio", refused: true },
      "rejected",
    ],
  ] as const)(
    "reports for a running session with %s whether it can reach the memory",
    async (_, facts, expected) => {
      // This is the token that the server has now. The fingerprint recorded below stands for the
      // token that the agent started with, and the expected fault follows from comparing the two.
      vi.stubEnv("VOXBURY_API_TOKEN", "token");
      // The outcome is noted in every case, as 200 unless the case says `refused`, so that the
      // result doesn't depend on what an earlier case noted for the same token.
      recordTokenOutcome("token", "refused" in facts ? 403 : 200, { error: "Invalid API token" });
      const [alive, dead] = [await addCard(), await addCard()];
      const sessions = await ctx.getSessionManager("site");
      for (const id of [alive, dead]) {
        await sessions.create(id, sandbox.home);
        const transport = "transport" in facts ? facts.transport : "http";
        await sessions.setBrainTokenFingerprint(id, tokenFingerprint(facts.recorded), transport);
      }
      // Only the first card gets a terminal. The second has an equal record, so its null for
      // `memoryFault` shows that a session that isn't running reports no fault, even with an old
      // or refused token.
      await openTerminal(alive);
      expect(await session.list({ slug: "site" })).toMatchObject({
        [alive]: { alive: true, needsInput: false, memoryFault: expected, contextWarning: null },
        [dead]: { alive: false, needsInput: false, memoryFault: null, contextWarning: null },
      });
    },
  );
});

it("lists a request for permission until the agent works again", async () => {
  const taskId = await addCard();
  const sessions = await ctx.getSessionManager("site");
  await sessions.create(taskId, sandbox.home);
  await sessions.updateActivity(taskId, PERMISSION_PROMPT);
  await openTerminal(taskId);
  const activity = async () => (await session.list({ slug: "site" }))[taskId]?.latestActivity;
  expect(await activity()).toMatchObject({ text: PERMISSION_PROMPT });
  // `cat` repeats this text, so it arrives as output of the terminal, as if the agent had printed
  // it while working. The output comes later than the write, hence the polling below.
  ctx.terminalManager.write(taskId, "esc to interrupt");
  await expect.poll(activity).toBeNull();
});

it("refuses to compact a session that isn't running, and keeps its warning", async () => {
  const taskId = await addCard();
  const sessions = await ctx.getSessionManager("site");
  await sessions.create(taskId, sandbox.home);
  // `tokens` asks for the warning to be dismissed as well. Because the check for a running
  // terminal comes first, the call fails before anything is stored, and `contextDismissedAt` stays
  // undefined.
  await expect(session.compact({ slug: "site", taskId, tokens: 5 })).rejects.toMatchObject({
    code: "PRECONDITION_FAILED",
    message: "That session is not running, so there is nothing to compact.",
  });
  expect((await sessions.get(taskId))?.contextDismissedAt).toBeUndefined();
  // Without a terminal, sending a text isn't an error: the caller gets `delivered: false` and can
  // decide what to do.
  expect(await session.sendText({ slug: "site", taskId, text: "Hello" })).toEqual({ delivered: false });
});

it("sends a text even to an agent that a new server hasn't found yet", async () => {
  const taskId = await addCard();
  const sessions = await ctx.getSessionManager("site");
  await sessions.create(taskId, sandbox.home);
  // The recorded socket is the difference from the test above, where a card without one got
  // `delivered: false`.
  await sessions.setTmuxSocket(taskId, "outlived");
  // Not awaited here, because the terminal opens only after the call has begun. Awaiting it first
  // would leave the text without a terminal to go to.
  const said = session.sendText({ slug: "site", taskId, text: "Hello" });
  await openTerminal(taskId);
  expect(await said).toEqual({ delivered: true });
});

it("replays an ended terminal from its file, once", async () => {
  const taskId = await addCard();
  expect(await session.terminalBuffer({ taskId })).toMatchObject({ data: "", offset: 0, alive: false });
  await ctx.terminalManager.spawn(taskId, "echo", ["Good bye"]);
  await expect.poll(() => ctx.terminalManager.isAlive(taskId)).toBe(false);
  // Saved explicitly, so that the file is complete before the second context reads it.
  await ctx.terminalManager.saveBufferToDisk(taskId);

  // A second context has its own terminal manager, which never ran this terminal. What it returns
  // can therefore only come from the file.
  const later = createAppCaller(createServerContext(defaultConfig())).session;
  const saved = await later.terminalBuffer({ taskId });
  expect(saved).toMatchObject({ data: expect.stringContaining("Good bye"), alive: false });
  // The offset from the first answer marks the end of what the caller already has, so asking again
  // from there returns no text and the terminal doesn't show it twice.
  expect(await later.terminalBuffer({ taskId, offset: saved.offset })).toMatchObject({ data: "" });
});

it.each([
  ["  Two  words ", "Two  words", "/rename Two words"],
  ["\u0001\u0002", "\u0001\u0002", null],
])("renames a card to %j, together with its running conversation", async (title, stored, command) => {
  // The same rename runs twice, first without and then with a terminal. Only the second may report
  // `liveRenamed`, and only if something is left of the title for a command: the two control
  // characters are stored on the card, but leave no name for the agent.
  const cardId = await addCard();
  const rename = () => session.renameCard({ slug: "site", cardId, title });
  expect(await rename()).toEqual({ liveRenamed: false });
  // The stored title loses its outer spaces but keeps the two inner ones. Only the name for the
  // agent has them reduced to one.
  expect(await (await ctx.getBoardManager("site")).getCard(cardId)).toMatchObject({ title: stored });
  await openTerminal(cardId);
  expect(await rename()).toEqual({ liveRenamed: command !== null });
});

describe("prepareRevision", () => {
  // A card's link to its design is kept as JSON within its notes, so the cases can also pass notes
  // that are missing or plain words.
  const link = (designLink: unknown) => JSON.stringify({ designLink });
  it.each([
    ["without notes", undefined, "Not a linked feedback card."],
    ["with notes in words", "Call them", "Not a linked feedback card."],
    ["of a live site", link({ designCardId: "site:x" }), "A live site request has no design to revise."],
    ["of a design that is gone", link({ designCardId: "gone" }), "Linked design card no longer exists."],
  ])("refuses a card %s", async (_, notes, message) => {
    const feedbackCardId = await addCard({ notes });
    const refused = expect(session.prepareRevision({ slug: "site", feedbackCardId }));
    await refused.rejects.toMatchObject({ code: "BAD_REQUEST", message });
  });

  it("returns what the client said for the design's agent", async () => {
    const designCardId = await addCard();
    // The link has no `version`, which is why the expected prompt speaks of v0.
    const notes = JSON.stringify({ designLink: { designCardId }, reviewThreadIds: ["t1", "t2"] });
    const feedbackCardId = await addCard({ notes, prompt: "Larger logo." });
    expect(await session.prepareRevision({ slug: "site", feedbackCardId })).toEqual({
      designCardId,
      revisionPrompt:
        "A client reviewed v0 of this design and requested the changes below.\nApply them to the design files in " +
        "`output/`. Do not republish; the operator will review and publish.\n\nLarger logo.",
      threadIds: ["t1", "t2"],
    });
  });
});

it("opens one shell for each project", async () => {
  const open = () => session.spawnShell({ slug: "site" });
  // Both calls start before either has finished, so the second must join the first one's shell
  // instead of starting another. The equal process ids below show that a later call doesn't
  // restart it either.
  const [first, second] = await Promise.all([open(), open()]);
  expect([first, second]).toEqual([{ shellId: "__shell__site" }, { shellId: "__shell__site" }]);
  const pid = ctx.terminalManager.getPid("__shell__site");
  await open();
  expect(ctx.terminalManager.getPid("__shell__site")).toBe(pid);
});

it("pushes again only if the branch name is valid", async () => {
  const push = (branch: string) => session.retryPush({ slug: "site", branch });
  // A repository without a remote is an ordinary result with its own state, not an error.
  expect(await push("main")).toEqual({ state: "noRemote", branch: "main" });
  // Git would read this as a refspec: the plus sign forces the push, and the part after the colon
  // names the destination. It would overwrite `main` with `old`, so it must be refused as a branch
  // name.
  await expect(push("+old:refs/heads/main")).rejects.toMatchObject({ code: "BAD_REQUEST" });
  await ctx.registry.add(await makeRepo({ sandbox, origin: true }), "Shop");
  // The branch was already pushed, which is a success for the caller.
  const again = await session.retryPush({ slug: "shop", branch: "main" });
  expect(again).toEqual({ state: "pushed", branch: "main" });
});
