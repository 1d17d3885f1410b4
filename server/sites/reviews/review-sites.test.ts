/*
 * Runs the review site procedures through the app caller against the team cloud of the fixture.
 * The cases follow a link from creation to deletion, then cover the choice of project, and then
 * the difference between an organization without links and a cloud that fails.
 */
import { expect, it } from "vitest";
import { openReviews, REVIEW_BASE } from "./reviews.fixture.js";

const url = "shop.example";

it("creates a link with a new project on this machine, and replaces the link", async () => {
  const { app, ctx, reviews } = await openReviews();
  const made = await app.reviewSites.create({ url, name: "", newProjectName: " Shop " });
  // The slug "shop" is taken by a project that exists already.
  expect(made).toMatchObject({ project_slug: "shop-2", enabled: 1, projectRegistered: true });
  expect(made.link).toBe(`${REVIEW_BASE}/site/${reviews.sites?.[0]?.token}`);
  // The name was trimmed, and the project has no repository folder on this machine yet.
  expect(await ctx.registry.get("shop-2")).toMatchObject({ name: "Shop", repoPath: "", cloudSynced: true });

  // A request on a live site is a comment whose design id is "site:" followed by the site's id.
  // That is why it shows up in open_count, in the requests and in the count that delete returns.
  reviews.write({ project_slug: "shop-2", design_card_id: `site:${made.id}`, body: "Blue" });
  const rotated = await app.reviewSites.rotate({ id: made.id });
  expect(rotated.link).not.toBe(made.link);
  expect(await app.reviewSites.update({ id: made.id, enabled: false })).toMatchObject({ enabled: 0 });
  // The listed row has the rotated link and the new enabled value, so neither change has undone
  // the other.
  expect(await app.reviewSites.list()).toEqual({
    enabled: true,
    sites: [{ ...rotated, enabled: 0, open_count: 1 }],
  });
  expect(await app.reviewSites.requests({ id: made.id })).toMatchObject([{ body: "Blue" }]);
  expect(await app.reviewSites.delete({ id: made.id })).toEqual({ requests: 1 });
});

it("accepts an existing project by its id, and only one project", async () => {
  const { app, project } = await openReviews();
  const made = await app.reviewSites.create({ url, name: "Ours", projectSlug: project.id });
  expect(made).toMatchObject({ name: "Ours", project_slug: "shop", projectRegistered: false });
  // Naming no project and naming two must both fail.
  for (const projects of [{}, { projectSlug: "shop", newProjectName: "Shop" }])
    await expect(app.reviewSites.create({ url, name: "", ...projects })).rejects.toThrow(
      "Choose a project or name a new one.",
    );
});

it("lists no links if the organization or its cloud doesn't offer any", async () => {
  const { app, cloud, reviews } = await openReviews();
  // Null means that the cloud offers no review sites, which is a normal empty answer. The failures
  // below must reach the caller instead.
  reviews.sites = null;
  const none = { enabled: false, sites: [] };
  expect(await app.reviewSites.list()).toEqual(none);
  for (const [status, json, message] of [
    [403, { error: "Not yours" }, "Not yours"],
    [500, {}, "Review sites endpoint failed: HTTP 500"],
    [200, { sites: "none" }, "could not be read"],
  ] as const) {
    cloud.replace("GET /api/review-sites", { status, json, times: 1 });
    await expect(app.reviewSites.list()).rejects.toThrow(message);
  }
  const without = await openReviews({ hasLinks: false });
  expect(await without.app.reviewSites.list()).toEqual(none);
  // Without a review address the cloud isn't even asked.
  expect(without.cloud.requestsTo("GET /api/review-sites")).toEqual([]);
  await expect(without.app.reviewSites.rotate({ id: "a" })).rejects.toThrow(
    "Review links are not set up for your organization.",
  );
});
