import { join } from "node:path";
import { expect, it } from "vitest";
import { createWorktree } from "../../agents/git/worktrees.js";
import { publishPreview } from "../publish/publish-preview.js";
import { writeText } from "../repo/design-repo.fixture.js";
import { openLiveSite } from "./updates.fixture.js";

const PAGES = { "index.html": "Team\n\n\nPhone\n", "package.json": "{}" };

it("brings two updates of one site together, and asks where they disagree", async () => {
  const { ctx, slug, update, published } = await openLiveSite(PAGES);
  const [one, two] = [await update("One"), await update("Two")];
  const publish = ({ card }: typeof one) =>
    publishPreview(ctx, { slug, cardId: card.id, clientSlug: "acme" });
  expect([one.card.dnaOutputSlug, two.card.dnaOutputSlug]).toEqual(["acme", "acme-2"]);

  await one.write("index.html", "New team\n\n\nPhone\n");
  await two.write("index.html", "Team\n\n\nNew phone\n");
  await two.write("about.html", "About");
  expect(await publish(one)).toMatchObject({ siteAlert: null });
  expect(await publish(two)).toMatchObject({ siteAlert: null });
  expect(await published("index.html")).toBe("New team\n\n\nNew phone");
  expect(await published("about.html")).toBe("About");

  await one.write("index.html", "Best team\n\n\nPhone\n");
  await publish(one);
  await two.write("index.html", "Worst team\n\n\nNew phone\n");
  const refused = await publish(two).catch((error: Error) => error.message);
  expect(refused).toMatch(/^What was published .*: output\/acme-2\/index.html changed both in this card/);
  expect(await published("index.html")).toBe("Best team\n\n\nNew phone");
  const commit = /git merge (\w+)/.exec(String(refused))?.[1] ?? "";
  await two.git("merge", commit).catch(() => undefined);
  await expect(publish(two)).rejects.toThrow(`A git merge of ${commit} (output/acme-2/index.html) is not`);
  await two.write("index.html", "Good team\n\n\nNew phone\n");
  await two.git("commit", "-qam", "Settled");
  expect(await publish(two)).toMatchObject({ siteAlert: null });
  expect(await published("index.html")).toBe("Good team\n\n\nNew phone");
  expect(await two.git("show", "HEAD:output/acme-2/package.json")).toBe("{}");
});

it("keeps an update when the design's own card is published again, also after a refusal of the list", async () => {
  const { ctx, slug, board, host, cloud, shared, site, update } = await openLiveSite({ "index.html": "x" });
  const prompt = { prompt: "", columnId: "backlog", baseRef: "dna-base" };
  const { id } = await board.createCard({ title: "Bolt", isolation: "worktree", ...prompt });
  const design = await board.updateCard(id, { dnaOutputSlug: "bolt" });
  const worktree = await createWorktree((await ctx.registry.get(slug))?.repoPath ?? "", id, "dna-base");
  const page = (text: string) => writeText(join(worktree, "output/bolt/index.html"), text);
  const publish = (cardId: string) => publishPreview(ctx, { slug, cardId, clientSlug: "bolt" });
  await page("Team\n\n\nPhone\n");
  await writeText(join(worktree, "output/bolt/design-dna.yml"), "a: b\n");
  await publish(design.id);
  const row = host.sites[1];
  expect(row).toMatchObject({ name: "Bolt", id: (await board.getCard(id))?.siteId });

  const repoPath = String(row?.repoPath);
  const change = await update("New phone", {
    site: { ...site, id: String(row?.id), name: "Bolt", repoPath },
  });
  await change.write("index.html", "Team\n\n\nNew phone\n");
  cloud.replace("PATCH /api/deployed-sites/*", { status: 500, json: { error: "busy" }, times: 1 });
  expect((await publish(change.card.id)).siteAlert).toBe(
    "This version did not reach the site: busy. Publish again to bring it there.",
  );
  expect(row?.repoPath).toBe(repoPath);
  expect(await publish(change.card.id)).toMatchObject({ siteAlert: null });
  expect(row?.repoPath).not.toBe(repoPath);

  await page("New team\n\n\nPhone\n");
  expect(await publish(design.id)).toMatchObject({ siteAlert: null });
  expect(await shared.published(`${row?.repoPath}/output/index.html`)).toBe("New team\n\n\nNew phone");
  expect(host.sites).toHaveLength(2);
});
