/*
 * Runs the same tests against both kinds of `BoardStore`, the local file and the team cloud, so
 * that callers can use either without knowing which one they have. The cloud is opened once for
 * the whole run, while `beforeEach` opens a store on a project from `makeProject` for every test.
 * The tests use nothing but the interface's methods, and a change in behavior has to be made in
 * both stores to pass. Times and card ids aren't known in advance, so they are matched by type or
 * pattern.
 */
import { beforeAll, beforeEach, describe, expect, it } from "vitest";
import { openTeamCloud, type TeamCloud } from "../../../test/bench/team-cloud.js";
import { BoardManager } from "./board-manager.js";
import type { BoardStore } from "./board-store.js";
import { CloudBoardClient } from "./cloud-board-client.js";
import { cardInput, makeProject } from "./project.fixture.js";

let cloud: TeamCloud;
beforeAll(async () => {
  cloud = await openTeamCloud();
});

/**
 * The project has to be added to the cloud before the client uses it. The address is passed with a
 * slash added at its end, so the client must cope with one there.
 */
async function openCloudBoard(): Promise<BoardStore> {
  const slug = await makeProject();
  cloud.addProject(slug);
  return new CloudBoardClient(slug, `${cloud.url}/`, cloud.token);
}

// The table holds functions instead of stores, because a store shared by the tests would carry
// cards and columns from one to the next.
describe.each([
  ["in its file", async () => new BoardManager(await makeProject())],
  ["in the team cloud", openCloudBoard],
])("a board kept %s", (_, open: () => Promise<BoardStore>) => {
  let store: BoardStore;
  beforeEach(async () => {
    store = await open();
  });

  // Creates the cards one after another, because later tests expect them in the order of their
  // titles. Parallel requests could be stored in a different order.
  const add = async (...titles: string[]) => {
    const ids: string[] = [];
    for (const title of titles) ids.push((await store.createCard(cardInput(title))).id);
    return ids;
  };
  // Without a column, this includes cards in the trash, so a title that is missing here belongs to
  // a card that is really gone.
  const titles = async (columnId?: string) => (await store.getCards(columnId)).map((card) => card.title);

  it("returns the default columns in order, and new ones at their position", async () => {
    // The default columns have the positions 0 to 3, so 4 puts the new one at the end and shifts
    // nothing.
    await store.addColumn("Ideas", 4);
    const ids = async () => (await store.getColumns()).map((column) => column.id);
    expect(await ids()).toEqual(["backlog", "in-progress", "review", "done", "ideas"]);
    await store.reorderColumns(["ideas", "done", "review", "in-progress", "backlog"]);
    expect(await ids()).toEqual(["ideas", "done", "review", "in-progress", "backlog"]);
  });

  it("never gives a column an id that is empty, taken or the trash's", async () => {
    const ids: string[] = [];
    // The first two titles give the same slug, so the second gets "-2". "Trash" is numbered
    // although no such column is listed, because that id is reserved. The slugs of "日本語" and "!!"
    // are empty, so both fall back to "column", and "Review" meets a default column.
    for (const title of ["Client / Feedback", "client feedback", "Trash", "日本語", "!!", "Review"]) {
      ids.push((await store.addColumn(title, 9)).id);
    }
    expect(ids).toEqual([
      "client-feedback",
      "client-feedback-2",
      "trash-2",
      "column",
      "column-2",
      "review-2",
    ]);
    // The id loses the characters that a slug can't hold, but the title has to keep them.
    const titles = (await store.getColumns()).map((column) => column.title);
    expect(titles).toContain("日本語");
  });

  it("removes and renames only columns that exist and aren't locked", async () => {
    const { id } = await store.addColumn("Ideas", 4);
    const card = await store.createCard(cardInput("One", { columnId: id }));
    await add("Two");
    await store.renameColumn(id, "Plans");
    // The column is still last and has its old id, so cards that refer to it stay in it after the
    // rename.
    expect((await store.getColumns()).at(-1)).toMatchObject({ id, title: "Plans" });

    await expect(store.renameColumn("review", "x")).rejects.toThrow('Column "review" is locked');
    await expect(store.removeColumn("in-progress")).rejects.toThrow('Column "in-progress" is locked');
    // An unknown column is ignored, while a locked one is an error. The count stays at 5: the four
    // default columns and "Ideas".
    await store.renameColumn("none", "x");
    await store.removeColumn("none");
    expect(await store.getColumns()).toHaveLength(5);

    await store.removeColumn(id);
    expect(await store.getColumns()).toHaveLength(4);
    // Removing a column must not delete its cards. They go to the trash, from where they can be
    // restored, and "Two" in the backlog isn't touched.
    expect(await store.getCard(card.id)).toMatchObject({ columnId: "trash", trashedAt: expect.any(Number) });
    expect(await titles("backlog")).toEqual(["Two"]);
  });

  it("creates a card with the defaults and returns what it stored", async () => {
    const card = await store.createCard(cardInput("One", { tags: ["a"], repos: [], assignee: "kim" }));
    expect(card).toMatchObject({
      id: expect.stringMatching(/^[0-9a-f]{5}$/),
      title: "One",
      prompt: "Do One",
      originalPrompt: "Do One",
      autoReview: true,
      autoCommit: false,
      dangerouslySkipPermissions: false,
      effort: "high",
      skills: [],
      preCommands: [],
      mcps: [],
      tags: ["a"],
      assignee: "kim",
      notes: "",
      inProgressSince: null,
      totalTimeMs: 0,
      trashedAt: null,
    });
    // Read the card again, because a store could return the right card without having stored all
    // of its fields.
    const stored = await store.getCard(card.id);
    expect(stored).toMatchObject({ id: card.id, tags: ["a"], effort: "high", assignee: "kim" });
    // "fffff" has the form of a real id, so this checks a card that doesn't exist, not an invalid
    // id.
    expect(await store.getCard("fffff")).toBeNull();
  });

  it("creates only one card for the same dedupe key", async () => {
    const input = cardInput("One", { notes: "Ask Ann" });
    const ids: string[] = [];
    // Four requests make three cards: the second "a" finds the first card, "b" is a different key,
    // and a request without a key creates a new card even if the input is the same.
    for (const dedupeKey of ["a", "a", "b", undefined])
      ids.push((await store.createCard(input, dedupeKey)).id);
    expect([ids[0] === ids[1], new Set(ids).size]).toEqual([true, 3]);
    expect((await store.getCards()).map(({ notes }) => notes)).toEqual(["Ask Ann", "Ask Ann", "Ask Ann"]);
    // A card in the trash no longer counts as the result of its key, so the same request must now
    // create a card with a new id.
    await store.trashCard(ids[0] ?? "");
    expect(ids).not.toContain((await store.createCard(input, "a")).id);
  });

  it("stores the records that belong to a card", async () => {
    const linkedTask = { provider: "github" as const, id: "7", url: "https://x.test/7", title: "Bug" };
    const email = {
      messageId: "m",
      threadId: "t",
      from: "a@x.test",
      subject: "Hi",
      gmailUrl: "https://x.test",
    };
    const { id } = await store.createCard(
      cardInput("One", { linkedTask, sourceEmail: email, repoBaseRefs: { api: "dev" } }),
    );
    expect(await store.getCard(id)).toMatchObject({
      linkedTask,
      sourceEmail: email,
      repoBaseRefs: { api: "dev" },
    });
    // A record inside a card is replaced as a whole, not merged, so the patch has to repeat the
    // fields that should stay.
    await store.updateCard(id, { linkedTask: { ...linkedTask, title: "Bug 2" } });
    expect((await store.getCard(id))?.linkedTask).toEqual({ ...linkedTask, title: "Bug 2" });
  });

  it("changes the given fields and clears those given as empty", async () => {
    const [id = ""] = await add("One");
    const changed = await store.updateCard(id, { title: "Two", assignee: "kim", notes: "Note" });
    expect(changed).toMatchObject({ id, title: "Two", assignee: "kim", notes: "Note", prompt: "Do One" });
    // A key that is present with the value undefined clears the field. A key that is missing, such
    // as the title here, leaves it as it is.
    await store.updateCard(id, { assignee: undefined });
    const card = await store.getCard(id);
    expect(card?.assignee).toBeUndefined();
    expect(card?.title).toBe("Two");
    await expect(store.updateCard("fffff", { title: "x" })).rejects.toThrow(/not found/);
  });

  it("loses no notes that are added at the same time", async () => {
    const [id = ""] = await add("One");
    await Promise.all(["a", "b", "c"].map((text) => store.changeNotes(id, (notes) => notes + text)));
    // Checks the length, because the order of the three changes isn't fixed. If two of them
    // started from the same notes, one letter would be lost and the length would be below 3.
    expect((await store.getCard(id))?.notes).toHaveLength(3);
    await expect(store.changeNotes("fffff", (notes) => notes)).rejects.toThrow('Card "fffff" not found');
  });

  it("selects cards by column", async () => {
    const [, two = ""] = await add("One", "Two", "Three");
    await store.moveCard(two, "done");
    expect(await titles()).toEqual(["One", "Two", "Three"]);
    expect(await titles("done")).toEqual(["Two"]);
    const rest = await store.getCards(undefined, { excludeColumns: ["done", "trash"] });
    expect(rest.map((card) => card.title)).toEqual(["One", "Three"]);
    // Checks just the number of cards, because "One" and "Three" can have the same time, and then
    // their drawn ids decide which one is returned.
    expect(await store.getCards("backlog", { limit: 1 })).toHaveLength(1);
  });

  it("orders the cards of a column", async () => {
    const [one = "", two = "", three = ""] = await add("One", "Two", "Three");
    await store.reorderCards("backlog", [three, one, two]);
    expect(await titles("backlog")).toEqual(["Three", "One", "Two"]);
  });

  it("trashes, restores and deletes cards", async () => {
    const [one = "", two = "", three = ""] = await add("One", "Two", "Three");
    await store.trashCard(one);
    await store.trashCard(two);
    expect(await store.getCard(one)).toMatchObject({ columnId: "trash", trashedAt: expect.any(Number) });
    // Moving a card out of the trash is how it is restored. This must also clear `trashedAt`, or
    // the card would still look trashed in its new column.
    await store.moveCard(one, "review");
    expect(await store.getCard(one)).toMatchObject({ columnId: "review", trashedAt: null });
    // Emptying the trash removes "Two" but not the restored "One". "Three" is deleted straight
    // from the backlog, without passing through the trash.
    await store.emptyTrash();
    await store.deleteCard(three);
    expect(await titles()).toEqual(["One"]);
  });

  it("blocks a card until all cards that it depends on are done", async () => {
    const [one = "", two = "", three = ""] = await add("One", "Two", "Three");
    await store.addDependency(one, three);
    await store.addDependency(two, three);
    expect(await store.getDependencies()).toEqual([
      { from: one, to: three },
      { from: two, to: three },
    ]);
    await store.moveCard(one, "done");
    // The direction matters: `from` blocks `to`, so "One" itself waits for nothing, and "Three"
    // still waits for "Two".
    expect(await store.hasUnmetDependencies(one)).toBe(false);
    expect(await store.hasUnmetDependencies(three)).toBe(true);
    await store.removeDependency(two, three);
    expect(await store.hasUnmetDependencies(three)).toBe(false);
    // A dependency on a card that doesn't exist counts as unmet, because that card isn't in
    // "done". This is why deleting a card has to remove its dependencies too.
    await store.addDependency("fffff", three);
    expect(await store.hasUnmetDependencies(three)).toBe(true);
  });

  it("removes the dependencies on a deleted card", async () => {
    const [one = "", two = "", three = ""] = await add("One", "Two", "Three");
    await store.addDependency(one, three);
    await store.addDependency(two, three);
    // Cards can disappear in two ways, by `deleteCard` and by emptying the trash. Both must remove
    // the dependencies, or "Three" would stay blocked forever.
    await store.deleteCard(one);
    expect(await store.getDependencies()).toEqual([{ from: two, to: three }]);
    await store.trashCard(two);
    await store.emptyTrash();
    expect(await store.getDependencies()).toEqual([]);
    expect(await store.hasUnmetDependencies(three)).toBe(false);
  });
});
