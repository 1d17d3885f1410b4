/*
 * Calls `handleBoardTool` as an agent's session would and compares the text it returns or the
 * error it throws. The API object points at an address without a server, and each test replaces
 * only the methods it expects to be used, so an unexpected request fails. Covered are the checks
 * on arguments, the limit of notes to the session's own card, the wording after a completion, and
 * the filtering and shortening of the card list.
 */
import { describe, expect, it, vi } from "vitest";
import { httpBoardApi } from "./board-api.js";
import { handleBoardTool } from "./handle-board-tool.js";

/** No server listens at this address, so a call that reached the network would fail with another message. */
const nowhere = httpBoardApi({ url: "http://127.0.0.1:9", slug: "shop", session: "s" });
/**
 * A valid card. The wrong cards below are sent together with it, which shows that one bad card
 * rejects the whole call.
 */
const card = { title: "A", prompt: "B" };
const ofLength = (length: number) => "x".repeat(length);

describe("a board tool", () => {
  // Most cases sit just past a limit: 21 cards for a maximum of 20, or 10,001 characters for
  // 10,000. The title of 200 letters has a space in front, so it is 201 long and the space counts.
  // A prompt of only a space counts as missing. `toString` is there because every plain object
  // inherits a property of that name, so a careless lookup would find a tool.
  it.each<[string, object, string]>([
    ["board_create_cards", {}, "Give 1 to 20 cards."],
    ["board_create_cards", { cards: [] }, "Give 1 to 20 cards."],
    ["board_create_cards", { cards: Array(21).fill(card) }, "Give 1 to 20 cards."],
    ...[null, { title: "A" }, { ...card, title: ` ${ofLength(200)}` }, { ...card, prompt: " " }].map(
      (wrong): [string, object, string] => [
        "board_create_cards",
        { cards: [card, wrong] },
        "Every card needs a title (up to 200 characters) and a prompt (up to 20,000).",
      ],
    ),
    ["board_add_note", { text: ofLength(10_001) }, "Give the note's text (up to 10,000 characters)."],
    [
      "board_add_dependency",
      { cardId: "a" },
      "Give cardId (the card that waits) and after (the card it waits for).",
    ],
    ["board_start_card", { cardId: 7 }, "Give the cardId."],
    ["board_complete_card", {}, "Give the cardId."],
    [
      "board_run_start",
      { cardId: "a", agent: "" },
      "The agent is text of up to 100 characters, such as a model id.",
    ],
    ["board_run_end", { cardId: "a", description: 1 }, "The description is text of up to 2,000 characters."],
    ...["7", [0], [1.5], Array(21).fill(1)].map((tagIds): [string, object, string] => [
      "board_run_end",
      { cardId: "a", tagIds },
      "tagIds is a list of up to 20 Marrowby tag ids (whole numbers).",
    ]),
    ["toString", {}, "Unknown tool: toString"],
  ])("%s rejects %o without asking the server", async (name, args, reason) => {
    // The expected reason also proves that the check came first, since a request to this address
    // would fail with another message.
    await expect(handleBoardTool(nowhere, "own", name, { ...args })).rejects.toThrow(reason);
  });

  it("adds notes only to the session's own card", async () => {
    const addNote = vi.fn(async () => ({ ok: true }) as const);
    const api = { ...nowhere, addNote };
    // The `cardId` isn't among the tool's arguments and must be ignored: the note goes to "own",
    // not to "other".
    const args = { text: "Done.", cardId: "other" };
    expect(await handleBoardTool(api, "own", "board_add_note", args)).toBe("Added the note to card own.");
    expect(addNote).toHaveBeenCalledExactlyOnceWith("own", "Done.");
    // Without a card of its own, the session gets an error, even though the arguments name a card.
    await expect(handleBoardTool(api, undefined, "board_add_note", args)).rejects.toThrow(
      "This session has no card of its own to note on.",
    );
  });

  // A note from the server is added at the end. With `isUnmerged`, the text must not claim a
  // merge, so that half of the sentence is dropped.
  it.each([
    [{}, "it is in Done and its branch is merged."],
    [{ note: "The base is gone." }, "it is in Done and its branch is merged. The base is gone."],
    [{ isUnmerged: true, note: "Nothing to merge." }, "it is in Done. Nothing to merge."],
  ] as const)("reports the result of a completion: %o", async (more, text) => {
    const api = { ...nowhere, completeCard: async () => ({ ok: true, ...more }) as const };
    expect(await handleBoardTool(api, "own", "board_complete_card", { cardId: "a" })).toBe(
      `Completed card a: ${text}`,
    );
  });

  it("finds cards by column and text", async () => {
    const column = { id: "backlog", title: "Backlog", position: 0, locked: true, gateType: null };
    const made = { id: "a", columnId: "backlog", title: "Tax", prompt: "Fix VAT", tags: ["by-claude"] };
    // No column has the id "gone", so the list shows the id in place of a title.
    const other = { id: "b", columnId: "gone", title: "Login", prompt: "", primaryAssigneeName: "Kim" };
    const common = {
      tags: [],
      position: 0,
      isolation: "worktree" as const,
      baseRef: "main",
      createdAt: "",
      updatedAt: "",
      autoReview: true,
    };
    // The card's own fields come last, so the tag of `made` replaces the empty list. That tag is
    // what makes `byClaude` true.
    const cards = [made, other].map((fields) => ({ ...common, ...fields }));
    const api = {
      ...nowhere,
      getColumns: async () => [column],
      getCards: async () => cards,
      getCard: async (id: string) => cards.find((known) => known.id === id) ?? null,
    };
    const ask = async (name: string, args: Record<string, unknown>) =>
      JSON.parse(await handleBoardTool(api, undefined, name, args));
    const first = { id: "a", title: "Tax", column: "Backlog", owner: null, byClaude: true };
    const second = { id: "b", title: "Login", column: "gone", owner: "Kim", byClaude: false };
    expect(await ask("board_list_cards", {})).toEqual([first, second]);
    // The column matches regardless of case and surrounding spaces, and "vat" is found in the
    // prompt "Fix VAT", as the title is "Tax".
    expect(await ask("board_list_cards", { column: " backlog ", search: "vat" })).toEqual([first]);
    // A column has to match as a whole, so "Back" doesn't find Backlog.
    expect(await ask("board_list_cards", { column: "Back" })).toEqual([]);
    expect(await ask("board_get_card", { cardId: "a" })).toEqual({
      id: "a",
      title: "Tax",
      column: "Backlog",
      prompt: "Fix VAT",
      notes: "",
    });
    await expect(ask("board_get_card", { cardId: "c" })).rejects.toThrow("No card c on this board.");
    // A missing `cardId` isn't rejected beforehand here. It is looked up like an unknown one,
    // which is why the message says "undefined".
    await expect(ask("board_get_card", {})).rejects.toThrow("No card undefined on this board.");
  });

  it("leaves finished cards out of a long list, and says so in a separate text", async () => {
    // Makes 202 cards: one in Backlog, 200 in Done and one in Trash.
    const cards = ["backlog", ...Array(200).fill("done"), "trash"].map((columnId, at) => ({
      ...{ id: `${at}`, title: "A", prompt: "B", columnId, tags: [], position: at, baseRef: "main" },
      ...{ isolation: "worktree" as const, createdAt: "", updatedAt: "", autoReview: true },
    }));
    const done = { id: "done", title: "Done", position: 0, locked: true, gateType: null };
    const api = { ...nowhere, getColumns: async () => [done], getCards: async () => cards };
    const ask = async (args: Record<string, unknown>) => {
      // The remark about omitted cards arrives through the callback, so the returned text stays
      // pure JSON that can be parsed.
      const beside: string[] = [];
      const report = (text: string) => void beside.push(text);
      return [
        JSON.parse(await handleBoardTool(api, undefined, "board_list_cards", args, report)).length,
        beside,
      ];
    };
    const left = "200 cards in Done and 1 in Trash are left out. Ask with column or search.";
    expect(await ask({})).toEqual([1, [left]]);
    // Asking for the column by name gives all 200 cards and no remark, so nothing is out of reach.
    expect(await ask({ column: "Done" })).toEqual([200, []]);
    // `getCards` returns these same objects, so the next call sees all 202 in Backlog. None is
    // left out now, which shows that length alone doesn't shorten the list.
    for (const card of cards) card.columnId = "backlog";
    expect(await ask({})).toEqual([202, []]);
  });
});
