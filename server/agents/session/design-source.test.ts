import { beforeEach, expect, it, vi } from "vitest";
import type { Card } from "../../../common/records/board.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openSandbox } from "../../../test/bench/index.js";
import { createServerContext, type OpenedContext } from "../../boot/create-server-context.js";
import type { AgentsContext } from "../context.js";
import { getSessionContext } from "./card-session.js";
import { bringDesign } from "./design-source.js";

let ctx: OpenedContext;

beforeEach(async () => {
  openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  await ctx.registry.add("", "Designs");
});

/** Restores a card's design from a shared repository that contains these paths. Returns which paths were requested. */
async function bring(design: Partial<Card>, repository: readonly string[]) {
  const project = await ctx.registry.get("designs");
  const board = await ctx.getBoardManager("designs");
  const { id } = await board.createCard({
    ...{ title: "Shop", prompt: "", columnId: "backlog", isolation: "worktree", baseRef: "main" },
  });
  // The design was started on another machine, which has the example.
  await board.updateCard(id, { dnaExampleUploadId: "elsewhere", ...design });
  const card = await board.getCard(id);
  if (!project || !card) throw new Error("nothing there");
  const restored: string[] = [];
  const designs: AgentsContext["designs"] = {
    ...ctx.designs,
    restoreDesignFromRepo: async (_, path) => restored.push(path) > 0 && repository.includes(path),
    bringPublishedDesign: async (_, { cardId }) => {
      await board.updateCard(cardId, { dnaRepoPath: "new" });
      return "new";
    },
  };
  const session = { ...(await getSessionContext(ctx, "designs", project, id)), card };
  await bringDesign({ ...ctx, designs }, session, "/work");
  const { dnaRepoPath: path, notes = "" } = (await board.getCard(id)) ?? {};
  return { restored, path, lacksExample: notes.includes("was not used") };
}

const preview = { previewUrl: "https://shop.example.test", previewClientSlug: "shop" };

it.each<[string, Partial<Card>, string[], string | undefined]>([
  ["from the shared repository", { dnaRepoPath: "old", ...preview }, ["old"], "old"],
  [
    "from its preview, when the repository lacks it",
    { dnaRepoPath: "gone", ...preview },
    ["gone", "new"],
    "new",
  ],
  ["from its preview, when it was never in the repository", preview, ["new"], "new"],
  ["from nowhere", { dnaRepoPath: "gone" }, ["gone"], "gone"],
])("restores a design %s", async (_, design, restored, path) => {
  const lines = vi.spyOn(console, "error").mockImplementation(() => undefined);
  const isNowhere = restored.at(-1) === "gone";
  expect(await bring(design, ["old", "new"])).toEqual({ restored, path, lacksExample: isNowhere });
  expect(lines.mock.calls.length > 0).toBe(isNowhere);
});
