/*
 * Calls the app's SEO procedures as a client would, on a new server context for each test. The
 * first test takes one map through analysis, decision, export and storage, where each step depends
 * on those before it. The others start background runs, which return an item at once, and then
 * wait for that item to leave the "working" status before they look at its result.
 */
import { beforeEach, expect, it } from "vitest";
import { parseCsv } from "../../../common/csv.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openClientSite, openSandbox } from "../../../test/bench/index.js";
import { clearJobs } from "../../agents/background-jobs.js";
import { createAppCaller } from "../../api/app-router.js";
import type { ServerContext } from "../../api/context.js";
import { createServerContext } from "../../boot/create-server-context.js";

let ctx: ServerContext;
let app: ReturnType<typeof createAppCaller>;
beforeEach(async () => {
  openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  app = createAppCaller(ctx);
  // The tests below refer to this project by the slug "shop".
  await ctx.registry.add("", "Shop");
});

/**
 * Rule 1 leads to rule 2, although the slashes of /mid/ and mid differ. Rules 3 and 4 send the
 * same source to different places, which only a decision can settle. Rule 5 is inactive and has to
 * come through unchanged.
 */
const EXPORT = [
  "id,source,matching,destination,type,category,status,ignore",
  "1,a/,exact,/mid/,301,,active,",
  "2,mid,exact,/new/,301,,active,",
  "3,two,exact,/x,301,,active,",
  "4,two,exact,/y,301,,active,",
  "5,kept,exact,/kept-too,301,,inactive,",
].join("\n");

it("corrects a map with its project's decisions, and stores both for the next visit", async () => {
  const { conflicts } = await app.seo.analyse({ files: [{ name: "export.csv", text: EXPORT }] });
  // The chain of rules 1 and 2 is no conflict, since it can be corrected without the user. The
  // source is reported with a leading slash that the export doesn't have.
  expect(conflicts.map(({ source }) => source)).toEqual(["/two"]);
  const [conflict] = conflicts;
  const decision = { slug: "shop", findingId: conflict?.findingId ?? "", source: "/two" };
  // A destination of only spaces is refused, so the valid decision below is the first one stored.
  await expect(app.seo.decide({ ...decision, destination: " " })).rejects.toThrow(
    "A redirect needs somewhere to point.",
  );
  await app.seo.decide({ ...decision, destination: "/y" });
  const { text, filename, summary } = await app.seo.exportCorrected({ slug: "shop", redirectsCsv: EXPORT });
  // The same export, as a spreadsheet program saves it.
  const withTabs = { slug: "shop", redirectsCsv: EXPORT.replaceAll(",", "\t") };
  // No value contains a comma, so replacing them all changes only the separators. The result must
  // be the same text, with commas again.
  expect((await app.seo.exportCorrected(withTabs)).text).toBe(text);
  // Rule 1 now goes straight to /new/. The decision for /y keeps rule 4 and marks rule 3 with
  // DELETE, so its row stays in the file.
  expect(parseCsv(text).rows.map(({ id, destination }) => `${id} ${destination}`)).toEqual([
    "1 /new/",
    "2 /new/",
    "3 DELETE",
    "4 /y",
    "5 /kept-too",
  ]);
  expect(filename).toBe("redirects-corrected-shop.csv");
  expect(summary).toBe(
    "5 redirects in the file — 1 corrections, 1 duplicates removed, 1 decided, 1 fixed automatically.",
  );

  expect(await app.seo.saveMap({ slug: "shop", files: [{ name: "a", text: EXPORT }] })).toEqual({
    saved: true,
  });
  expect(await app.seo.storedMap({ slug: "shop" })).toMatchObject({ rules: 5, files: [{ name: "a" }] });
  // One character more than 20 MiB. The save answers with `saved: false` instead of throwing.
  const large = [{ name: "a", text: "x".repeat(20 * 1024 * 1024 + 1) }];
  expect(await app.seo.saveMap({ slug: "shop", files: large })).toEqual({ saved: false });
  await app.seo.forgetMap({ slug: "shop" });
  expect(await app.seo.storedMap({ slug: "shop" })).toBeNull();
  // Returns the decisions that are left, and the only one has just been withdrawn.
  expect(await app.seo.undecide({ slug: "shop", findingId: decision.findingId })).toEqual([]);
  await expect(app.seo.listDecisions({ slug: "../x" })).rejects.toThrow('Project "../x" not found');
  // A corrected export needs the format of Rank Math. The same kind of rule is accepted as input
  // for building a map in the last test.
  await expect(app.seo.exportCorrected({ slug: "", redirectsCsv: "Redirect 301 /a /b" })).rejects.toThrow(
    "Add the site's Rank Math export.",
  );
});

