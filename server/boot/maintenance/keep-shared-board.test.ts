import { expect, it } from "vitest";
import { setConfig } from "../../api/machine/config/procedures.js";
import { openCloudSite } from "../../api/project/cloud/cloud-site.fixture.js";
import { readLastBoard } from "../../store/board/last-board.js";
import { keepSeenBoard, keepSharedBoard, sendWaitingCards } from "./keep-shared-board.js";

it("keeps a copy of the board as the user last saw it", async () => {
  const { cloud, ctx } = await openCloudSite();
  await ctx.registry.add("", "Shop");
  await ctx.registry.updateMeta("shop", { cloudSynced: true });
  const card = { id: "abc12", title: "Tax", prompt: "Fix it", column_id: "backlog", updated_at: "1" };
  const { cards } = cloud.addProject("shop", { cards: [card] });
  const project = (await ctx.registry.listWithSlugs())[0];
  if (!project) throw new Error("There is no project.");
  const pass = { ctx, project, signal: new AbortController().signal, aside: () => undefined };
  const copy = async () => (await readLastBoard("shop", cloud.url))?.cards.map(({ column_id }) => column_id);
  const board = await ctx.getBoardManager("shop");
  await board.getCards();
  await keepSharedBoard(pass);

  Object.assign(cards[0] ?? {}, { column_id: "trash", updated_at: "2" });
  await keepSeenBoard(pass);
  expect(await copy()).toEqual(["backlog"]);
  await board.getCards();
  const restore = cloud.replace("GET /api/projects/*/cards", { status: 500, json: {} });
  await expect(keepSeenBoard(pass)).rejects.toThrow("HTTP 500");
  restore();
  await keepSeenBoard(pass);
  expect(await copy()).toEqual(["trash"]);

  // A card that was created without the cloud must also be on the board the next time that the cloud is off.
  const isEnabled = (enabled: boolean) =>
    setConfig(ctx, { key: "cloud", value: { ...ctx.config.cloud, enabled } });
  await isEnabled(false);
  const task = {
    title: "New",
    prompt: "",
    columnId: "on-hold",
    isolation: "worktree",
    baseRef: "main",
  } as const;
  await (await ctx.getBoardManager("shop")).createCard(task);
  await isEnabled(true);
  await sendWaitingCards(pass);
  await keepSeenBoard(pass);
  expect(await copy()).toEqual(["trash", "on-hold"]);
});
