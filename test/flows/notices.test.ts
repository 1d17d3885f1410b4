import { TRPCError } from "@trpc/server";
import { expect, it } from "vitest";
import { type BoardState, cardOf, listedCard, openBoard, serveBoard } from "./board-page.js";

it("tells what failed once, until it is tried again or has happened elsewhere", async () => {
  const cards = [listedCard("1"), listedCard("2", "review"), listedCard("3", "review")];
  const state: BoardState = { cards, dependencies: [] };
  let isSentUp = false;
  const sessions: Record<string, object> = {};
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
    "session.isWorking": () => false,
    "time.openTime": () => ({ isWaiting: false }),
    "claudeUpdate.check": () => null,
  });
  const page = await openBoard(url);
  const unstarted = page.getByText(/not a git repository/);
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
  const unsent = page.getByRole("button", { name: "Fetch and send 'main' up" });
  await unsent.waitFor();

  const startedAt = new Date().toISOString();
  sessions["1"] = { taskId: "1", state: "running", startedAt, updatedAt: startedAt };
  await unstarted.waitFor({ state: "detached" });
  expect(await uncompleted.count()).toBe(1);
  state.cards = [listedCard("1"), listedCard("2", "done", { updatedAt: startedAt })];
  await uncompleted.waitFor({ state: "detached" });
  expect(await unsent.count()).toBe(1);
  isSentUp = true;
  await unsent.waitFor({ state: "detached" });
});
