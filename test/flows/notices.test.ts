/*
 * Checks when the board's notices appear, and above all how long they stay. Each test serves a
 * board whose answers read local variables, so reassigning a card list or a session acts like a
 * change made elsewhere, which the open page finds out without a reload. The usual pattern is to
 * cause a notice, change such a variable, wait until the notice is gone or the change is visible,
 * and then count the notices that should have stayed. Counting doesn't wait, so it has to come
 * after something that proves the page is up to date.
 */
import { setTimeout } from "node:timers/promises";
import { TRPCError } from "@trpc/server";
import { expect, it } from "vitest";
import { RpcError } from "../../server/lib/rpc-error.js";
import { type BoardState, cardOf, listedCard, openBoard, serveBoard } from "./board-page.js";

it("shows each failure once, until the user tries again or it is resolved elsewhere", async () => {
  const inReview = ["2", "3", "4", "5"].map((id) => listedCard(id, "review"));
  const cards = [listedCard("1"), ...inReview];
  const state: BoardState = { cards, dependencies: [] };
  let isSentUp = false;
  const sessions: Record<string, object> = {};
  // Takes the time at the moment of the call, so a change stamped with it is newer than the
  // failures before it.
  const later = () => new Date().toISOString();
  // Returns a function, so the error is thrown when the procedure is called and not while the
  // table of answers is built. That is why the approval below calls the result at once.
  const refuse = (message: string) => () => {
    throw new TRPCError({ code: "CONFLICT", message });
  };
  const { url } = await serveBoard(state, {
    "session.list": () => ({ ...sessions }),
    "session.start": refuse("The folder is not a git repository."),
    "session.approve": (input) =>
      Reflect.get(Object(input), "taskId") === "3"
        ? { ok: true, push: { state: "rejected", branch: "main", error: "It has newer work." } }
        : refuse("The base is being merged.")(),
    "project.gitStatus": () => ({ shape: "single", branch: "main", isSentUp, changedFiles: 0 }),
    "board.moveCard": (input) => {
      // Puts the card in Done whatever column was asked for, and reports a branch that isn't
      // merged. For card 4 this is plenara/4, the name that the notice is looked up by later.
      const moved = listedCard(`${Reflect.get(Object(input), "cardId")}`, "done", { updatedAt: later() });
      state.cards = state.cards.map((card) => (card.id === moved.id ? moved : card));
      return { ok: true, unmergedBranch: `plenara/${moved.id}` };
    },
    "session.isWorking": () => null,
    "time.openTime": () => ({ isWaiting: false }),
    "claudeUpdate.check": () => null,
  });
  const page = await openBoard(url);
  const unstarted = page.getByText(/not a git repository/);
  // The same failure three times must leave one notice, not three. The count after the loop checks
  // this.
  for (const _ of [1, 2, 3]) {
    await cardOf(page, "Card 1").focus();
    await page.keyboard.press("ContextMenu");
    await page.getByRole("menuitem", { name: "Start Task" }).click();
    await unstarted.waitFor();
  }
  expect(await unstarted.count()).toBe(1);
  await cardOf(page, "Card 2").getByRole("button", { name: "Complete" }).click();
  const uncompleted = page.getByText(/The base is being merged/);
  await uncompleted.waitFor();
  await cardOf(page, "Card 3").getByRole("button", { name: "Complete" }).click();
  const pushButton = page.getByRole("button", { name: "Fetch and send 'main' up" });
  await pushButton.waitFor();

  // Taken after all the failures above, so that the session and the moved card count as later
  // events.
  const startedAt = later();
  sessions["1"] = { taskId: "1", state: "running", startedAt, updatedAt: startedAt };
  // The running session settles the failed start of card 1 only. The notice about card 2 has to
  // survive it, and goes when that card turns up in Done.
  await unstarted.waitFor({ state: "detached" });
  expect(await uncompleted.count()).toBe(1);
  state.cards = state.cards.map((card) =>
    card.id === "2" ? listedCard("2", "done", { updatedAt: startedAt }) : card,
  );
  await uncompleted.waitFor({ state: "detached" });
  expect(await pushButton.count()).toBe(1);
  // The answer about the git status reads this variable, so the page learns that the branch was
  // sent up without anyone pressing the button.
  isSentUp = true;
  await pushButton.waitFor({ state: "detached" });

  const unmerged = (id: string) => page.getByText(`Its work is on plenara/${id}.`);
  for (const id of ["4", "5"]) {
    await cardOf(page, `Card ${id}`).focus();
    // Picks the card up, moves it one column to the right and drops it, all by keyboard.
    for (const key of ["Space", "ArrowRight", "Space"]) await page.keyboard.press(key);
    await unmerged(id).waitFor();
  }
  // Card 5 returns to review, which makes the notice about its unmerged branch outdated. Card 4
  // stays in Done and keeps its own.
  state.cards = state.cards.map((card) =>
    card.id === "5" ? listedCard("5", "review", { updatedAt: later() }) : card,
  );
  await unmerged("5").waitFor({ state: "detached" });
  // Cards in review have a button of this name too. The last one in the page belongs to the notice
  // about card 4, and the approval is refused for that card.
  await page.getByRole("button", { name: "Complete", exact: true }).last().click();
  await uncompleted.waitFor();
  // The list is emptied while the other project is shown and put back before the return. Card 4
  // thus disappears and turns up in Done again, which must not be mistaken for a completion that
  // has now succeeded.
  const { cards: those } = state;
  const show = (project: string) =>
    page.getByRole("navigation", { name: "Projects" }).getByText(project, { exact: true }).click();
  state.cards = [];
  await show("Shop");
  await cardOf(page, "Card 4").waitFor({ state: "detached" });
  state.cards = those;
  await show("Site");
  // The card was already in Done when completing it failed, so the notice must stay.
  await cardOf(page, "Card 4").waitFor();
  expect(await uncompleted.count()).toBe(1);
});

