/*
 * Checks what creating an update card leaves behind on the board and in git, when it succeeds,
 * fails or is cut off midway. Each test opens its own live site from the fixture and drives
 * `update`, then reads cards, refs and pages back. Failures are produced by replacing a cloud
 * route or by spying on the board's `updateCard`, the call that turns a placeholder card into a
 * complete one.
 */
import { rm } from "node:fs/promises";
import { expect, it, vi } from "vitest";
import { git } from "../../../test/bench/index.js";
import { startAllSessions } from "../../agents/session/start-all.js";
import { startSession } from "../../agents/session/start-session.js";
import type { BoardStore } from "../../store/board/board-store.js";
import { recoverInterruptedCard } from "./interrupted-card.js";
import { openLiveSite } from "./updates.fixture.js";

const PAGES = { "index.html": "Acme" };

it("starts a card with the site's pages, and restores them if this machine lacks them", async () => {
  const { ctx, slug, board, host, shared, update, cloud } = await openLiveSite(PAGES);
  const { card, git: run, worktreePath } = await update("New phone");
  expect(card).toMatchObject({
    ...{ prompt: "Change acme", originalPrompt: "Change acme", dnaOutputSlug: "acme", siteId: "7" },
    ...{ dnaRepoPath: "clients/acme/site", baseRef: "dna-base", skills: ["dna"] },
  });
  // Empty output means that the pages are committed on the card's branch; untracked files would be
  // listed here too.
  expect(await run("status", "--porcelain")).toBe("");
  const repo = (await ctx.registry.get(slug))?.repoPath ?? "";
  // Imitates a machine without the card's branch. The order matters: git refuses to delete a
  // branch that a registered worktree has checked out, so the folder is removed and pruned first.
  const forget = async () => {
    await rm(worktreePath, { recursive: true, force: true });
    await git(repo, "worktree", "prune");
    await git(repo, "branch", "-D", `plenara/${card.id}`);
  };
  const prepare = () => ctx.designs.prepareSiteBranch(repo, card, ctx.getCloudConfig());
  const page = () => git(repo, "show", `plenara/${card.id}:output/acme/index.html`);

  await forget();
  await shared.colleague.push({ "clients/acme/new/output/index.html": "Newer" });
  // The card still records `clients/acme/site`, while the host now names another folder for the
  // site. "Newer" below shows that the host's current folder wins.
  Object.assign(host.sites[0] ?? {}, { repoPath: "clients/acme/new" });
  await prepare();
  expect(await page()).toBe("Newer");

  await forget();
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  // Without the list of sites, the folder recorded on the card is used, which still has "Acme".
  cloud.replace("GET /api/deployed-sites", { status: 500, json: {} });
  await prepare();
  expect(await page()).toBe("Acme");

  await forget();
  // The sites route still answers 500, so the recorded folder is used again, and by now it has no
  // build.
  await shared.colleague.push({ "clients/acme/site/output/index.html": null });
  await expect(prepare()).rejects.toMatchObject({
    code: "PRECONDITION_FAILED",
    message: expect.stringContaining("clients/acme/site has no build in the monorepo."),
  });

  // The card can't start in the project's own folder, because that doesn't contain the site.
  await board.updateCard(card.id, { isolation: "direct" });
  await expect(startSession(ctx, { slug, cardId: card.id })).rejects.toThrow("whose pages are in a worktree");
});

it("lets a design's own card apply a client's comment, and never starts that in a batch", async () => {
  const { ctx, slug, board, update } = await openLiveSite(PAGES);
  const { card } = await update("New phone");
  // This link in the notes is what ties the comment to the design's card.
  const notes = JSON.stringify({ designLink: { designCardId: card.id, version: 1 } });
  const input = { title: "Comment", prompt: "Bigger", columnId: "backlog", baseRef: "dna-base" };
  const comment = await board.createCard({ ...input, isolation: "worktree" });
  await board.updateCard(comment.id, { notes });
  // A direct start of this card is refused, so the error below reveals which of the two cards was
  // started.
  await board.updateCard(card.id, { isolation: "direct", columnId: "review" });
  // The error is about the design's own card, because that card's agent applies the comment.
  const start = startSession(ctx, { slug, cardId: comment.id });
  await expect(start).rejects.toThrow("whose pages are in a worktree");
  const { started, skipped } = await startAllSessions(ctx, { slug });
  expect(started).toEqual([]);
  const ofComment = skipped.find(({ cardId }) => cardId === comment.id);
  expect(ofComment?.reason).toContain("is applied by its design's own card");
});

