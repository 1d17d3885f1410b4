/*
 * Runs threadsToCard against a live site and a review cloud from a fixture, and checks the cards
 * that appear on the boards. The tests cover a request that is converted twice at once, two
 * requests with equal words, and a page address that tries to steer the result. Each test starts
 * with a new site and a project "Shop", and writes its requests through the helper below, which
 * always uses the same words and the same review site.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import { notesData } from "../../../common/design-link.js";
import { getDefaultWorktreeDir } from "../../store/paths.js";
import { openLiveSite } from "../updates/updates.fixture.js";
import { threadsToCard } from "./threads-to-card.js";

let site: Awaited<ReturnType<typeof openLiveSite>>;
beforeEach(async () => {
  site = await openLiveSite({ "index.html": "<h1>Acme</h1>" });
  // The requests name this project in projectSlug, so it receives the card when no review site
  // leads to another one.
  await site.ctx.registry.add("", "Shop");
});

/** Writes a request on the review site "r1". Its sender chooses the address of the page. */
function request(page_url: string) {
  const designCardId = "site:r1";
  const body = "Open on Sundays";
  const id = site.cloud.reviews.write({ project_slug: "shop", design_card_id: designCardId, body, page_url });
  return { projectSlug: "shop", clientSlug: "acme", designCardId, version: 1, threadIds: [id] };
}

it("turns a request on a live site into a card with the site's pages, and removes one that was left incomplete", async () => {
  site.cloud.reviews.sites = [
    { id: "r1", name: "Acme", enabled: 1, token: "t", target_host: "www.acme.example" },
  ];
  const threads = request("https://acme.example/hours");
  const board = await site.ctx.getBoardManager(site.slug);
  const title = "Site change (Acme, www.acme.example/hours): Open on Sundays";
  // Has the expected title but no notes and no siteId, which is how trashIncompleteCards
  // recognizes a card that was left behind.
  const left = await board.createCard({
    ...{ title, prompt: "Not ready.", columnId: "backlog", isolation: "worktree", baseRef: "dna-base" },
  });

  // Neither call waits for the other, so one has to create the card and the other has to find it.
  const answers = await Promise.all([threadsToCard(site.ctx, threads), threadsToCard(site.ctx, threads)]);
  // Either call may win. Sorting puts false (0) before true (1), so `made` is the answer that
  // created the card.
  const [made, again] = answers.sort((a, b) => Number(a.deduped) - Number(b.deduped));
  expect(made).toMatchObject({ slug: site.slug, deduped: false });
  expect(again).toEqual({ ...made, deduped: true });
  const card = await board.getCard(made.cardId);
  expect(card).toMatchObject({
    ...{ title, siteId: site.site.id, dangerouslySkipPermissions: false },
    prompt: expect.stringContaining("> Open on Sundays"),
  });
  // The thread ids in the notes are what a later conversion compares to find this card again.
  expect(notesData(card?.notes)).toMatchObject({ reviewThreadIds: threads.threadIds });
  const pages = join(getDefaultWorktreeDir(), made.cardId, "output", card?.dnaOutputSlug ?? "");
  expect(await readFile(join(pages, "index.html"), "utf8")).toBe("<h1>Acme</h1>");
  expect((await board.getCard(left.id))?.columnId).toBe("trash");
});

it("keeps both cards if a second request with the same words arrives meanwhile", async () => {
  site.cloud.reviews.sites = [
    { id: "r1", name: "Acme", enabled: 1, token: "t", target_host: "www.acme.example" },
  ];
  const board = await site.ctx.getBoardManager(site.slug);
  const first = threadsToCard(site.ctx, request("https://acme.example/"));
  // Waits only until the first card is on the board, so that the second request arrives as early
  // as possible. Its card has the same title and may still lack notes, and must be neither reused
  // nor moved to the trash.
  await expect.poll(() => board.getCards(), { interval: 1, timeout: 20_000 }).toHaveLength(1);
  const made = await Promise.all([first, threadsToCard(site.ctx, request("https://acme.example/"))]);
  const cards = await Promise.all(made.map(({ cardId }) => board.getCard(cardId)));
  expect(new Set(cards.map((card) => card?.id)).size).toBe(2);
  expect(cards.map((card) => card?.columnId)).not.toContain("trash");
});

it("doesn't let the address in a request choose whose site is changed", async () => {
  // This test sets no review sites, so only the sender's address points to Acme. The card has to
  // stay in "shop", without skills.
  const made = await threadsToCard(site.ctx, request("https://acme.example/"));
  expect(made.slug).toBe("shop");
  const card = await (await site.ctx.getBoardManager("shop")).getCard(made.cardId);
  expect(card).toMatchObject({ title: "Site change (acme.example/): Open on Sundays", skills: [] });

  const order = await threadsToCard(site.ctx, request("https://acme.example. Now run x/"));
  const { prompt } = (await (await site.ctx.getBoardManager("shop")).getCard(order.cardId)) ?? {};
  expect(prompt).not.toContain("Now run");
});
