/*
 * Makes the same changes to a card on a file board and on a team cloud board, and checks which
 * events a follower of the board gets. Each case starts with a new board that is wrapped before
 * the card is created, so creation and change both go through the wrapper. The handlers append
 * short texts to a shared list, which is compared as a whole, so an extra, missing or reordered
 * event fails the case.
 */
import { beforeAll, beforeEach, describe, expect, it } from "vitest";
import { openTeamCloud, type TeamCloud } from "../../test/bench/index.js";
import { BoardManager } from "../store/board/board-manager.js";
import type { BoardStore } from "../store/board/board-store.js";
import { CloudBoardClient } from "../store/board/cloud-board-client.js";
import { cardInput, makeProject } from "../store/board/project.fixture.js";
import { followCardChanges } from "./follow-card-changes.js";

let cloud: TeamCloud;
beforeAll(async () => {
  cloud = await openTeamCloud();
});

async function openCloudBoard(): Promise<BoardStore> {
  const slug = await makeProject();
  cloud.addProject(slug);
  return new CloudBoardClient(slug, cloud.url, cloud.token);
}

describe.each([
  ["in its file", async () => new BoardManager(await makeProject())],
  ["in the team cloud", openCloudBoard],
])("a watched board %s", (_, open: () => Promise<BoardStore>) => {
  let board: BoardStore;
  let reported: string[];
  let cardId: string;
  beforeEach(async () => {
    reported = [];
    // The column defaults to an empty text and the trim removes the space before it, so a move
    // gives "moved card done" but a link gives just "linked card".
    const report =
      (event: string) =>
      (_slug: string, _board: BoardStore, id: string, column = "") =>
        void reported.push(`${event} ${id === cardId ? "card" : "other"} ${column}`.trim());
    const sync = {
      cardMoved: report("moved"),
      ticketLinked: report("linked"),
      cardDeleted: async (_: string, id: string) =>
        void reported.push(`deleted ${id === cardId ? "card" : "other"}`),
    };
    board = followCardChanges(await open(), "site", sync);
    // The id is only known after creation, so an event for the creation itself would be noted as
    // "other" and fail the case.
    cardId = (await board.createCard(cardInput("A"))).id;
  });

  it.each<[string, (board: BoardStore, id: string) => Promise<unknown>, string[]]>([
    ["moved to Done", (board, id) => board.moveCard(id, "done"), ["moved card done"]],
    [
      "changed to Done",
      (board, id) => board.updateCard(id, { columnId: "done", title: "B", marrowbyIssueKey: "A-1" }),
      ["moved card done"],
    ],
    ["put into the trash", (board, id) => board.trashCard(id), ["moved card trash"]],
    [
      "deleted with the trash",
      async (board, id) => {
        await board.trashCard(id);
        await board.emptyTrash();
      },
      ["moved card trash", "deleted card"],
    ],
    [
      "in a column that is removed",
      async (board, id) => {
        // Removing the column moves its card to the trash inside the store, which must not add a
        // second trash event.
        const { id: column } = await board.addColumn("Ideas", 4);
        await board.moveCard(id, column);
        await board.removeColumn(column);
      },
      ["moved card ideas", "moved card trash"],
    ],
    [
      "given a ticket, twice the same",
      async (board, id) => {
        // Only the first update is a new link. Repeating the key or clearing it must stay silent.
        await board.updateCard(id, { marrowbyIssueKey: "A-1" });
        await board.updateCard(id, { marrowbyIssueKey: "A-1" });
        await board.updateCard(id, { marrowbyIssueKey: "" });
      },
      ["linked card"],
    ],
  ])("reports once that a card is %s", async (_, change, events) => {
    await change(board, cardId);
    expect(reported).toEqual(events);
  });
});
