import { existsSync, mkdirSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { COWORK_BASE_REF } from "../../../common/cowork/cowork-project.js";
import { ensureCoworkProject } from "../../cowork/items/cowork-project.js";
import { openMaintenanceSite } from "./maintenance.fixture.js";

it("deletes the files of chips whose cards are gone, even if a colleague has cleared the board", async () => {
  const site = await openMaintenanceSite();
  const { ctx, sandbox } = site;
  const runDir = (name: string) => {
    const folder = join(sandbox.dataDir, "chip-runs", name);
    mkdirSync(folder, { recursive: true });
    utimesSync(folder, 0, 0);
    return folder;
  };
  const [kept, left] = [runDir("kept"), runDir("left")];
  const board = await ctx.getBoardManager(await ensureCoworkProject(ctx.registry));
  const card = { title: "Plan", prompt: "", columnId: "done", isolation: "worktree" } as const;
  await board.createCard({ ...card, baseRef: COWORK_BASE_REF, addDirs: [kept] });
  await site.joinCloud();
  await site.addSession("gone1", "completed");
  await site.tick();
  await expect.poll(() => existsSync(left), { timeout: 10_000 }).toBe(false);
  expect(existsSync(kept)).toBe(true);
});