/**
 * Returns for "failed" as well as for "done", so callers must check the status. A missing item
 * also ends the wait, and the result is then undefined.
 */
const finished = async (itemId: string) => {
  const items = await ctx.getCoworkerStore();
  await expect.poll(async () => (await items.get(itemId))?.status, { timeout: 30_000 }).not.toBe("working");
  return items.get(itemId);
};

it("keeps the result of a long run on its item, even after a restart", async () => {
  const site = await openClientSite({ "/": "Home", "/new": "Page" });
  const redirectsCsv = "source,destination\n/a,/new\n/b,/dead\n";
  // The destinations are only paths, so they can't be requested without a site. This is refused
  // before a run starts.
  await expect(app.seo.startDestinationCheck({ redirectsCsv })).rejects.toThrow("Add the site URL.");
  const { itemId, jobId } = await app.seo.startDestinationCheck({ redirectsCsv, siteUrl: site.url });
  // /new answers and /dead doesn't, so exactly one of the two rules is listed as broken.
  expect(await finished(itemId)).toMatchObject({
    title: "Destinations · 2 rules",
    status: "done",
    input: { kind: "destination-check", rules: 2, jobId },
    output: { broken: [{ status: "404" }], truncated: 0 },
  });
  expect(await app.seo.destinationCheck({ jobId })).toMatchObject({ status: "done", broken: [{}] });
  // Dropping the jobs has the effect of a restart: the job can't be looked up any more, and the
  // error tells the user to run it again.
  clearJobs();
  await expect(app.seo.destinationCheck({ jobId })).rejects.toThrow("the server restarted. Run it again.");
});

it("finds pages for dead addresses, and writes rules for the addresses that the user entered", async () => {
  const site = await openClientSite();
  site.pages["/sitemap.xml"] = `<urlset><loc>${site.url}/shop/blue-lamp/</loc></urlset>`;
  const map = { redirectsCsv: "Redirect 301 /x /y", site: site.url };
  // The first two addresses are the same page, once as a full URL and once as a path. The title
  // counts all three entries, but only one rule is written, and /p/5 goes to review.
  const { itemId } = await app.seo.buildMap({
    ...map,
    deadUrls: [`${site.url}/old/blue-lamp`, "/old/blue-lamp", "/p/5"],
  });
  const item = await finished(itemId);
  expect(item).toMatchObject({ title: "Dead URLs · 3 URLs", output: { imported: 1, toReview: 1 } });
  // The rule has the columns of a Rank Math export: an empty id, then the source without its
  // leading slash. Searching the whole output as text keeps the test independent of the field that
  // holds it.
  expect(JSON.stringify(item?.output)).toContain(
    `,old/blue-lamp,exact,${site.url}/shop/blue-lamp/,301,same name`,
  );

  // An invalid site doesn't reject the call. The run starts and the error appears on its item, so
  // it has to be awaited like a result.
  const wrong = await app.seo.buildMap({ ...map, site: "not a site", deadUrls: ["/a"] });
  expect(await finished(wrong.itemId)).toMatchObject({
    status: "failed",
    error: '"not a site" is not a URL.',
  });
});
