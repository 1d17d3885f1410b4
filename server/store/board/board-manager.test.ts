import { readFile, rename, rm, stat, utimes, writeFile } from "node:fs/promises";
import { describe, expect, it } from "vitest";
import { getProjectBoardPath, getProjectDir } from "../paths.js";
import { BoardManager } from "./board-manager.js";
import { cardInput, makeProject } from "./project.fixture.js";

const storedBoard = async (slug: string) => JSON.parse(await readFile(getProjectBoardPath(slug), "utf8"));

describe("BoardManager", () => {
  it("moves the columns behind a new one on", async () => {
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

  it("hands out an unchanged board without reading it again, safe from its callers", async () => {
    const store = new BoardManager(await makeProject());
    const tags = ["a"];
    const { id } = await store.createCard(cardInput("One", { tags }));
    tags.push("b");
    const [card] = await store.getCards();
    expect(card).toBe(await store.getCard(id));
    expect(card?.tags).toEqual(["a"]);
    expect(() => card?.tags.push("c")).toThrow(TypeError);
    (await store.getCards()).pop();
    expect(await store.getCards()).toHaveLength(1);
  });

  it("sees what another process wrote, also within the same moment and of the same size", async () => {
    const slug = await makeProject();
    const path = getProjectBoardPath(slug);
    const store = new BoardManager(slug);
    const { id } = await store.createCard(cardInput("One"));
    const before = await stat(path);
    await writeFile(`${path}.other`, (await readFile(path, "utf8")).replace('"One"', '"Two"'));
    await utimes(`${path}.other`, before.atime, before.mtime);
    await rename(`${path}.other`, path);
    expect(await store.getCard(id)).toMatchObject({ title: "Two" });
  });

  it("loses nothing when many change the board at once", async () => {
    const slug = await makeProject();
    const first = new BoardManager(slug);
    const { id } = await first.createCard(cardInput("Moved"));
    const targets = ["in-progress", "review", "backlog", "done"];
    const moving = (async () => {
      for (const target of targets) await first.moveCard(id, target);
    })();
    const adding = Array.from({ length: 20 }, (_, number) =>
      new BoardManager(slug).createCard(cardInput(`Card ${number}`)),
    );
    await Promise.all([moving, ...adding]);
    const cards = await first.getCards();
    expect(new Set(cards.map((card) => card.title)).size).toBe(21);
    expect(cards.find((card) => card.id === id)).toMatchObject({ columnId: "done" });
  });

  it.each(["", '{"columns": [], "cards": [', "null", "[]", '{"columns": [], "cards": {"a": 1}}'])(
    "neither judges nor overwrites a damaged file: %j",
    async (text) => {
      const slug = await makeProject();
      const path = getProjectBoardPath(slug);
      const store = new BoardManager(slug);
      await store.createCard(cardInput("One"));
      await writeFile(path, text);
      const sentence = `${path} exists but could not be read; refusing to overwrite it.`;
      await expect(store.getCards()).rejects.toThrow(sentence);
      await expect(store.createCard(cardInput("Two"))).rejects.toThrow(sentence);
      expect(await readFile(path, "utf8")).toBe(text);
    },
  );

  it("reads a removed project as empty, and never brings it back", async () => {
    const slug = await makeProject();
    const store = new BoardManager(slug);
    const { id } = await store.createCard(cardInput("One"));
    await rm(getProjectDir(slug), { recursive: true });
    expect(await store.getCard(id)).toBeNull();
    await expect(store.createCard(cardInput("Two"))).rejects.toMatchObject({
      code: "NOT_FOUND",
      message: `No project "${slug}" on this machine.`,
    });
    await expect(stat(getProjectDir(slug))).rejects.toMatchObject({ code: "ENOENT" });
  });

  it("keeps what others store beside its own, and renames an older card's key", async () => {
    const cards = [
      { ...cardInput("One"), id: "aaaaa", skerrow: true, videdeSessionId: "s1" },
      { ...cardInput("Two"), id: "bbbbb", videdeSessionId: "s1", focusSessionId: "s2" },
    ];
    const slug = await makeProject({ board: { version: 3, columns: [], dependencies: [], cards } });
    const store = new BoardManager(slug);
    expect(await store.getCard("aaaaa")).toMatchObject({ focusSessionId: "s1" });
    await store.moveCard("aaaaa", "done");
    const stored = await storedBoard(slug);
    expect(stored.version).toBe(3);
    expect(stored.cards[0]).toMatchObject({ skerrow: true, focusSessionId: "s1", columnId: "done" });
    expect(stored.cards[1].focusSessionId).toBe("s2");
    expect(JSON.stringify(stored)).not.toContain("videdeSessionId");
  });

  it("takes the dependencies of emptied cards with them", async () => {
    const store = new BoardManager(await makeProject());
    const blocker = await store.createCard(cardInput("One"));
    const blocked = await store.createCard(cardInput("Two"));
    await store.addDependency(blocker.id, blocked.id);
    await store.trashCard(blocker.id);
    expect(await store.hasUnmetDependencies(blocked.id)).toBe(true);
    await store.emptyTrash();
    expect(await store.hasUnmetDependencies(blocked.id)).toBe(false);
    await expect(store.trashCard(blocker.id)).rejects.toThrow(`Card ${blocker.id} not found`);
    await expect(store.updateCard(blocker.id, {})).rejects.toThrow(`Card "${blocker.id}" not found`);
  });

  it("puts a whole board in place of the present one", async () => {
    const store = new BoardManager(await makeProject());
    const { id } = await store.createCard(cardInput("One"));
    const board = await store.readBoard();
    board.cards = board.cards.flatMap((card) => [{ ...card, id: "fffff" }, card]);
    await store.writeBoard(board);
    expect((await store.getCards()).map((card) => card.id)).toEqual(["fffff", id]);
  });
});
