import { rename } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { parseDesignRepoPath, studioIdOf } from "../../../common/designs/repo-path.js";
import { git } from "../../../test/bench/index.js";
import { designCloseRefusal } from "../../agents/designs/design-gate.js";
import { createWorktree } from "../../agents/worktrees/worktrees.js";
import { createAppCaller } from "../../api/app-router.js";
import { retryAllDesignSyncs } from "../../boot/maintenance/retry-design-syncs.js";
import { errorMessage } from "../../lib/log.js";
import { writeText } from "../repo/design-repo.fixture.js";
import { commitStudioChanges } from "../repo/design-repo.js";
import { openLiveSite } from "../updates/updates.fixture.js";
import { publishPreview } from "./publish-preview.js";

type Machine = Awaited<ReturnType<typeof openDesign>>;

/** Opens a design whose page says "two". Unless `isPublished` is false, its published version 1 says "one". */
async function openDesign({ isPublished = true } = {}) {
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  const live = await openLiveSite({});
  const { ctx, slug, board, host, shared } = live;
  const prompt = { title: "\u{1F3A8} Bolt", prompt: "", columnId: "backlog", baseRef: "dna-base" };
  const { id } = await board.createCard({ ...prompt, isolation: "worktree" });
  await board.updateCard(id, { dnaOutputSlug: "bolt" });
  const worktree = await createWorktree((await ctx.registry.get(slug))?.repoPath ?? "", id, "dna-base");
  const write = (text: string) => writeText(join(worktree, "output/bolt/index.html"), `${text}\n\n\nPhone\n`);
  const publish = (more: Partial<Parameters<typeof publishPreview>[1]> = {}) =>
    publishPreview(ctx, { slug, cardId: id, clientSlug: "bolt", ...more });
  const repoPath = `clients/bolt/bolt-${id.slice(0, 6)}`;
  const location = parseDesignRepoPath(repoPath);
  const designId = location ? studioIdOf(location) : "";
  const app = createAppCaller(ctx);
  await write("one");
  if (isPublished) await publish();
  await write("two");
  const wordsOf = (page: string | null) => page?.split(/\s+/).filter(Boolean).join(" ") ?? null;
  return {
    ...{ ...live, id, write, publish, repoPath, app, designId },
    commit: () => git(worktree, "commit", "-qam", "Pages"),
    republish: () => app.studio.republishDesign({ designId }),
    async editInStudio(text: string, line = /^.*/) {
      const page = `${repoPath}/output/index.html`;
      await shared.write(page, ((await shared.read(page)) ?? "").replace(line, text));
      await commitStudioChanges([page], "studio edit h1");
    },
    /**
     * Reads the design's text and version from every place that has them, so that a test can check whether they agree.
     */
    async read() {
      const card = await board.getCard(id);
      const source = host.sites.find((site) => site.id === card?.siteId)?.repoPath ?? repoPath;
      const record = await shared.published(`${repoPath}/dna.json`);
      return {
        address: wordsOf(card?.previewUrl ? await host.read(`bolt/v${card.previewVersion}/`) : null),
        source: wordsOf(await shared.published(`${source}/output/index.html`)),
        card: card?.previewVersion ?? null,
        record: record && JSON.parse(record).version,
        studio: (await app.studio.reviewIdentity({ designId }))?.version ?? null,
      };
    },
  };
}

/** Returns what `read` returns if all places have this text and version. */
const all = (text: string, version: number) => ({
  ...{ address: `${text} Phone`, source: `${text} Phone` },
  ...{ card: version, record: version, studio: version },
});
const NOTHING = { address: null, source: null, card: null, record: null, studio: null };

const uploads = "PUT /api/design-files/designs/**";
const full = ({ cloud }: Machine) => cloud.replace(uploads, { status: 500, json: { error: "full" } });

/** Runs a task while GitHub gives nobody access to the repository. */
async function withoutAccess<T>({ shared }: Machine, task: () => Promise<T>): Promise<T> {
  await rename(shared.origin, `${shared.origin}.away`);
  return task().finally(() => rename(`${shared.origin}.away`, shared.origin));
}

