import { rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { createWorktree } from "../../agents/worktrees/worktrees.js";
import { createAppCaller } from "../../api/app-router.js";
import { publishPreview } from "../publish/publish-preview.js";
import { writeText } from "../repo/design-repo.fixture.js";
import { listDnas } from "../showcase/showcase.js";
import { openLiveSite } from "./updates.fixture.js";

const PAGES = { "index.html": "Team\n\n\nPhone\n", "old.html": "Old", "package.json": "{}" };

it("merges two updates of one site, and asks the agent if they conflict", async () => {
  const { ctx, slug, update, published } = await openLiveSite(PAGES);
  const [one, two] = [await update("One"), await update("Two")];
  const publish = ({ card }: typeof one) =>
    publishPreview(ctx, { slug, cardId: card.id, clientSlug: "acme" });
  expect([one.card.dnaOutputSlug, two.card.dnaOutputSlug]).toEqual(["acme", "acme-2"]);

  await one.write("index.html", "New team\n\n\nPhone\n");
  await two.write("index.html", "Team\n\n\nNew phone\n");
  await two.write("about.html", "About");
  // Agents may leave changes staged.
  await two.git("rm", "--quiet", "output/acme-2/old.html");
  expect(await publish(one)).toMatchObject({ siteAlert: null });
  const latin1 = Buffer.from(`${two.pages}/caf\xe9.html`, "latin1");
  await writeFile(latin1, "");
  await two.git("add", "-A");
  await expect(publish(two)).rejects.toThrow("can't be part of an address. Nothing was published.");
  await rename(latin1, `${two.pages}/cafe.html`);
  await two.git("add", "-A");
  expect(await publish(two)).toMatchObject({ siteAlert: null });
  expect(await published("index.html")).toBe("New team\n\n\nNew phone");
  expect(await published("about.html")).toBe("About");
  expect([await published("old.html"), await published("cafe.html")]).toEqual([null, ""]);

  await one.write("index.html", "Best team\n\n\nPhone\n");
  await publish(one);
  await two.write("index.html", "Worst team\n\n\nNew phone\n");
  const refused = "Somebody else has changed the same part of this site. Nothing was published.";
  await expect(publish(two)).rejects.toThrow(`${refused} Resume the card's chat, then publish again.`);
  expect(await published("index.html")).toBe("Best team\n\n\nNew phone");

  // Now with a running agent.
  const sessions = await ctx.getSessionManager(slug);
  await sessions.create(two.card.id, two.worktreePath);
  await sessions.setState(two.card.id, "review");
  const isAlive = vi.spyOn(ctx.terminalManager, "isAlive").mockReturnValue(true);
  vi.spyOn(ctx.terminalManager, "endScrolling").mockResolvedValue(undefined);
  const lastOrder = async () => (await sessions.get(two.card.id))?.pendingPrompt?.at(-1);
  const asked = `${refused} The card's agent has been asked to merge both versions; publish again once it has.`;
  await expect(publish(two)).rejects.toThrow(asked);
  // The user publishes again while the agent is working on it.
  await sessions.beginTurn(two.card.id);
  await expect(publish(two)).rejects.toThrow(asked);
  expect((await sessions.get(two.card.id))?.pendingPrompt).toHaveLength(1);
  await sessions.endTurn(two.card.id, "review");
  const [, files, commit = ""] = /\((.*)\)\. Run `git merge (\w+)`/.exec((await lastOrder()) ?? "") ?? [];
  expect(files).toBe("output/acme-2/index.html");
  await two.git("merge", commit).catch(() => undefined);
  await expect(publish(two)).rejects.toThrow(
    "has not finished merging two versions. Nothing was published. The card's agent has been asked to go on",
  );
  expect(await lastOrder()).toContain(`A git merge of ${commit} (output/acme-2/index.html) is not finished`);
  await expect(createAppCaller(ctx).session.finish({ slug, taskId: two.card.id })).rejects.toThrow(
    "The card's agent has not finished merging two versions. Ask it in its chat to go on",
  );
  isAlive.mockRestore();
  await two.write("index.html", "Good team\n\n\nNew phone\n");
  await two.git("commit", "-qam", "Settled");
  expect(await publish(two)).toMatchObject({ siteAlert: null });
  expect(await published("index.html")).toBe("Good team\n\n\nNew phone");
  expect(await two.git("show", "HEAD:output/acme-2/package.json")).toBe("{}");
});

it.each(["GET /api/deployed-sites", "PUT /api/design-files/**"] as const)(
  "keeps both updates if one is published while the other waits for %s",
  async (route) => {
    const { ctx, slug, cloud, host, update, published } = await openLiveSite(PAGES);
    const [one, two] = [await update("One"), await update("Two")];
    const publish = async ({ card }: typeof one) =>
      (await publishPreview(ctx, { slug, cardId: card.id, clientSlug: "acme" })).siteAlert;
    await one.write("index.html", "New team\n\n\nPhone\n");
    await publish(one);

    await one.write("about.html", "About");
    await two.write("index.html", "Team\n\n\nNew phone\n");
    let isFirst = true;
    cloud.handle(route, async () => {
      if (!isFirst) return undefined;
      isFirst = false;
      const sites = structuredClone(host.sites);
      expect(await publish(two)).toBeNull();
      return route.startsWith("GET") ? { json: { sites } } : undefined;
    });
    expect(await publish(one)).toContain("somebody else has published it meanwhile. Publish again");
    expect(await published("index.html")).toBe("New team\n\n\nNew phone");
    for (const card of [one, two]) expect(await publish(card)).toBeNull();
    expect(await published("index.html")).toBe("New team\n\n\nNew phone");
    expect(await published("about.html")).toBe("About");
  },
);

it("keeps an update if the design's own card is published again, even after the list of sites has refused a change", async () => {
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
  // `listDnas` returns the designs that can be put onto a live site. It must offer the site's newest version.
  expect(await listDnas(ctx)).toMatchObject([{ cardId: change.card.id, version: 3 }]);

  await page("New team\n\n\nPhone\n");
  expect(await publish(design.id)).toMatchObject({ siteAlert: null });
  expect(await shared.published(`${row?.repoPath}/output/index.html`)).toBe("New team\n\n\nNew phone");
  expect(host.sites).toHaveLength(2);
});

it("moves a site to another client if its design was published for the wrong one", async () => {
  const { ctx, slug, host, update } = await openLiveSite({ "index.html": "x" });
  const { card, write } = await update("New phone");
  await write("index.html", "y");
  for (const clientSlug of ["joes", "harbor"]) {
    await publishPreview(ctx, { slug, cardId: card.id, clientSlug });
    const repoPath = expect.stringMatching(`^clients/${clientSlug}/`);
    expect(host.sites[0]).toMatchObject({ clientSlug, repoPath });
  }
});
