/*
 * Runs publishing and committing from the studio against a team repository and a host that are
 * both fixtures. `openStudioSite` pushes one design as a colleague, prepares the clone and returns
 * the helpers; the tests then edit the clone, push as the colleague or write exports, and look at
 * what reached the repository and the host. The last test stubs the WordPress session to see which
 * design folder a deploy would use.
 */
import { rm, utimes } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { createAppCaller } from "../../api/app-router.js";
import { getDesignRepoDir, getStudioPublishesPath } from "../../store/paths.js";
import { openPublishing } from "../publish/publishing.fixture.js";
import { writeText } from "../repo/design-repo.fixture.js";
import { withDesignRepo } from "../repo/design-repo.js";
import { readShowcaseHistory } from "../showcase/history.js";
import type { startWordpressDeploySession } from "../wordpress/deploy-session.js";
import { deployToWordpress } from "./deploy-to-wordpress.js";

/**
 * The design ID is the client and the design's folder, joined by two underscores. The three
 * constants must change together.
 */
const folder = "clients/acme/site-1a2b3c";
const designId = "acme__site-1a2b3c";
const page = `${folder}/output/index.html`;
const recordOf = (version: number) => JSON.stringify({ title: "Site", version, sourceCardId: "1a2b3c4d" });

/** Opens a machine with the team's clone and one design, which clients have seen as version 2. */
async function openStudioSite() {
  const site = await openPublishing();
  const { sandbox } = site.shared;
  await site.shared.colleague.push({
    [`${folder}/dna.json`]: recordOf(2),
    [page]: "<h1>Bread</h1>\n",
  });
  // The task does nothing; the call is there to prepare the clone. It comes after the push so that
  // the clone has the design.
  await withDesignRepo(async () => undefined);
  const app = createAppCaller(site.ctx);
  return {
    ...{ ...site, app },
    /** Writes an export as the studio does, with that day's text. */
    async exportDesign(day: number): Promise<string> {
      // The name must be the design ID, a hyphen and a time with milliseconds, or
      // `checkStudioExport` refuses the folder. `day` is therefore a single digit.
      const dir = join(sandbox.dataDir, `studio/exports/${designId}-2026-01-0${day}T00-00-00-000Z`);
      await writeText(join(dir, "index.html"), `day ${day}`);
      await writeText(join(dir, "studio-engine.js"), "");
      // This is the live folder in the clone and not a copy, so a later edit there makes the
      // design differ from its export.
      const designDir = join(getDesignRepoDir(), folder, "output");
      await writeText(`${dir}.json`, JSON.stringify({ designId, designDir, bundle: {} }));
      return dir;
    },
  };
}

it("publishes a design with its uncommitted changes, under a number that no colleague has taken", async () => {
  const { shared, host, app } = await openStudioSite();
  await shared.write(page, "<h1>Cake</h1>\n");
  // A colleague publishes for the same client, after we have chosen our number and before we push.
  host.beforeRead = () => shared.colleague.push({ "clients/acme/shop-9/dna.json": recordOf(3) });
  // The client stands at version 2, so 3 would be next. The colleague takes 3 for another design
  // of the same client, which shows that designs of a client share their numbers.
  expect(await app.studio.republishDesign({ designId })).toEqual({
    url: `${host.url}/acme/v4/`,
    version: 4,
    committed: true,
    siteAlert: null,
  });
  expect(await host.read("acme/v4/")).toBe("<h1>Cake</h1>\n");
  expect(await host.read("acme/v3/")).toBeNull();
  expect(JSON.parse((await shared.published(`${folder}/dna.json`)) ?? "")).toMatchObject({
    title: "Site",
    version: 4,
    previewUrl: `${host.url}/acme/v4/`,
  });
  const { publishes } = await readShowcaseHistory();
  expect(publishes).toMatchObject([
    { projectSlug: "acme", cardId: "1a2b3c4d", cardTitle: "Site", version: 4, type: "dna" },
  ]);
});