it("shows that the agent was asked to resolve a conflict until it has finished", async () => {
  const times = { startedAt: "", updatedAt: "" };
  // Reassigned twice below, and the answer for the session list reads it on each request. The
  // final value differs from this one only in stateSince: the state is review both times, and
  // 09:00 against 10:05 is what tells a finished agent from one that hasn't begun.
  let session = { ...times, taskId: "1", state: "review", stateSince: "2026-01-01T09:00:00Z" };
  const { url } = await serveBoard(
    { cards: [listedCard("1", "review")], dependencies: [] },
    {
      "session.list": () => ({ 1: session }),
      "session.isWorking": () => null,
      "session.approve": () => {
        throw new RpcError("CONFLICT", "The agent has been asked.", { type: "AGENT_ASKED" });
      },
      "time.openTime": () => ({ isWaiting: false }),
    },
  );
  const page = await openBoard(url);
  await cardOf(page, "Card 1").getByRole("button", { name: "Complete" }).click();
  const notice = page.getByText(/The agent has been asked/);
  await notice.waitFor();
  session = { ...session, state: "running", stateSince: "2026-01-01T10:00:00Z" };
  // Makes sure that the page knows about the running agent before the count. Otherwise the notice
  // could still be there just because the news hadn't arrived.
  await cardOf(page, "Card 1").getByText("Running").waitFor();
  expect(await notice.count()).toBe(1);
  session = { ...session, state: "review", stateSince: "2026-01-01T10:05:00Z" };
  await notice.waitFor({ state: "detached" });
});