const outcomeOf = (publish: Promise<{ version: number; siteAlert: string | null }>) =>
  publish.then(({ version, siteAlert }) => siteAlert ?? `v${version}`, errorMessage);

it.each<[string, (machine: Machine) => Promise<string>, RegExp, Awaited<ReturnType<Machine["read"]>>]>([
  ["a second version", (design) => outcomeOf(design.publish()), /^v2$/, all("two", 2)],
  ["a replaced one", (design) => outcomeOf(design.publish({ mode: "replace" })), /^v1$/, all("two", 1)],
  [
    "an upload that fails",
    async (design) => {
      full(design);
      return outcomeOf(design.publish());
    },
    /1 failed: index.html/,
    all("one", 1),
  ],
  [
    "an upload that fails while the studio keeps an edit of the same page",
    async (design) => {
      let isKept: Promise<void> | undefined;
      design.cloud.handle(uploads, async () => {
        isKept ??= design.editInStudio("Mobile", /Phone/);
        await isKept;
        return { status: 500, json: { error: "full" } };
      });
      return outcomeOf(design.publish());
    },
    /1 failed: index.html/,
    { ...all("one", 1), source: "one Mobile" },
  ],
  [
    "a list of sites that refuses its date",
    async (design) => {
      design.cloud.replace("PATCH /api/deployed-sites/*", { status: 500, json: { error: "busy" } });
      return outcomeOf(design.publish());
    },
    /^v2$/,
    all("two", 2),
  ],
  [
    "an edit of the studio",
    async (design) => {
      await design.editInStudio("three");
      return outcomeOf(design.republish());
    },
    /^v2$/,
    all("three", 2),
  ],
  [
    "an edit of the studio whose upload fails: it was kept before",
    async (design) => {
      await design.editInStudio("three");
      full(design);
      return outcomeOf(design.republish());
    },
    /1 failed: index.html/,
    { ...all("one", 1), source: "three Phone" },
  ],
  [
    "an edit of the studio, after another card has changed the site",
    async (design) => {
      const { board, id, host, site, update, ctx, slug } = design;
      const row = host.sites.find(({ id: siteId }) => siteId);
      const siteId = String((await board.getCard(id))?.siteId);
      const change = await update("New phone", {
        site: { ...site, ...row, id: siteId, repoPath: design.repoPath },
      });
      await change.write("index.html", "one\n\n\nNew phone\n");
      await publishPreview(ctx, { slug, cardId: change.card.id, clientSlug: "bolt" });
      await design.editInStudio("three");
      return outcomeOf(design.republish());
    },
    /^The client's site does not have this version: another card has changed the site since/,
    { ...all("three", 3), source: "one New phone" },
  ],
])("address, site, card, record and studio agree after %s", async (_, act, sentence, expected) => {
  const design = await openDesign();
  expect(await act(design)).toMatch(sentence);
  expect(await design.read()).toEqual(expected);
});

it("leaves nothing behind after a failed first upload, and succeeds with the next one", async () => {
  const design = await openDesign({ isPublished: false });
  design.cloud.replace(uploads, { status: 500, json: { error: "full" }, times: 1 });
  expect(await outcomeOf(design.publish())).toContain("1 failed: index.html");
  expect(await design.read()).toEqual(NOTHING);
  expect(await outcomeOf(design.publish())).toMatch(/^v\d$/);
  expect(await design.read()).toMatchObject({ address: "two Phone", source: "two Phone" });
});

it("recognizes its own pushed pages, even if the server ended before it could record them", async () => {
  const { shared, repoPath, write, publish, read, commit } = await openDesign();
  await commit();
  await shared.colleague.push({ [`${repoPath}/output/index.html`]: "two\n\n\nPhone\n" });
  await write("three");
  expect(await outcomeOf(publish())).toBe("v2");
  expect(await read()).toEqual(all("three", 2));
});