it("publishes nothing if the design can't be pushed", async () => {
  const { shared, host, app } = await openStudioSite();
  await shared.write(page, "<h1>Cake</h1>\n");
  // Makes the repository refuse the push, which has to happen before anything is uploaded.
  shared.github.declineFilesAbove("acme/designs", 1);
  await expect(app.studio.republishDesign({ designId })).rejects.toThrow(/^not published, since .*GH001/s);
  expect(host.files.size).toBe(0);
  // The user's edit survives the failure, while the record is back at version 2, so another
  // attempt starts from the same state.
  expect(await shared.read(page)).toBe("<h1>Cake</h1>\n");
  expect(await shared.read(`${folder}/dna.json`)).toBe(recordOf(2));
  // The first two IDs don't have the form of a shared design. "acme__gone" does, but there is no
  // such design.
  for (const id of ["__a", "card1", "acme__gone"]) {
    await expect(app.studio.republishDesign({ designId: id })).rejects.toMatchObject({
      code: id === "acme__gone" ? "PRECONDITION_FAILED" : "BAD_REQUEST",
    });
  }
});

it("commits an edit from the editor, and reports if a colleague's change came first", async () => {
  const { shared, app } = await openStudioSite();
  const keep = () => app.studio.commitPageEdit({ designId, selector: "h1", files: ["index.html"] });
  expect(await keep()).toEqual({ committed: false });
  await shared.write(page, "<h1>Cake</h1>\n");
  expect(await keep()).toEqual({ committed: true });
  expect((await shared.subjects())[0]).toBe("studio edit acme/site-1a2b3c: h1");
  // Both sides now change the same line, so the local edit can't simply be put on top of the
  // colleague's.
  await shared.colleague.push({ [page]: "<h1>Pie</h1>\n" });
  await shared.write(page, "<h1>Tart</h1>\n");
  expect(await keep()).toEqual({
    committed: false,
    reason: expect.stringMatching(/^someone else changed this design/),
  });
});

it("publishes each export under its own number, even if the list of publishes is lost", async () => {
  const { shared, host, app, exportDesign } = await openStudioSite();
  const publish = async (day: number) => app.studio.publishExport({ designId, dir: await exportDesign(day) });
  const slug = "studio-acme-site-1a2b3c";
  expect(await publish(1)).toEqual({ url: `${host.url}/${slug}/v1/`, version: 1 });
  expect(await publish(2)).toMatchObject({ version: 2 });
  // Without the list, counting from it would give 1 again and replace a page that clients may have
  // open.
  await rm(getStudioPublishesPath());
  expect(await publish(3)).toMatchObject({ version: 3 });
  expect(await host.read(`${slug}/v1/`)).toBe("day 1");
  const elsewhere = app.studio.publishExport({ designId, dir: shared.sandbox.home });
  await expect(elsewhere).rejects.toMatchObject({ code: "BAD_REQUEST" });
});

it("deploys the requested version, and reports if the design has changed since", async () => {
  const { ctx, shared, app, exportDesign } = await openStudioSite();
  const dir = await exportDesign(1);
  const { url: publishUrl } = await app.studio.publishExport({ designId, dir });
  // The error ends each deploy right after the stub has been called, so "enough" means that all
  // earlier checks have passed.
  const start = vi.fn<typeof startWordpressDeploySession>(async () => ({ itemId: "", error: "enough" }));
  const deploy = (more: object = {}) =>
    deployToWordpress(ctx, { designId, wpSiteId: "1", mode: "deploy", publishUrl, ...more }, start);
  // `Object` allows reading a field that the source's type may not have, and gives undefined if
  // the stub was never called.
  const designDir = () => Object(start.mock.lastCall?.[1].source).designDir;
  await expect(deploy()).rejects.toThrow("enough");
  expect(designDir()).toBe(join(getDesignRepoDir(), folder, "output"));

  await shared.write(page, "<h1>Cake</h1>\n");
  // The time comes from the export's folder name, where hyphens stand in for the colons:
  // "T00-00-00-000Z" becomes "T00:00:00Z".
  await expect(deploy()).rejects.toMatchObject({
    cause: { type: "DESIGN_CHANGED", exportedAt: "2026-01-01T00:00:00Z" },
  });
  await expect(deploy({ isOlderWanted: true })).rejects.toThrow("enough");
  // Two calls for three attempts: the refused one never reached the session. The older version is
  // deployed from the export's own folder, since the clone has moved on.
  expect([start.mock.calls.length, designDir()]).toEqual([2, dir]);

  // The design was changed between its export and the publish.
  const next = await exportDesign(2);
  // Dates the manifest to 1970, so the design's files are newer than the export. Publishing still
  // works; the deploy is what refuses.
  await utimes(`${next}.json`, 0, 0);
  const late = await app.studio.publishExport({ designId, dir: next });
  await expect(deploy({ publishUrl: late.url })).rejects.toThrow("The design has changed since this export.");
});
