/*
 * Follows three finished deploys to two sites through their checks, with a mocked check instead of
 * a browser. The deploys are stored first, then checked in two passes, and the outcome is read
 * from the cards, the sessions and the stored deploys. The last part repeats a failed check and
 * tries to repeat one for a deploy that was replaced, so it depends on the results of the first.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openSandbox } from "../../../test/bench/index.js";
import { createServerContext } from "../../boot/create-server-context.js";
import type { runLiveCheck } from "../live-check/live-check.js";
import { ensureWordpressDeploysProject } from "../wordpress/deploy-project.js";
import { checkDeployAgain, checkStudioDeploys, studioDeploys } from "./follow-deploys.js";
import { addStudioDeploy, readAllStudioDeploys } from "./studio-records.js";

it("checks each site once after its newest deploy, even if nobody is waiting, and completes its card", async () => {
  const sandbox = openSandbox({ apply: true });
  const ctx = createServerContext(defaultConfig());
  const boardSlug = await ensureWordpressDeploysProject(ctx.registry);
  const board = await ctx.getBoardManager(boardSlug);
  const sessions = await ctx.getSessionManager(boardSlug);

  /** Adds a finished deploy whose card is in Review. */
  async function addDeploy(wpSiteId: string, day: number): Promise<string> {
    const words = { title: "Deploy", prompt: "", baseRef: "main" };
    const card = await board.createCard({ ...words, columnId: "review", isolation: "worktree" });
    const workspace = join(sandbox.worktreeDir, card.id);
    mkdirSync(workspace, { recursive: true });
    await sessions.create(card.id, workspace);
    await sessions.setState(card.id, "review");
    const siteUrl = `https://${wpSiteId}.example`;
    const publishUrl = `https://designs.example/v${day}/`;
    const built = {
      designId: "d",
      snippets: [],
      assets: {},
      pages: [{ source: "a.html", slug: "a", id: 1 }],
    };
    // Without a check or a time of work, a finished deploy with a record counts as unchecked.
    await addStudioDeploy(`design-${day}`, {
      ...{ cardId: card.id, boardSlug, wpSiteId, siteUrl, publishUrl, exportDir: "" },
      ...{ mode: "deploy", state: "done", startedAt: `2026-01-0${day}T00:00:00Z` },
      record: { ...built, siteUrl, publishUrl, rirorazProfile: "" },
    });
    return card.id;
  }

  const old = await addDeploy("acme", 1);
  const newest = await addDeploy("acme", 2);
  const broken = await addDeploy("bell", 3);
  let open = 0;
  const check = vi.fn<typeof runLiveCheck>(async ([page]) => {
    // Fails if a second check starts before the first has ended. The pause below gives an
    // overlapping one the chance to start.
    expect(++open).toBe(1);
    await new Promise(setImmediate);
    open--;
    const state = page?.liveUrl.includes("bell") ? "fail" : "pass";
    return { state, pages: [], findings: [], checkedAt: "" };
  });
  await checkStudioDeploys(ctx, check);
  // The second pass finds nothing due: each check was stored with the work it covered, here an
  // empty time, and no later work exists.
  await checkStudioDeploys(ctx, check);
  // Sites that have waited longest come first, so day 2 precedes day 3. Day 1 went to the same
  // site as day 2 and is skipped.
  expect(check.mock.calls.map(([[page]]) => page?.sourceUrl)).toEqual([
    "https://designs.example/v2/a.html",
    "https://designs.example/v3/a.html",
  ]);
  const stateOf = async (id: string) => [
    (await board.getCard(id))?.columnId,
    (await sessions.get(id))?.state,
  ];
  expect(await stateOf(newest)).toEqual(["done", "completed"]);
  expect([await stateOf(old), await stateOf(broken)]).toEqual(Array(2).fill(["review", "review"]));
  expect((await readAllStudioDeploys())["design-1"]?.[0]?.check).toMatchObject({
    state: "skipped",
    reason: "a later deploy went to the same site",
  });

  // The user has corrected the page on the site itself.
  const design = { designId: "design-3" };
  const read = async () => (await studioDeploys(ctx, design, check))[0];
  expect(await read()).toMatchObject({ check: { state: "fail" }, mayCheckAgain: true });
  // Replaces only the next result. Otherwise the mock would fail this site again because of its
  // address.
  check.mockResolvedValueOnce({ state: "pass", pages: [], findings: [], checkedAt: "" });
  await checkDeployAgain(ctx, { ...design, cardId: broken }, check);
  // The call above returns once the check has started, not when it has ended, so the result has to
  // be polled.
  await vi.waitFor(async () => expect(await read()).toMatchObject({ check: { state: "pass" } }));
  // The card stays in Review despite the pass, because only a deploy's first check may complete
  // it.
  expect([(await read())?.mayCheckAgain, await stateOf(broken)]).toEqual([false, ["review", "review"]]);
  const overtaken = checkDeployAgain(ctx, { designId: "design-1", cardId: old }, check);
  await expect(overtaken).rejects.toThrow("This site has been deployed again since.");
});
