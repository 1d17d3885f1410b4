import { beforeEach, describe, expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import {
  type MarrowbyService,
  openMarrowby,
  openSandbox,
  openTeamCloud,
  type TeamCloud,
} from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import type { OpenedContext } from "../../boot/create-server-context.js";
import { createServerContext } from "../../boot/create-server-context.js";
import type { BoardStore } from "../../store/board/board-store.js";
import { loadConfig, updateConfig } from "../../store/config.js";
import { TicketStatusSync } from "./ticket-status-sync.js";

let marrowby: MarrowbyService;
let cloud: TeamCloud;
let ctx: OpenedContext;
let board: BoardStore;

beforeEach(async () => {
  openSandbox({ apply: true });
  [marrowby, cloud] = await Promise.all([openMarrowby(), openTeamCloud()]);
  process.env.VOXBURY_API_TOKEN = cloud.token;
  await updateConfig((config) => {
    Object.assign(config, defaultConfig(), {
      marrowbyBaseUrl: marrowby.url,
      marrowbyApiToken: "ticket-token",
      cloud: { enabled: true, workersUrl: cloud.url, mcpTransport: "http" },
    });
  });
  // The context gets the config as it was saved just above, so the services must be running and
  // their URLs stored by now.
  ctx = createServerContext(await loadConfig());
  await ctx.registry.add("", "Shop");
  board = await ctx.getBoardManager("shop");
  marrowby.tickets.set("SHOP-7", { key: "SHOP-7", summary: "Homepage", status: "Blocked" });
});

const statusOf = (key = "SHOP-7") => marrowby.tickets.get(key)?.status;
const notices = () => createAppCaller(ctx).marrowby.ticketSyncNotices({ slug: "shop" });

async function addCard(columnId = "backlog", key = "SHOP-7"): Promise<string> {
  const input = { title: "Homepage", prompt: "", isolation: "worktree", baseRef: "main" } as const;
  const { id } = await board.createCard({ ...input, columnId });
  // The card is linked in a second step, with a patch that names no column. The sync therefore
  // gets ticketLinked and not cardMoved, and looks up the card's column itself.
  await board.updateCard(id, { marrowbyIssueKey: key });
  await ctx.ticketSync.idle();
  return id;
}

async function move(cardId: string, columnId: string): Promise<void> {
  await board.moveCard(cardId, columnId);
  // moveCard resolves once the board has changed, while the ticket's step may still be running.
  await ctx.ticketSync.idle();
}

it("reports the work of each agent that starts in a terminal, until the terminal ends", async () => {
  const id = await addCard("in-progress");
  let end = () => {};
  // This sync is separate from the one in ctx, so that it can report every 20 ms and use a
  // terminal that the test controls. Both send to the same Marrowby service.
  const sync = new TicketStatusSync({
    credentials: async () => ({ baseUrl: marrowby.url, apiToken: "ticket-token" }),
    statusMap: async () => null,
    terminals: () => ({
      isAlive: () => true,
      onExit: (_, listener) => {
        // Keeps the exit listener that agentCame registers, so that the test decides when the
        // terminal ends.
        end = () => listener({ exitCode: 0 });
      },
    }),
    reportEveryMs: 20,
  });
  const last = () => marrowby.activities.at(-1)?.state;
  // agentCame itself reports nothing. The first "working" comes from its timer, after about 20 ms.
  sync.agentCame("shop", board, id);
  await expect.poll(last).toBe("working");
  // A column of the user's own says nothing about the agent, which is still working.
  const { id: own } = await board.addColumn("Client's turn", 5);
  await board.moveCard(id, own);
  const reports = marrowby.activities.length;
  // Waits for at least two more reports, because one may already have been under way when they
  // were counted, with the card's old column.
  await expect.poll(() => marrowby.activities.length).toBeGreaterThan(reports + 1);
  expect(last()).toBe("working");
  const moves = marrowby.requestsTo("POST /api/v1/integration/issues/*/status").length;
  await board.moveCard(id, "review");
  await expect.poll(last).toBe("review");
  end();
  await expect.poll(last).toBe("idle");
  // Both syncs must finish before the activities are counted, or a late report would look like one
  // from a timer that still runs.
  await Promise.all([sync.idle(), ctx.ticketSync.idle()]);
  const { length } = marrowby.activities;
  // Only the move on the board has moved the ticket.
  expect(marrowby.requestsTo("POST /api/v1/integration/issues/*/status")).toHaveLength(moves + 1);
  // 50 ms is longer than two report periods, so a timer that outlived the terminal would add to
  // the count.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(marrowby.activities).toHaveLength(length);
});

describe("a ticket", () => {
  it("follows its card across the board, and moves back when work is paused", async () => {
    const id = await addCard();
    expect(statusOf()).toBe("To Do");
    const seen: (string | undefined)[] = [];
    // The order matters for the last column: the ticket is already Done when the card goes to the
    // trash, and has to stay so.
    for (const column of ["in-progress", "review", "done", "trash"]) {
      await move(id, column);
      seen.push(statusOf());
    }
    expect(seen).toEqual(["In Progress", "Under Review", "Done", "Done"]);
    await move(id, "in-progress");
    // Pausing counts the card as in the backlog, though it stays in its column. The ticket gets
    // the paused status, Planned, and not the To Do of a new card.
    ctx.ticketSync.sessionPaused("shop", board, id);
    await ctx.ticketSync.idle();
    expect(statusOf()).toBe("Planned");
    expect(marrowby.activities.at(-1)).toEqual({ key: "SHOP-7", state: "idle" });
    await move(id, "done");
    // In a closed column a pause only reports the agent as idle, so the ticket keeps its status.
    ctx.ticketSync.sessionPaused("shop", board, id);
    await ctx.ticketSync.idle();
    expect(statusOf()).toBe("Done");
  });

  it("shows a notice on its card if it can't follow, until it can", async () => {
    const id = await addCard("in-progress");
    // From here on the service refuses to move a ticket to Done, so the ticket stays in In
    // Progress.
    marrowby.closedStatuses.add("Done");
    await move(id, "done");
    const message = "Marrowby ticket SHOP-7 stayed in In Progress: the workflow has no path to Done.";
    expect(await notices()).toMatchObject({ [id]: { issueKey: "SHOP-7", message, kind: "status" } });
    await move(id, "done");
    // The pattern covers the notes from start to end, and its dots don't match line breaks. It
    // fails if the second, identical failure adds another line.
    expect((await board.getCard(id))?.notes).toMatch(/^\*\*Marrowby, .*:\*\* .*Done\.$/);
    marrowby.closedStatuses.clear();
    // A move that succeeds removes the card's status notice, even if it leads to another column
    // than the one that failed.
    await move(id, "review");
    expect(await notices()).toEqual({});
  });

  it("shows its most active card, even if two move at once", async () => {
    const [first, second] = [await addCard("in-progress"), await addCard("in-progress")];
    // The second card is still in progress, and that outranks the review of the first.
    await move(first, "review");
    expect(statusOf()).toBe("In Progress");
    // The delay keeps one move's request open while the other card's step wants to begin. Steps
    // for one ticket run one after the other, so the last one reads the board when both cards are
    // done.
    marrowby.replace("POST /api/v1/integration/issues/*/status", {
      isDone: true,
      json: { data: {} },
      delayMs: 50,
    });
    await Promise.all([move(first, "done"), move(second, "done")]);
    expect(statusOf()).toBe("Done");
  });

  it("uses the project's own statuses, and stays as it is while those can't be read", async () => {
    const own = { projectKey: "SHOP", statusMap: { columns: { review: "Blocked" } } };
    cloud.documents.set("/api/projects/shop/marrowby", own);
    const id = await addCard("in-progress");
    // The project's map has no status for this column, so the ticket keeps the Blocked that it
    // started with.
    expect(statusOf()).toBe("Blocked");
    // The ticket needs another status first, or the Blocked that is expected after the next move
    // would prove nothing.
    marrowby.tickets.set("SHOP-7", { key: "SHOP-7", summary: "", status: "Planned" });
    await move(id, "review");
    expect(statusOf()).toBe("Blocked");

    // The map is read again for each step, so the failure already affects the next move. That step
    // leaves the ticket alone and puts the reason on the card.
    cloud.replace("GET /api/projects/*/marrowby", { status: 500 });
    await move(id, "done");
    const reason =
      "Voxbury could not be reached to read the project's status mapping (Voxbury answered HTTP 500).";
    expect(await notices()).toMatchObject({
      [id]: { message: `Marrowby ticket SHOP-7 was not moved: ${reason}` },
    });
  });

  it("doesn't delay the server's end if Marrowby is silent", async () => {
    const id = await addCard("in-progress");
    marrowby.replace("* /**", { silent: true });
    // This doesn't use move(), because that waits for the sync without a limit.
    await board.moveCard(id, "done");
    const began = Date.now();
    await ctx.ticketSync.idle(1_000);
    // The limit is 1 s. The bound is wider, so that a slow machine doesn't fail the test.
    expect(Date.now() - began).toBeLessThan(5_000);
    expect((await notices())[id]?.message).toMatch(
      /^Marrowby ticket SHOP-7 did not move to Done: .*ended before/,
    );
  });

  it("leaves no notice for the next card with the same id", async () => {
    const id = await addCard("in-progress");
    marrowby.closedStatuses.add("Done");
    marrowby.replace("POST /api/v1/integration/issues/*/status", { status: 500, delayMs: 100 });
    // The card is deleted while its move can still be waiting for the delayed error, so the
    // failure may arrive when the card is gone.
    await board.moveCard(id, "done");
    await board.deleteCard(id);
    await ctx.ticketSync.idle();
    expect(await notices()).toEqual({});
  });
});
