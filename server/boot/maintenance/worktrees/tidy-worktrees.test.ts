/*
 * Creates real worktrees, runs maintenance passes, and checks which folders and branches are left.
 * A folder's fate depends on its card, its session, its age and its uncommitted files, so each
 * test varies some of these and keeps the rest harmless. The last test also calls `findStrays`
 * directly, because its result depends on environment variables.
 */
import { existsSync, mkdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { git } from "../../../../test/bench/index.js";
import { createMultiRepoWorktree } from "../../../agents/merging/multi-repo.js";
import { createWorktree } from "../../../agents/worktrees/worktrees.js";
import { ensureCoworkProject } from "../../../cowork/items/cowork-project.js";
import { getCoworkRepoDir, getProjectMetaPath } from "../../../store/paths.js";
import { type MaintenanceSite, openMaintenanceSite, slug } from "../maintenance.fixture.js";
import { findStrays } from "./find-strays.js";

let site: MaintenanceSite;
/**
 * The first argument of each `console.error` call, which is where warnings about kept worktrees
 * arrive.
 */
let lines: unknown[];

beforeEach(async () => {
  site = await openMaintenanceSite();
  lines = [];
  vi.spyOn(console, "error").mockImplementation((line) => lines.push(line));
  // Add a card, because no worktree is removed while the board is empty.
  await site.addCard();
});

/**
 * Takes the card off the board entirely. On a local board, a card in the trash would still keep
 * its worktree.
 */
const removeCard = async (id: string) => (await site.ctx.getBoardManager(slug)).deleteCard(id);
const branches = () => git(site.repo, "branch", "--format=%(refname:short)");

it("removes a worktree once its card is gone, and its branch if that contains no work", async () => {
  const linkedTask = { provider: "github", id: "12" } as const;
  const [clean = "", worked = "", dirty = ""] = await Promise.all(
    ["clean", "worked", "dirty"].map((title) => site.addCard({ title })),
  );
  const folders = [
    await createWorktree(site.repo, clean, "main", { linkedTask }),
    await createWorktree(site.repo, worked, "main"),
    await createWorktree(site.repo, dirty, "main"),
  ] as const;
  await git(folders[1], "commit", "--quiet", "--allow-empty", "-m", "Work");
  writeFileSync(join(folders[2], "draft.txt"), "Unsaved");
  // All three cards still exist, so `tidy` returns before it sets a retry time. That is why the
  // next pass may remove the folders at once.
  await site.tick();
  expect(folders.map(existsSync)).toEqual([true, true, true]);

  for (const id of [clean, worked, dirty]) await removeCard(id);
  // The second pass checks that the warning isn't repeated: after the first, `retryAt` holds the
  // dirty worktree back for 30 minutes.
  await site.tick(2);
  expect(folders.map(existsSync)).toEqual([false, false, true]);
  // Only the clean branch is gone. The commit keeps the branch of `worked` although its folder was
  // removed, and `dirty` keeps both. Sorted, because git lists branches by name and the ids can
  // come in either order.
  expect(await branches()).toBe(`main\nplenara/${dirty}\nplenara/${worked}`.split("\n").sort().join("\n"));
  expect(lines.filter((line) => String(line).includes("uncommitted"))).toEqual([
    `[maintenance] orphan worktree ${dirty} has uncommitted changes — left in place, not retried for 30m`,
  ]);
});

it("checks all projects in the same repository", async () => {
  const { ctx, repo } = site;
  // A subfolder of the same repository, so both projects count as owners of its worktrees, and a
  // card on either board must keep them.
  const part = join(repo, "part");
  mkdirSync(part);
  await ctx.registry.add(part, "Part");
  const other = await ctx.getBoardManager("part");
  const { id } = await other.createCard({
    ...{ title: "", prompt: "", columnId: "backlog", isolation: "worktree", baseRef: "main" },
  });
  const folder = await createWorktree(repo, id, "main");
  await site.tick();
  expect(existsSync(folder)).toBe(true);
  const meta = readFileSync(getProjectMetaPath("part"), "utf8");
  // Invalid JSON makes the project unreadable. Its card can't be ruled out then, so the worktree
  // has to stay.
  writeFileSync(getProjectMetaPath("part"), "{");
  await site.tick();
  expect(existsSync(folder)).toBe(true);
  writeFileSync(getProjectMetaPath("part"), meta);
  // Keeps the board from becoming empty when the other card is deleted. `collectLiveCardIds`
  // returns null for an empty board, and the worktree would stay.
  await other.createCard({
    ...{ title: "", prompt: "", columnId: "backlog", isolation: "worktree", baseRef: "main" },
  });
  await other.deleteCard(id);
  await site.tick();
  expect(existsSync(folder)).toBe(false);
});

it("removes worktrees of cards that were completed a week ago", async () => {
  // One day on either side of the seven-day limit: the folder from 8 days ago goes, the one from 6
  // days ago stays.
  const folders = await Promise.all(
    [8, 6].map(async (days) => {
      const id = await site.addCard({ columnId: "done" });
      const folder = await createWorktree(site.repo, id, "main");
      await site.addSession(id, "completed", folder);
      // `utimesSync` takes seconds, not milliseconds. For 8 days this goes back 691,200 seconds,
      // and the limit is 604,800.
      const time = Date.now() / 1000 - days * 24 * 60 * 60;
      utimesSync(folder, time, time);
      return folder;
    }),
  );
  await site.tick();
  expect(folders.map(existsSync)).toEqual([false, true]);
});

it("keeps the results of Cowork as long as their card exists", async () => {
  const { ctx } = site;
  const cowork = await ensureCoworkProject(ctx.registry);
  const board = await ctx.getBoardManager(cowork);
  const input = { title: "", prompt: "", isolation: "worktree", baseRef: "cowork-base" } as const;
  const { id } = await board.createCard({ ...input, columnId: "done" });
  await board.createCard({ ...input, columnId: "backlog" });
  const folder = await createWorktree(getCoworkRepoDir(), id, "cowork-base");
  const sessions = await ctx.getSessionManager(cowork);
  await sessions.create(id, folder);
  await sessions.setState(id, "completed");
  // Twice the limit, so in an ordinary project this completed card would lose its folder.
  const time = Date.now() / 1000 - 14 * 24 * 60 * 60;
  utimesSync(folder, time, time);
  await site.tick();
  expect([existsSync(folder), (await sessions.get(id))?.state]).toEqual([true, "completed"]);
});

it("doesn't touch worktrees of cards in several repositories, or of another data directory", async () => {
  const { sandbox, repo } = site;
  // The worktree is `repo` inside the card's folder, one level below the folders that `findStrays`
  // lists. No card or session exists for this id, so neither of them protects it.
  const { root } = await createMultiRepoWorktree(join(repo, ".."), "c3d4e", ["repo"], "main");
  await site.tick();
  expect(existsSync(join(root, "repo"))).toBe(true);

  await createWorktree(repo, "a1b2c", "main", { worktreesDir: join(sandbox.home, ".plenara/worktrees") });
  vi.stubEnv("PLENARA_WORKTREE_DIR", "");
  // The worktrees folder is now the usual one, but the data directory is still the sandbox's.
  // `isSharedFolder` is therefore true, and the orphan isn't reported.
  expect(await findStrays({})).toEqual([]);
  vi.stubEnv("PLENARA_DATA_DIR", "");
  // With the usual data directory as well, the folder no longer counts as shared, and the same
  // worktree is reported.
  expect(await findStrays({})).toEqual([{ name: "a1b2c", cardId: "a1b2c", kind: "orphan" }]);
  vi.unstubAllEnvs();
});
