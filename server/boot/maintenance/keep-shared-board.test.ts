import { expect, it } from "vitest";
import { openCloudSite } from "../../api/project/cloud/cloud-site.fixture.js";
import { readLastBoard } from "../../store/board/last-board.js";
import { keepSeenBoard, keepSharedBoard } from "./keep-shared-board.js";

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
  await keepSeenBoard(pass);
  expect(await copy()).toEqual(["trash"]);
});
