/*
 * Exercises the board's procedures for cards, from counting and listing through editing and
 * copying to the trash. Before each test, `site` is replaced by a newly opened board. Tests mostly
 * bring cards into a state directly through the store, act through `site.call`, and then check the
 * answer, the store, the sessions or the git repository. Where two operations must overlap, a test
 * holds the card's lock or polls for a visible step, so that the order doesn't depend on timing.
 */
import { existsSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { git, makeRepo } from "../../../test/bench/index.js";
import { getMcpOverridesDir, taskMcpConfigPath } from "../../agents/agent/task-mcp-config.js";
import { isCardLocked, withCardLock } from "../../agents/session/card-lock.js";
import { startSession } from "../../agents/session/start-session.js";
import { createWorktree } from "../../agents/worktrees/worktrees.js";
import { aSession } from "../../focus/session.fixture.js";
import { siteUpdatePrompt } from "../../sites/updates/update-prompt.js";
import { getCardAssetsDir, getProjectMetaPath } from "../../store/paths.js";
import { getHistory } from "../../store/projects/task-history.js";
import { type OpenBoard, openBoard } from "./board.fixture.js";
import { countBoard } from "./count-board.js";

const slug = "shop";
let site: OpenBoard;
beforeEach(async () => {
  site = await openBoard();
});

/**
 * Records a session in the given state without starting an agent. The default workspace is just a
 * path for the record; nothing here creates it.
 */
async function addSession(cardId: string, state: "running" | "paused" | "completed", workspace = "/none") {
  const sessions = await site.ctx.getSessionManager(slug);
  await sessions.create(cardId, workspace);
  await sessions.setState(cardId, state);
}
const sessionOf = async (cardId: string) => (await site.ctx.getSessionManager(slug)).get(cardId);

it("counts a board", async () => {
  // Both spellings of the column in progress have to count as the same one. Of the six cards, two
  // are in progress, one is in review and one is in the backlog, which makes a total of 4: done
  // and trash are left out. Each assignee is named after the card's column, so the list of owners
  // shows which columns it covers.
  const columns = ["backlog", "review", "in-progress", "in_progress", "done", "trash"];
  for (const columnId of columns) await site.add(columnId, { columnId, assignee: columnId });
  const { activeOwners, ...counts } = countBoard(await site.board.getCards());
  expect(counts).toEqual({ inProgress: 2, review: 1, total: 4 });
  // The card in review was added before the two in progress, yet its owner comes last.
  expect(activeOwners.map(({ assignee }) => assignee)).toEqual(["in-progress", "in_progress", "review"]);
  expect(activeOwners[0]).toMatchObject({ primaryAssigneeName: null, primaryAssigneeSub: null });
});

it("lists cards without the texts that only their own screen needs, and copies no card twice", async () => {
  const cardId = await site.add("One");
  await site.board.updateCard(cardId, { notes: "Note" });
  const { id } = await site.ctx.registry.list().then(([project]) => ({ id: project?.id ?? "" }));
  const [first] = await site.call.getCards({ slug });
  // Names the project by its id instead of its slug, and adds filters that still let the card
  // through.
  const [second] = await site.call.getCards({ slug: id, excludeColumns: ["done"], limit: 1 });
  expect(first).toMatchObject({ id: cardId, title: "One" });
  expect(first).not.toHaveProperty("notes");
  expect(first).not.toHaveProperty("originalPrompt");
  // `toBe` compares identity, not content. Both calls must return the very same object, so a
  // listed card is made once and then used again for as long as the card stays unchanged.
  expect(second).toBe(first);
  const whole = await site.call.getCard({ slug, cardId });
  expect(whole).toMatchObject({ notes: "Note", originalPrompt: "Do One" });
  expect(await site.call.getCard({ slug, cardId: "none" })).toBeNull();
});

it("lists a card's files", async () => {
  const folder = getCardAssetsDir(slug, "abc12");
  // The card has no folder yet, which has to give an empty list and not an error.
  expect(await site.call.cardAssets({ slug, cardId: "abc12" })).toEqual([]);
  await mkdir(join(folder, "a-folder"), { recursive: true });
  await writeFile(join(folder, "b.png"), "1234");
  await writeFile(join(folder, "a.png"), "1");
  // The subfolder is left out, and the files are sorted by name, although `b.png` was written
  // first.
  expect(await site.call.cardAssets({ slug, cardId: "abc12" })).toEqual([
    { filename: "a.png", bytes: 1 },
    { filename: "b.png", bytes: 4 },
  ]);
  // The id becomes part of a folder's path, so one that climbs out with `../` must be refused, not
  // answered with an empty list.
  await expect(site.call.cardAssets({ slug, cardId: "../../shop" })).rejects.toThrow(
    "That is not the id of a card.",
  );
});

describe("updateCard", () => {
  it("treats a new column as a move, so that the card's time counts", async () => {
    const cardId = await site.add("One");
    // The session has to be running, so that the move back to the backlog has something to pause.
    await addSession(cardId, "running");
    const update = (updates: { columnId?: string; title?: string }) =>
      site.call.updateCard({ slug, cardId, updates });
    // The title comes along with the column: treating the update as a move must not lose the other
    // fields.
    const started = await update({ columnId: "in-progress", title: "Two" });
    expect(started).toMatchObject({
      title: "Two",
      columnId: "in-progress",
      inProgressSince: expect.any(Number),
    });
    // Leaving the column clears `inProgressSince` to null and pauses the session, just as a move
    // by hand would have to.
    const stopped = await update({ columnId: "backlog" });
    expect(stopped).toMatchObject({ columnId: "backlog", inProgressSince: null });
    expect((await sessionOf(cardId))?.state).toBe("paused");
    expect(await update({ columnId: "trash" })).toMatchObject({ trashedAt: expect.any(Number) });
    await expect(
      site.call.updateCard({ slug, cardId: "none", updates: { columnId: "done" } }),
    ).rejects.toThrow('Card "none" not found');
  });

  it("keeps a note that an agent added while the user was writing", async () => {
    const cardId = await site.add("One");
    await site.board.updateCard(cardId, { notes: "Mine" });
    await site.call.agentAddNote({ slug, cardId, text: "Done" });
    const updates = { notes: "Mine, longer", title: "Two" };
    // `notesBase` is the text the user started from. The store holds "Mine" plus the agent's note
    // by now, so the user's change is applied to "Mine" and the note is kept behind it.
    const saved = await site.call.updateCard({ slug, cardId, updates, notesBase: "Mine" });
    expect(saved.title).toBe("Two");
    expect(saved.notes).toMatch(/^Mine, longer\n\n\*\*Claude, .*:\*\* Done$/);
    // Without `notesBase` there is nothing to compare with, so the new text replaces everything,
    // including the agent's note.
    const replaced = await site.call.updateCard({ slug, cardId, updates: { notes: "New" } });
    expect(replaced.notes).toBe("New");
  });

  // `began` is the text the user started from, `stored` what the board holds when the update
  // arrives, and `typed` what the user saves. `sent` is an earlier save whose answer never
  // arrived. Null stands for a conflict. With "Old", "Older" and "Oldest", the stored text equals
  // `sent`, so the change in the store is the user's own and "Oldest" wins. Without `sent`, two
  // different changes to one line are a conflict, as with "Old", "Theirs" and "Mine".
  it.each<[string, { began: string; stored: string; typed: string; sent?: string }, string | null]>([
    [
      "a paragraph from each side",
      { began: "Fix it", stored: "Fix it\n\nTheirs", typed: "Fix it\n\nMine" },
      "Fix it\n\nMine\n\nTheirs",
    ],
    [
      "a word beside a paragraph",
      { began: "Fix it", stored: "Fix it now", typed: "Fix it\n\nMine" },
      "Fix it now\n\nMine",
    ],
    ["other lines", { began: "a\nb\nc\nd", stored: "A\nb\nc\nd", typed: "a\nb\nc\nD" }, "A\nb\nc\nD"],
    ["a text that is as it began", { began: "Old", stored: "Theirs", typed: "Old" }, "Theirs"],
    [
      "a text typed on from one whose answer got lost",
      { began: "Old", stored: "Older", typed: "Oldest", sent: "Older" },
      "Oldest",
    ],
    [
      "a line once whose answer got lost, while somebody wrote before it",
      { began: "a", stored: "a\nTheirs\nMine", typed: "a\nMine", sent: "a\nMine" },
      "a\nTheirs\nMine",
    ],
    ["nothing of one line with two changes", { began: "Old", stored: "Theirs", typed: "Mine" }, null],
    [
      "nothing of data that both have changed",
      { began: '{"a":1}\n\nx', stored: '{"a":2}\n\nx', typed: '{"a":3}\n\nx' },
      null,
    ],
    [
      "words behind data that a program has changed",
      { began: '{"a":1}', stored: '{"a":2}\n\nTheirs', typed: '{"a":1}\n\nMine' },
      '{"a":2}\n\nMine\n\nTheirs',
    ],
  ])(
    "merges %s into a text that was changed elsewhere",
    async (_, { began, stored, typed, sent }, merged) => {
      const cardId = await site.add("One");
      // Prompt and notes have to follow the same rules. Writing `stored` directly to the store
      // plays the part of the other side.
      for (const name of ["prompt", "notes"]) {
        await site.board.updateCard(cardId, { [name]: stored });
        const update = { slug, cardId, updates: { [name]: typed }, began: { [name]: began } };
        const saved = site.call.updateCard({ ...update, ...(sent && { sent: { [name]: sent } }) });
        if (merged === null) {
          // A refused update must leave the stored text as it was, so that neither side's words
          // are lost.
          await expect(saved).rejects.toMatchObject({ code: "CONFLICT" });
          expect(await site.board.getCard(cardId)).toMatchObject({ [name]: stored });
        } else expect(await saved).toMatchObject({ [name]: merged });
      }
    },
  );

  // A capital letter, a space and a doubled hyphen are each enough for a refusal.
  it.each(["Acme", "a b", "a--b", ""])("refuses %j as a build folder", async (dnaOutputSlug) => {
    const cardId = await site.add("One");
    await expect(site.call.updateCard({ slug, cardId, updates: { dnaOutputSlug } })).rejects.toThrow(
      "not a build folder slug",
    );
  });
});

it("refuses to change a card that a session in Focus works on", async () => {
  const [cardId, free] = [await site.add("One"), await site.add("Two")];
  const focus = await site.ctx.getFocusStore();
  // Replaces the list on the store that the context hands out, so the link to the card exists
  // without a real session in Focus.
  focus.list = async () => [aSession({ cardLink: { projectSlug: slug, cardId } })];
  const { call } = site;
  const card = { slug, cardId };
  // These are functions, not promises, so each attempt starts after the one before it was refused.
  // One linked card is enough to refuse the whole call: it is the second of the two in
  // `moveCards`, and it stands at either end of a dependency. No project "x" exists, so the check
  // for Focus must also come before the destination is looked up.
  for (const attempt of [
    () => call.updateCard({ ...card, updates: {} }),
    () => call.setPrimaryAssignee({ ...card, userId: 1, name: "Kim" }),
    () => call.duplicateCard(card),
    () => call.deleteCard(card),
    () => call.trashCard(card),
    () => call.moveCard({ ...card, toColumnId: "done" }),
    () => call.moveCards({ sourceSlug: slug, destSlug: "x", cardIds: [free, cardId] }),
    () => call.removeFromVoxbury(card),
    () => call.syncCardToTeamwork(card),
    () => call.addDependency({ slug, fromCardId: free, toCardId: cardId }),
    () => call.removeDependency({ slug, fromCardId: cardId, toCardId: free }),
  ]) {
    await expect(attempt()).rejects.toMatchObject({
      code: "BAD_REQUEST",
      message: "This card is managed by a Focus session — unlink it in Focus first",
    });
  }
  // This one change is allowed, because Focus itself links the card to the task on which its time is logged.
  const updates = { teamworkTicketId: 7 };
  expect(await call.updateCard({ ...card, updates })).toMatchObject(updates);
  // Neither the copy nor the deletion may have happened before the refusal.
  expect(await site.board.getCards()).toHaveLength(2);
});

it("duplicates a card with its settings, but without those that only belong to one run of a chip", async () => {
  const choices = { mcps: ["docs"], preCommands: ["prime"], repos: ["api"], repoBaseRefs: { api: "v2" } };
  const more = { ...choices, tools: ["Bash"], tags: ["a"], notes: "Note" };
  const plain = await site.add("One", { ...more, columnId: "review", assignee: "kim" });
  const copy = await site.call.duplicateCard({ slug, cardId: plain });
  // The copy starts in the backlog, although the original is in review. `more` serves both as the
  // input and as the expected result, so a setting that gets lost on the way fails here.
  expect(copy).toMatchObject({
    title: "One (copy)",
    columnId: "backlog",
    ...more,
  });
  expect(copy).not.toHaveProperty("assignee");
  // With a `chipId`, the same `tools` that the plain card passed on must be dropped, while the
  // chip itself is kept.
  const chip = await site.add("Two", { chipId: "seo", tools: ["Bash"], addDirs: ["/x"] });
  const chipCopy = await site.call.duplicateCard({ slug, cardId: chip });
  expect(chipCopy).toMatchObject({ chipId: "seo" });
  expect(chipCopy).not.toHaveProperty("tools");
});

it("keeps the site of a duplicated update of a live site, but not of a published design", async () => {
  const site7 = { siteId: "7", dnaOutputSlug: "acme", dnaRepoPath: "clients/acme/site" };
  const prompt = siteUpdatePrompt({ name: "Acme" }, "New phone", [], "acme");
  // Both cards get the same site fields. The prompt alone decides whether the copy keeps them: one
  // written by `siteUpdatePrompt` does, any other text here does not.
  const copyOf = async (asked: string) => {
    const cardId = await site.add("One", { prompt: asked });
    await site.board.updateCard(cardId, site7);
    return site.call.duplicateCard({ slug, cardId });
  };
  expect(await copyOf(prompt)).toMatchObject({ ...site7, prompt });
  expect(await copyOf("Design a site")).not.toHaveProperty("siteId");
});

it("sets and removes the person who is responsible for a card", async () => {
  const cardId = await site.add("One", { primaryAssigneeName: "Bo", primaryAssigneeSub: "subject of Bo" });
  await site.call.setPrimaryAssignee({ slug, cardId, userId: 4, name: "Kim" });
  const card = await site.board.getCard(cardId);
  expect(card).toMatchObject({ primaryAssigneeUserId: 4, primaryAssigneeName: "Kim" });
  // The subject belongs to Bo. If it stayed, the card would carry Kim's name with the identity of
  // somebody else.
  expect(card).not.toHaveProperty("primaryAssigneeSub");
  // Null removes the field from the card instead of being stored in it.
  await site.call.setPrimaryAssignee({ slug, cardId, userId: null, name: null });
  expect(await site.board.getCard(cardId)).not.toHaveProperty("primaryAssigneeName");
});

describe("removed cards", () => {
  it("can only be deleted without an open session", async () => {
    // A paused session still counts as open and blocks the deletion; a completed one doesn't.
    const [open, over] = [await site.add("One"), await site.add("Two")];
    await addSession(open, "paused");
    await addSession(over, "completed");
    await expect(site.call.deleteCard({ slug, cardId: open })).rejects.toMatchObject({
      code: "CONFLICT",
      message: "This card's session is paused. Finish it before deleting the card.",
    });
    await site.call.deleteCard({ slug, cardId: over });
    expect((await site.board.getCards()).map(({ id }) => id)).toEqual([open]);
  });

  it("lose their agent in the trash, and their worktree when the trash is emptied", async () => {
    const repo = await makeRepo();
    await site.ctx.registry.setRepoPath(slug, repo);
    const cardId = await site.add("One", { prompt: "until: never" });
    // Not awaited, so that the card is trashed while its session is still starting. The poll below
    // makes sure that the start already holds the card's lock; otherwise the trash might come
    // first and there would be no overlap to test.
    const starting = startSession(site.ctx, { slug, cardId });
    await expect.poll(() => isCardLocked(cardId)).toBe(true);
    await mkdir(getMcpOverridesDir(), { recursive: true });
    // Written by hand, so that the check below sees the file being removed and not merely missing.
    await writeFile(taskMcpConfigPath(cardId), "{}");

    await site.call.trashCard({ slug, cardId });
    // The start must end without an error although its card has gone to the trash. Checking for an
    // agent makes sense from here on, because a start still under way could bring one up later.
    await starting;
    expect(site.ctx.terminalManager.isAlive(cardId)).toBe(false);
    expect(await sessionOf(cardId)).toMatchObject({ state: "paused" });
    expect(existsSync(taskMcpConfigPath(cardId))).toBe(false);
    expect(await site.board.getCard(cardId)).toMatchObject({
      columnId: "trash",
      trashedAt: expect.any(Number),
    });
    // Polled, because the entry in the history may be written after the call has answered.
    await expect.poll(() => getHistory(slug)).toMatchObject([{ action: "trashed", cardTitle: "One" }]);
    // The branch outlives the move to the trash, so a restored card still has its work. Emptying
    // the trash below is what removes it, together with the card, the session and the worktree.
    expect(await git(repo, "branch", "--list", "plenara/*")).toContain(cardId);
    await expect(site.call.trashCard({ slug, cardId: "none" })).rejects.toThrow("Card none not found");

    await site.call.emptyTrash({ slug });
    expect(await site.board.getCards()).toEqual([]);
    expect(await sessionOf(cardId)).toBeNull();
    expect(await git(repo, "worktree", "list")).not.toContain(cardId);
    expect(await git(repo, "branch", "--list", "plenara/*")).toBe("");
  });

  it("stay in the trash while the project's file can't be read, because their worktrees would stay too", async () => {
    const cardId = await site.add("One", { columnId: "trash" });
    // A lone brace is not valid JSON, so reading the project's file fails.
    await writeFile(getProjectMetaPath(slug), "{");
    await expect(site.call.emptyTrash({ slug })).rejects.toThrow(`The project "${slug}" can't be shown`);
    expect(await site.columnOf(cardId)).toBe("trash");
  });

  it("keep all their work if a colleague restores them while the trash is emptied", async () => {
    const repo = await makeRepo();
    await site.ctx.registry.setRepoPath(slug, repo);
    const [gone, kept] = [await site.add("One"), await site.add("Two")];
    const folder = await createWorktree(repo, kept, "main");
    // The file is never committed, so it would be lost for good if the worktree were removed.
    await writeFile(join(folder, "draft.txt"), "Unsaved");
    for (const cardId of [gone, kept]) await site.call.trashCard({ slug, cardId });

    let letGo = () => {};
    // Holding the lock of `kept` stops the emptying at that card. The promise's callback stores
    // its `resolve` in `letGo`, which the test calls later to release the lock.
    const holding = withCardLock(kept, () => new Promise<void>((resolve) => (letGo = resolve)));
    const emptying = site.call.emptyTrash({ slug });
    // Once `gone` has disappeared, the emptying is surely under way, and `kept` was still in the
    // trash when it began.
    await expect.poll(() => site.columnOf(gone)).toBeUndefined();
    // Goes straight to the store, which works while the lock is held. When the lock is released,
    // the emptying has to look at the card's column again; relying on what it read at the start
    // would delete a restored card and its draft.
    await site.board.moveCard(kept, "backlog");
    letGo();
    await Promise.all([holding, emptying]);
    expect([await site.columnOf(kept), existsSync(join(folder, "draft.txt"))]).toEqual(["backlog", true]);
  });

  it("can't be restored once they are being deleted", async () => {
    const cardId = await site.add("One", { columnId: "trash" });
    // Spying on the store shows when the move has read the card for the first time.
    const spy = vi.spyOn(site.board, "getCard");
    // The lock is taken before the move begins. Its holder waits until the move has found the
    // card, and deletes it then. What the move has read is therefore out of date, and it must end
    // with "not found" instead of reporting a restored card.
    const holding = withCardLock(cardId, async () => {
      await expect.poll(() => spy.mock.settledResults).toHaveLength(1);
      await site.board.deleteCard(cardId);
    });
    const move = site.call.moveCard({ slug, cardId, toColumnId: "backlog" });
    await expect(move).rejects.toThrow(`Card "${cardId}" not found`);
    await holding;
  });
});
