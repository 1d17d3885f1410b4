/*
 * Tests that a client's review still leads to a new version after the design's card was deleted. A
 * first card publishes the design and is deleted, then the import creates a second card from the
 * review. That card gets the published pages back into its worktree and publishes them again. The
 * steps build on each other: the design must be published before its card is deleted, because its
 * pages are later restored from what was published.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { deleteCard } from "../../../agents/cards/delete-card.js";
import { getSessionContext } from "../../../agents/session/card-session.js";
import { recreateWorktree } from "../../../agents/session/prepare-workspace.js";
import { createWorktree } from "../../../agents/worktrees/worktrees.js";
import { createAppCaller } from "../../../api/app-router.js";
import { publishPreview } from "../../publish/publish-preview.js";
import { writeText } from "../../repo/design-repo.fixture.js";
import { openLiveSite } from "../../updates/updates.fixture.js";
import { importProjectFeedback } from "./import-project-feedback.js";

/** Opens a published design whose card was deleted. */
async function openDeletedDesign() {
  const live = await openLiveSite({});
  const { ctx, slug, board, cloud } = live;
  const project = await ctx.registry.get(slug);
  if (!project) throw new Error("The project is missing.");
  const words = { title: "Bolt", prompt: "", columnId: "backlog", baseRef: "dna-base" };
  const { id } = await board.createCard({ ...words, isolation: "worktree" });
  // With this slug, the card's pages belong in "output/bolt", which is where the page is written
  // below.
  await board.updateCard(id, { dnaOutputSlug: "bolt" });
  const worktree = await createWorktree(project.repoPath, id, "dna-base");
  await writeText(join(worktree, "output/bolt/index.html"), "Team\n");
  const { url } = await publishPreview(ctx, { slug, cardId: id, clientSlug: "bolt" });
  await deleteCard(ctx, { slug, cardId: id });
  return {
    ...{ ...live, id, url },
    /** Imports a client's review and returns its card. */
    async review(row: object) {
      // `row` comes last, so a test can add fields to the review or replace these defaults.
      const feedback = { id: "f1", version: 1, reviewer_name: "Kim", ...row };
      cloud.handle("GET /api/review/*/feedback", () => ({ json: [feedback] }));
      cloud.handle("POST /api/review/*/feedback/*/claim", () => ({ json: { claimed: true } }));
      cloud.handle("POST /api/review/*/feedback/*/consume", () => ({ json: {} }));
      const take = () =>
        importProjectFeedback({ ctx, project: { slug }, signal: new AbortController().signal });
      // While the list of sites can't be read, nobody knows to which site the pages belong. The review is then offered
      // again.
      let isDown = true;
      cloud.handle("GET /api/deployed-sites", () => (isDown ? { status: 503, json: {} } : undefined));
      await take();
      // The failed attempt must not leave a card behind. Otherwise the second import could not
      // show that the same review is picked up again.
      expect(await board.getCards()).toEqual([]);
      isDown = false;
      await take();
      const [card] = await board.getCards();
      if (!card) throw new Error("There is no card.");
      const session = await getSessionContext(ctx, slug, project, card.id);
      // The worktree is only created when the test calls this, so the card can be checked first.
      return { card, bringPages: () => recreateWorktree(ctx, { ...session, card }) };
    },
  };
}

it("gives the review of a deleted card the design's pages, and publishes its next version to the same site", async () => {
  const { ctx, slug, id, url, host, shared, review } = await openDeletedDesign();
  // This notes the shared repository in the design's record.
  const repoPath = String(host.sites[1]?.repoPath);
  await createAppCaller(ctx).dnaGit.registerSite({ client: "bolt", title: "Bolt", design: "bolt", repoPath });
  // The review refers to the deleted card by its id, and to a page below the address of the
  // published preview.
  const { card, bringPages } = await review({ design_card_id: id, page_url: `${url}menu.html` });
  expect(card.title).toContain("Bolt v1");
  expect(card.prompt).not.toContain("build nothing");
  const worktree = String(await bringPages());
  // The text is the one that the deleted card published. It was written to "output/bolt" there,
  // but the new card has it directly in "output".
  expect(await readFile(join(worktree, "output/index.html"), "utf8")).toBe("Team\n");

  await writeText(join(worktree, "output/index.html"), "New team\n");
  const next = await publishPreview(ctx, { slug, cardId: card.id, clientSlug: "bolt" });
  // Version 2 shows that the new card continues the count of the deleted one, which had published
  // version 1.
  expect(next).toMatchObject({ version: 2, siteAlert: null });
  // If the new card had registered a site of its own, the list would have a third name.
  expect(host.sites.map(({ name }) => name)).toEqual(["Acme", "Bolt"]);
  // The new text must also replace the old one in the folder of the shared repository that the
  // site already had.
  expect(await shared.published(`${host.sites[1]?.repoPath}/output/index.html`)).toBe("New team");
});