it("adds a design that was published without the repository later, as it was, unless its site is live", async () => {
  const design = await openDesign();
  const { ctx, host, board, id, write } = design;
  const anyway = () => withoutAccess(design, () => outcomeOf(design.publish({ publishWithoutRepo: true })));
  expect(await anyway()).toBe("v2");
  await write("half a sen");
  expect(await design.read()).toMatchObject({ address: "two Phone", source: "one Phone", card: 2 });
  await retryAllDesignSyncs(ctx);
  expect(await design.read()).toEqual(all("two", 2));
  expect(await board.getCard(id)).toMatchObject({ dnaSyncFailure: null });

  for (const site of host.sites) site.status = "deployed";
  await write("four");
  expect(await anyway()).toMatch(
    /^This version did not reach the site: .* Publish again to bring it there\.$/s,
  );
  await retryAllDesignSyncs(ctx);
  expect(await design.read()).toMatchObject({ address: "four Phone", source: "two Phone", record: 2 });
  const card = await board.getCard(id);
  expect(card && designCloseRefusal(card)).toMatch(/^The live site does not have/);
  expect(await outcomeOf(design.publish())).toBe("v4");
  expect(await design.read()).toEqual(all("four", 4));
});

it("updates the card after a colleague has published a newer version from the studio", async () => {
  const { ctx, board, id, shared, host, repoPath } = await openDesign();
  const record = JSON.parse((await shared.published(`${repoPath}/dna.json`)) ?? "");
  const publish = async (version: number, minutesAgo: number) => {
    const updatedAt = new Date(Date.now() - minutesAgo * 60_000).toISOString();
    const previewUrl = `${host.url}/bolt/v${version}/`;
    const text = JSON.stringify({ ...record, version, previewUrl, updatedAt });
    await shared.colleague.push({ [`${repoPath}/dna.json`]: text });
    await retryAllDesignSyncs(ctx);
    return board.getCard(id);
  };
  expect(await publish(2, 1)).toMatchObject({ previewVersion: 1 });
  expect(await publish(2, 11)).toMatchObject({ previewVersion: 2, previewUrl: `${host.url}/bolt/v2/` });
  // An older version changes nothing, because the card's own newest version may still have to be pushed.
  expect(await publish(1, 11)).toMatchObject({ previewVersion: 2 });
});

it('restores what the client sees with "Resync from Pages", and updates the card', async () => {
  const design = await openDesign();
  const { app, board, id, shared, repoPath, write } = design;
  // An older version of the program left the card like this.
  await board.updateCard(id, { dnaRepoPath: "", siteId: "" });
  await shared.colleague.push({ [`${repoPath}/dna.json`]: null, [`${repoPath}/output/index.html`]: null });
  await write("half a sen");
  expect(await app.board.resyncDnaRepo()).toMatchObject({ backfilled: 1 });
  expect(await design.read()).toEqual(all("one", 1));
  expect(await board.getCard(id)).toMatchObject({ dnaRepoPath: repoPath });
});

// This test must be last. Its publishes never end, so their version numbers stay taken in this process.
it("takes a version back at the next start if the server was killed during the upload", async () => {
  const design = await openDesign();
  const { cloud, publish, write } = design;
  cloud.replace(uploads, { silent: true });
  void publish().catch(() => undefined);
  await vi.waitFor(() => expect(cloud.requestsTo(uploads)).toHaveLength(2), { timeout: 30_000 });
  expect(await design.read()).toMatchObject({ source: "two Phone", card: 1 });
  vi.resetModules();
  await (await import("../repo/pending-uploads.js")).undoInterruptedUploads();
  expect(await design.read()).toEqual(all("one", 1));

  cloud.replace(uploads, { json: { ok: true } });
  await write("three");
  expect(await outcomeOf(publish())).toMatch(/^v\d$/);
  expect(await design.read()).toMatchObject({ source: "three Phone" });

  // A colleague continues the design before this machine starts again.
  cloud.replace(uploads, { silent: true });
  const sent = cloud.requestsTo(uploads).length;
  await write("four");
  void publish().catch(() => undefined);
  await vi.waitFor(() => expect(cloud.requestsTo(uploads)).toHaveLength(sent + 1));
  const path = `${design.repoPath}/dna.json`;
  const record = JSON.parse((await design.shared.published(path)) ?? "");
  await design.shared.colleague.push({ [path]: JSON.stringify({ ...record, version: 9 }) });
  vi.resetModules();
  await (await import("../repo/pending-uploads.js")).undoInterruptedUploads();
  expect(await design.read()).toMatchObject({ source: "four Phone", record: 9 });
});
