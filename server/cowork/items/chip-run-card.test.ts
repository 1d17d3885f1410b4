/*
 * Makes the start of a chip's run fail at two points, and checks after each that the run's folder
 * and item are gone. The first failure comes after the card is stored, the second before a card is
 * created. Both start from the same `start`, whose `prepare` writes a real file, so there is
 * something to remove.
 */
import { existsSync, readdirSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openSandbox } from "../../../test/bench/index.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { ensureDir } from "../../store/json-file.js";
import { startChipRunCard } from "./chip-run-card.js";

it("leaves nothing behind if the board can't store a chip's tools, or if the project can't be created", async () => {
  const { dataDir } = openSandbox({ apply: true });
  const ctx = createServerContext(defaultConfig());
  const getBoard = ctx.getBoardManager;
  ctx.getBoardManager = async (slug) => {
    const board = await getBoard(slug);
    const forgetful = Object.create(board);
    // Inherits the rest of the real board and drops `tools` on creation, so the stored card has no
    // list of tools and `checkStored` refuses it.
    forgetful.createCard = ({ tools: _, ...input }: Parameters<typeof board.createCard>[0]) =>
      board.createCard(input);
    return forgetful;
  };
  const start = () =>
    startChipRunCard(ctx, {
      title: "Plan",
      tools: ["Read"],
      chipId: "plan",
      itemInput: {},
      async prepare(folder) {
        // The run folder is created here because `startChipRunCard` ensures it only after
        // `prepare` returns.
        await ensureDir(folder);
        await writeFile(join(folder, "a"), "a");
        return "Go";
      },
    });
  const leavesNothing = async () => {
    expect(readdirSync(join(dataDir, "chip-runs"))).toEqual([]);
    expect(await (await ctx.getCoworkerStore()).list()).toEqual([]);
  };
  await expect(start()).rejects.toThrow("This server can't run chips yet. Update it first.");
  expect(await (await getBoard("cowork")).getCards()).toEqual([]);
  await leavesNothing();
  // The project is looked up after `prepare`, so the folder already has its file when this throws.
  ctx.registry.listWithSlugs = async () => {
    throw new Error("unreadable");
  };
  await expect(start()).rejects.toThrow("unreadable");
  await leavesNothing();
  // The repository is shared by all runs, so the cleanup must not remove it.
  expect(existsSync(join(dataDir, "cowork-repo/README.md"))).toBe(true);
});
