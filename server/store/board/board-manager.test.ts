/*
 * Checks `BoardManager` against real files: how it shares the board it last read, notices other
 * writers, and treats damaged, removed or older files. The tests make a project, work on it
 * through one or more managers, and in some cases read or replace `board.json` directly, as
 * another process would. Managers with the same slug have separate caches, so what one of them
 * stores reaches another through the file.
 */
import { readFile, rename, rm, stat, utimes, writeFile } from "node:fs/promises";
import { describe, expect, it } from "vitest";
import { getProjectBoardPath, getProjectDir } from "../paths.js";
import { BoardManager } from "./board-manager.js";
import { cardInput, makeProject } from "./project.fixture.js";

/**
 * Reads the file itself, because `getCards` would also show changes that were made while reading
 * and never stored.
 */
const storedBoard = async (slug: string) => JSON.parse(await readFile(getProjectBoardPath(slug), "utf8"));

describe("BoardManager", () => {
  it("shifts the columns after a new one", async () => {
    const store = new BoardManager(await makeProject());
    await store.addColumn("Client Feedback", 1);
    expect((await store.getColumns()).map(({ id, position }) => [id, position])).toEqual([
      ["backlog", 0],
      ["client-feedback", 1],
      ["in-progress", 2],
      ["review", 3],
      ["done", 4],
    ]);
  });

  it("returns an unchanged board without reading it again, and callers can't change it", async () => {
    const store = new BoardManager(await makeProject());
    const tags = ["a"];
    const { id } = await store.createCard(cardInput("One", { tags }));
    // Change the caller's array after the card is stored. The board must not share it, or the
    // caller could change a card without writing the file.
    tags.push("b");
    const [card] = await store.getCards();
    // `toBe` compares identity: both calls must return the same object from the cached board, not
    // two equal copies.
    expect(card).toBe(await store.getCard(id));
    expect(card?.tags).toEqual(["a"]);
    // The freeze has to reach the lists inside a card, because `push` throws a TypeError only on
    // an array that is itself frozen.
    expect(() => card?.tags.push("c")).toThrow(TypeError);
    // The returned list is a new one, so removing a card from it leaves the cached board alone.
    (await store.getCards()).pop();
    expect(await store.getCards()).toHaveLength(1);
  });

  it("notices a change by another process even if the file's time and size stay the same", async () => {
    const slug = await makeProject();
    const path = getProjectBoardPath(slug);
    const store = new BoardManager(slug);
    const { id } = await store.createCard(cardInput("One"));
    const before = await stat(path);
    // "One" and "Two" are equally long, so the size stays the same, and `utimes` copies the old
    // time. The rename then puts a different file at the path, which the signature has to reveal.
    await writeFile(`${path}.other`, (await readFile(path, "utf8")).replace('"One"', '"Two"'));
    await utimes(`${path}.other`, before.atime, before.mtime);
    await rename(`${path}.other`, path);
    expect(await store.getCard(id)).toMatchObject({ title: "Two" });
  });

  it("loses nothing if several callers change the board at once", async () => {
    const slug = await makeProject();
    const first = new BoardManager(slug);
    const { id } = await first.createCard(cardInput("Moved"));
    const targets = ["in-progress", "review", "backlog", "done"];
    // These moves wait for one another, so the card must end in "done", the last target. They
    // overlap with the creations below.
    const moving = (async () => {
      for (const target of targets) await first.moveCard(id, target);
    })();
    // Each card gets its own manager, so no memory is shared and an update could be lost between
    // reading and writing the file.
    const adding = Array.from({ length: 20 }, (_, number) =>
      new BoardManager(slug).createCard(cardInput(`Card ${number}`)),
    );
    await Promise.all([moving, ...adding]);
    const cards = await first.getCards();
    expect(new Set(cards.map((card) => card.title)).size).toBe(21);
    expect(cards.find((card) => card.id === id)).toMatchObject({ columnId: "done" });
  });

  // The first two texts aren't valid JSON. `boardFrom` rejects "[]" and the object in place of a
  // card list, but it would turn null into an empty board, so the text "null" has to be refused
  // before that.
  it.each(["", '{"columns": [], "cards": [', "null", "[]", '{"columns": [], "cards": {"a": 1}}'])(
    "neither uses nor overwrites a damaged file: %j",
    async (text) => {
      const slug = await makeProject();
      const path = getProjectBoardPath(slug);
      const store = new BoardManager(slug);
      await store.createCard(cardInput("One"));
      await writeFile(path, text);
      const sentence = `${path} exists but could not be read; refusing to overwrite it.`;
      await expect(store.getCards()).rejects.toThrow(sentence);
      // Creating a card without a dedupe key doesn't read the board first, so this checks the
      // writing path separately from `getCards`.
      await expect(store.createCard(cardInput("Two"))).rejects.toThrow(sentence);
      expect(await readFile(path, "utf8")).toBe(text);
    },
  );

  it("treats a removed project's board as empty and never recreates it", async () => {
    const slug = await makeProject();
    const store = new BoardManager(slug);
    const { id } = await store.createCard(cardInput("One"));
    await rm(getProjectDir(slug), { recursive: true });
    // Reading and writing differ here: a missing file reads as an empty board, but a write must
    // fail instead of creating the directory again.
    expect(await store.getCard(id)).toBeNull();
    await expect(store.createCard(cardInput("Two"))).rejects.toMatchObject({
      code: "NOT_FOUND",
      message: `No project "${slug}" on this machine.`,
    });
    await expect(stat(getProjectDir(slug))).rejects.toMatchObject({ code: "ENOENT" });
  });

  it("keeps unknown fields and renames an old key of cards", async () => {
    const cards = [
      { ...cardInput("One"), id: "aaaaa", skerrow: true, videdeSessionId: "s1" },
      { ...cardInput("Two"), id: "bbbbb", videdeSessionId: "s1", focusSessionId: "s2" },
    ];
    // The first card has just the old key, whose value moves to the new one. The second has both,
    // and its newer key wins.
    const slug = await makeProject({ board: { version: 3, columns: [], dependencies: [], cards } });
    const store = new BoardManager(slug);
    expect(await store.getCard("aaaaa")).toMatchObject({ focusSessionId: "s1" });
    // Any change writes the whole board, so moving one card also stores the renamed key of the
    // other.
    await store.moveCard("aaaaa", "done");
    const stored = await storedBoard(slug);
    expect(stored.version).toBe(3);
    expect(stored.cards[0]).toMatchObject({ skerrow: true, focusSessionId: "s1", columnId: "done" });
    expect(stored.cards[1].focusSessionId).toBe("s2");
    expect(JSON.stringify(stored)).not.toContain("videdeSessionId");
  });

  it("removes the dependencies of cards when the trash is emptied", async () => {
    const store = new BoardManager(await makeProject());
    const blocker = await store.createCard(cardInput("One"));
    const blocked = await store.createCard(cardInput("Two"));
    await store.addDependency(blocker.id, blocked.id);
    await store.trashCard(blocker.id);
    // A card in the trash still blocks, because its column isn't "done". The block ends when
    // emptying the trash removes the dependency together with the card.
    expect(await store.hasUnmetDependencies(blocked.id)).toBe(true);
    await store.emptyTrash();
    expect(await store.hasUnmetDependencies(blocked.id)).toBe(false);
    await expect(store.trashCard(blocker.id)).rejects.toThrow(`Card ${blocker.id} not found`);
    await expect(store.updateCard(blocker.id, {})).rejects.toThrow(`Card "${blocker.id}" not found`);
  });

  it("replaces the whole board", async () => {
    const store = new BoardManager(await makeProject());
    const { id } = await store.createCard(cardInput("One"));
    const board = await store.readBoard();
    // `readBoard` returns new lists but frozen records, so build a new list and copy the card
    // instead of changing it. The copy comes first, which shows that the given order is stored.
    board.cards = board.cards.flatMap((card) => [{ ...card, id: "fffff" }, card]);
    await store.writeBoard(board);
    expect((await store.getCards()).map((card) => card.id)).toEqual(["fffff", id]);
  });
});