it.each<[string, (board: BoardStore) => void, string]>([
  [
    "a board that forgets the card's folder",
    (board) => {
      // Keeps the real method, because the spy replaces it on the same object and would otherwise
      // call itself.
      const { updateCard } = board;
      vi.spyOn(board, "updateCard").mockImplementation(async (id, patch) => {
        // The real board stores the whole patch; only the returned card lacks the folder, and that
        // answer is what `createSiteUpdateCard` checks.
        const { dnaOutputSlug: _, ...card } = await updateCard.call(board, id, patch);
        return card;
      });
    },
    "The team board did not store this update's folder.",
  ],
  [
    "a board that is out of reach",
    (board) => void vi.spyOn(board, "updateCard").mockRejectedValue(new Error("offline")),
    "offline",
  ],
])("leaves nothing behind for %s", async (_, disturb, message) => {
  const { ctx, slug, board, update } = await openLiveSite(PAGES);
  // Must come after the site is opened and before the update, so that only the card's completion
  // is disturbed.
  disturb(board);
  await expect(update("New phone")).rejects.toThrow(message);
  expect(await board.getCards()).toEqual([]);
  const repo = (await ctx.registry.get(slug))?.repoPath ?? "";
  // Covers the card's branch as well as the refs kept outside `refs/heads`.
  expect(await git(repo, "for-each-ref", "--format=%(refname)", "refs/plenara", "refs/heads/plenara")).toBe(
    "",
  );
});

it("asks the agent for nothing until the card is complete, so that a killed server leaves nothing to start", async () => {
  const { ctx, slug, board, update } = await openLiveSite(PAGES);
  // A promise that never settles stops the work exactly between creating the card and completing
  // it, as a killed server would.
  const store = vi.spyOn(board, "updateCard").mockReturnValue(new Promise(() => undefined));
  void update("New phone");
  // Fetching the pages and creating the worktree come before this call, hence the long timeout.
  await vi.waitFor(() => expect(store).toHaveBeenCalled(), { timeout: 30_000 });
  const [card, ...others] = await board.getCards();
  expect(others).toEqual([]);
  expect(card).toMatchObject({ prompt: "This card is still being prepared. There is nothing to do yet." });
  // The second argument is the patch. Prompt and site arrive in the same call, so no half-complete
  // card is ever stored.
  const [, whole = {}] = store.mock.lastCall ?? [];
  expect(whole).toMatchObject({ prompt: "Change acme", siteId: "7" });

  // The next server removes the incomplete card, and finds a complete one.
  store.mockRestore();
  const startedAt = new Date(Date.parse(card?.createdAt ?? ""));
  const request = { siteId: "7", title: "New phone", instructions: "Change", startedAt };
  const takeUp = (killed: Date) => recoverInterruptedCard(ctx, slug, { ...request, killed });
  // The time range includes its start but not its end. With both equal it is empty, so the card is
  // left alone.
  expect(await takeUp(startedAt)).toBeNull();
  expect(await board.getCards()).toHaveLength(1);
  // Now the card falls within the range. It has the placeholder prompt and no `siteId`, so it is
  // deleted, and null tells the caller to start afresh.
  expect(await takeUp(new Date(Date.now() + 1_000))).toBeNull();
  expect(await board.getCards()).toEqual([]);
  // Counts as complete because the title matches, the prompt "Change acme" contains the
  // instructions "Change", and the site's id is set below.
  const input = { title: "New phone", prompt: "Change acme", columnId: "backlog", baseRef: "dna-base" };
  const { id } = await board.createCard({ ...input, isolation: "worktree" });
  await board.updateCard(id, { siteId: "7" });
  expect(await takeUp(new Date(Date.now() + 1_000))).toMatchObject({ id });
});

it("creates no card for a site without pages", async () => {
  const { board, site, update } = await openLiveSite(PAGES);
  // The pages are fetched before any card is created, so a missing folder and a path that leads
  // out of the repository both fail with the board still empty.
  for (const [repoPath, message] of [
    ["clients/acme/gone", "clients/acme/gone has no build in the monorepo. It may have been moved"],
    ["../../etc", "../../etc has no build in the monorepo."],
  ] as const)
    await expect(update("One", { site: { ...site, repoPath } })).rejects.toThrow(message);
  expect(await board.getCards()).toEqual([]);
});