it("shows the same notices for a move in Active Sessions as for one on the board", async () => {
  const state: BoardState = { cards: [listedCard("1", "review")], dependencies: [] };
  const now = new Date().toISOString();
  const names = {
    projectSlug: "a000000000000001",
    projectName: "Web site",
    taskId: "1",
    taskTitle: "Card 1",
  };
  const session = {
    kind: "card",
    ...names,
    state: "paused",
    needsInput: false,
    startedAt: now,
    updatedAt: now,
  };
  const logged = { destination: "teamwork", auto: false };
  // The active sessions take their column from the card list at each request, so they follow the
  // card after a move. Open time is waiting here, which leads to the dialog at the end.
  const { url } = await serveBoard(state, {
    "session.list": () => ({ "1": { taskId: "1", state: "paused", alive: false } }),
    "project.activeSessions": () => state.cards.map(({ columnId }) => ({ ...session, columnId })),
    "board.getCard": () => state.cards[0],
    "session.terminalBuffer": () => ({ data: "", offset: 0, run: "", alive: false }),
    "coworker.canTurnIntoSkill": () => false,
    "time.openTime": () => ({ isWaiting: true }),
    "time.cardDestinations": () => ({ withTicket: logged, withoutTicket: logged, marrowbyUnknown: null }),
  });
  const page = await openBoard(url);
  // Waits for the confirmation that names the column, so the next move starts only after this one
  // is done.
  const moveTo = async (column: string) => {
    await page.getByRole("button", { name: "Actions for Card 1" }).press("Enter");
    await page.getByRole("menuitem", { name: column, exact: true }).click();
    await page.getByText(`Moved "Card 1" to ${column}`).waitFor();
  };
  // The session is paused and not alive, so the move to In Progress has to say that no agent is at
  // work.
  await moveTo("In Progress");
  await page.getByText("Moved. No agent works on it yet.").waitFor();
  await moveTo("Done");
  await page.getByRole("dialog", { name: "Log time" }).waitFor();
});

it("offers to resume a card after undoing its deletion, unless it only has a colleague's agent", async () => {
  const cards = ["1", "2"].map((id) => listedCard(id, "in-progress"));
  const state: BoardState = { cards, dependencies: [] };
  // Only card 2 has an entry in the session list. Both cards go through the same steps, so this
  // entry is the difference the test is about.
  const { url } = await serveBoard(state, {
    "session.list": () => ({ "2": { taskId: "2", state: "paused", alive: false } }),
    "board.trashCard": (input) => {
      const trashed = listedCard(`${Reflect.get(Object(input), "cardId")}`, "trash");
      state.cards = state.cards.map((card) => (card.id === trashed.id ? trashed : card));
      return { ok: true };
    },
  });
  const page = await openBoard(url);
  for (const card of ["Card 1", "Card 2"]) {
    await cardOf(page, card).focus();
    await page.keyboard.press("ContextMenu");
    await page.getByRole("menuitem", { name: "Move to Trash" }).click();
    await page.getByRole("button", { name: "Undo" }).click();
    await cardOf(page, card).waitFor();
  }
  // This wait fails if two such buttons match, and the count below allows one notice. So just one
  // of the two cards may get the offer.
  await page.getByRole("button", { name: "Resume" }).waitFor();
  expect(await page.getByText("Moved. No agent works on it yet.").count()).toBe(1);
});

it("keeps the notice that completing a card in Done has failed when its project is opened for the first time", async () => {
  const now = new Date().toISOString();
  const session = {
    ...{ kind: "card", projectSlug: "a000000000000001", projectName: "Web site" },
    ...{ taskId: "1", taskTitle: "Card 1", columnId: "done" },
    ...{ state: "review", needsInput: false, startedAt: now, updatedAt: now },
  };
  const { url } = await serveBoard(
    { cards: [], dependencies: [] },
    {
      "board.getCards": async (input) => {
        // Every other project and column is empty. The delay below lets the board appear without
        // the card first, so that the card arrives in Done afterwards, as it would after a real
        // completion.
        const { slug, columnId } = Object(input);
        if (slug !== session.projectSlug || columnId !== "done") return [];
        // Return the done cards later than the others.
        await setTimeout(300);
        return [listedCard("1", "done")];
      },
      "project.activeSessions": () => [session],
      "session.approve": () => {
        throw new TRPCError({ code: "CONFLICT", message: "The base is being merged." });
      },
      "session.isWorking": () => null,
      "time.openTime": () => ({ isWaiting: false }),
    },
  );
  // Starts on the other project, so the failure happens before the board of the card's own project
  // has been loaded.
  const page = await openBoard(url, "Shop");
  await page.getByRole("button", { name: "Actions for Card 1" }).press("Enter");
  await page.getByRole("menuitem", { name: "Complete" }).click();
  const uncompleted = page.getByText(/The base is being merged/);
  await uncompleted.waitFor();
  await page.getByRole("navigation", { name: "Projects" }).getByText("Site", { exact: true }).click();
  // The late card has to be visible before the count, since its arrival is the moment when the
  // notice could wrongly go.
  await cardOf(page, "Card 1").waitFor();
  expect(await uncompleted.count()).toBe(1);
});
