/*
 * Runs the bundled Python scripts for real, mostly against sites from the test bench whose pages
 * are set per test. Each case calls a runner from scripts.ts and checks the rows, counts and
 * messages that come back. The runner for processes is wrapped in a spy that still starts
 * processes, so one test can replace a single result while the rest go through unchanged. The
 * sites can be changed between two runs, which is how the tests tell a fresh check from a
 * continued one.
 */
import { existsSync } from "node:fs";
import { beforeEach, expect, it, vi } from "vitest";
import {
  makeXlsx,
  openClientSite,
  openSandbox,
  packed,
  redirectTo,
  sendSlowly,
} from "../../../../test/bench/index.js";
import { runProcess } from "../../../lib/process/run-process.js";
import { validateResumePath } from "./resume-file.js";
import {
  enrichDeadUrls,
  estimateRemaining,
  runClassifyPages,
  runGscParse,
  runRedirectMapBuild,
  runRedirectScript,
  runWaybackRecover,
} from "./scripts.js";

vi.mock(import("../../../lib/process/run-process.js"), async (original) => {
  // The spy calls the real function by default. Without that, each script run in these tests would
  // return undefined instead of a process result.
  const real = await original();
  return { ...real, runProcess: vi.fn(real.runProcess) };
});

beforeEach(() => {
  openSandbox({ apply: true });
});

/**
 * Values are joined without quoting, so a source or destination that contains a comma would shift
 * the columns.
 */
const map = (...rules: [source: string, destination: string][]) =>
  ["source,destination,type", ...rules.map(([source, destination]) => `${source},${destination},301`)].join(
    "\n",
  );

it("lists each broken destination once, and later only checks what is left", async () => {
  const site = await openClientSite({
    "/": "Home",
    "/new": "Page",
    "/moved": redirectTo("/new"),
    "/gone": 410,
  });
  // Five rules lead to four different destinations, because /b and /c share /dead. That is why the
  // summary counts 4 and the row for /dead names two sources.
  const csv = map(["/a", "/new"], ["/b", "/dead"], ["/c", "/dead"], ["/d", "/moved"], ["/e", "/gone"]);
  const progress: string[] = [];
  const check = () =>
    runRedirectScript("validate_destinations", csv, ["--workers", "6", `--site=${site.url}`], {
      onProgress: (line) => progress.push(line),
    });
  const { rows, summary, error } = await check();
  expect(error).toBeUndefined();
  expect(rows).toEqual([
    { status: "404", broken_destination: `${site.url}/dead`, num_sources: "2", example_sources: "/b, /c" },
    { status: "410", broken_destination: `${site.url}/gone`, num_sources: "1", example_sources: "/e" },
  ]);
  expect(summary).toBe("4 destinations checked, 2 not answering 200.");
  // The two good ones are /new and /moved. A destination that redirects to a working page counts
  // as answering.
  expect(progress).toContain("first pass: 2 ok, 0 status-0");
  expect(existsSync(validateResumePath("validate_destinations", csv) ?? "")).toBe(false);

  // The finished check has removed its progress file, so the second run of the same map asks for
  // /dead again and sees that it works. Only /gone is left.
  site.pages["/dead"] = "Back again";
  expect((await check()).rows).toHaveLength(1);
});

it("doesn't report a circle as a chain, nor the rules that lead into it", async () => {
  // /in leads into the circle of /a, /b and /c, and must not get a row of its own. /x is a chain
  // because /y leads on to /z, while /y reaches its end in one step.
  const circle = map(["/in", "/a"], ["/a", "/b"], ["/b", "/c"], ["/c", "/a"], ["/x", "/y"], ["/y", "/z"]);
  const { rows } = await runRedirectScript("redirect_audit", circle, []);
  expect(rows.map(({ issue, source, detail }) => [issue, source, detail])).toEqual([
    ["loop", "/a", "/a, /b and /c lead to each other"],
    ["chain", "/x", "/y leads on to /z"],
  ]);
});

it("keeps the results of an interrupted check, and continues from there", async () => {
  // The handler for /slow never answers, so the check can't finish before its time limit.
  const site = await openClientSite({ "/": "Home", "/new": "Page", "/slow": () => undefined });
  const csv = map(["/a", "/new"], ["/b", "/dead"], ["/c", "/slow"]);
  const args = ["--workers", "6", `--site=${site.url}`];
  // /new and /dead are done by the time the limit ends the script, which gives 2 checked and 1
  // broken. The count comes from the progress file, and the row from the partly written output.
  const stopped = await runRedirectScript("validate_destinations", csv, args, { timeoutMs: 15_000 });
  expect(stopped.rows).toMatchObject([{ broken_destination: `${site.url}/dead` }]);
  expect(stopped.error).toMatch(/was stopped, with 2 destinations already checked and 1 broken so far/);

  // Clear the record of requests, so that the last expectation sees only those of the second run.
  site.asked.length = 0;
  site.pages["/slow"] = "Awake";
  const { rows } = await runRedirectScript("validate_destinations", csv, args);
  // /dead is reported although the second run doesn't request it, so its result must come from the
  // stored progress.
  expect(rows).toMatchObject([{ broken_destination: `${site.url}/dead` }]);
  expect(site.asked).toEqual(["/slow"]);
});

it("says after how long a check without a limit of its own was stopped", async () => {
  // With `timedOut` set and no limit passed in, runSeoScript reports its default of 300,000 ms,
  // which becomes 5 minutes in the message. The script file and Python must still be found,
  // because both are looked up before the process starts.
  const stopped = { code: -1, stdout: "", stderr: "", timedOut: true, truncated: false };
  vi.mocked(runProcess).mockResolvedValueOnce(stopped);
  const { error } = await runRedirectScript("redirect_audit", map(["/a", "/b"]), []);
  expect(error).toMatch(/^redirect_audit was still running after 5 minutes and was stopped/);
});

it("reports if no page could be checked", async () => {
  const refusing = await openClientSite({ "/": 403, "/new": 403 });
  const check = (url: string) =>
    runRedirectScript("validate_destinations", map(["/a", "/new"]), ["--workers", "6", `--site=${url}`]);
  expect((await check(refusing.url)).error).toMatch(/refuses automatic requests, even for its home page/);
  const open = await openClientSite({ "/": "Home", "/x": "Page" });
  // These destinations are full addresses on two sites, so no `--site` is needed. The refused page
  // is left out of the count of checked destinations and gets a line of its own. That line
  // survives because the summary is cut only at blank lines.
  const both = map(["/a", `${refusing.url}/new`], ["/b", `${open.url}/x`]);
  expect((await runRedirectScript("validate_destinations", both, [])).summary).toMatch(
    /^1 destination checked, 0 not answering 200\.\n1 page could not be checked/,
  );
  // Nothing is expected to listen on this port, so the connection fails. That gives a different
  // message from a site that answers with 403.
  expect((await check("http://127.0.0.1:9")).error).toMatch(/^Not one page answered/);
});

it("matches dead addresses with the pages of a nested, compressed sitemap", async () => {
  const site = await openClientSite();
  const { url } = site;
  const pages = ["/shop/blue-lamp/", "/shop/red-lamp/", "/about/"].map(
    (path) => `<url><loc>${url}${path}</loc></url>`,
  );
  // The pages can only be found by following robots.txt to the index, and from there to the
  // compressed sitemap.
  site.pages["/robots.txt"] = `User-agent: *\nSitemap: ${url}/index.xml`;
  site.pages["/index.xml"] = `<sitemapindex><sitemap><loc>${url}/pages.xml.gz</loc></sitemap></sitemapindex>`;
  site.pages["/pages.xml.gz"] = packed(`<urlset>${pages.join("")}</urlset>`);
  // Of these seven, one gets a rule and three go to review, so three count as covered: /covered,
  // /covered?a=1 and /?p=12. The query is ignored for /covered but decides for the home page,
  // where /?p=13 stays open although /?p=12 has a rule.
  const dead = ["/p/blue-lamp/1234", "/old-about", "/p/99", "/covered", "/covered?a=1", "/?p=12", "/?p=13"];
  const built = await runRedirectMapBuild(dead, map(["/covered", "/x"], ["/?p=12", "/y"]), url);
  expect(built.error).toBeUndefined();
  expect(built.importRows).toMatchObject([
    { id: "", source: "/p/blue-lamp/1234", destination: `${url}/shop/blue-lamp/`, category: "same name" },
  ]);
  expect(built.reviewRows.map(({ source }) => source)).toEqual(["/old-about", "/p/99", "/?p=13"]);
  expect(built.alreadyCovered).toBe(3);
});

it("redirects a dead address only to a page with the same name", async () => {
  const site = await openClientSite();
  const live = [
    "/shop/oak-desk-1234",
    "/desks/ash-desk",
    "/company/reviews",
    "/blog/press-review-2019",
    "/shop/tall-blue-lamp",
    "/cases/phone-13-case",
    "/blog/sofas-2021",
    "/de/pine-desk",
    "/en/pine-desk",
    "/firma/bewertungen",
  ];
  site.pages["/sitemap.xml"] =
    `<urlset>${live.map((path) => `<url><loc>${site.url}${path}</loc></url>`).join("")}</urlset>`;
  // The number may be a part of the address or the end of the name, as with oak-desk and 1234. A
  // file extension or an index.php at the end doesn't count as part of the name.
  const found = {
    "/p/oak-desk/1234": live[0],
    "/old/ash-desk.html": live[1],
    "/ash-desk/index.php": live[1],
  };
  // Each of these resembles a live page but must not get a rule. The number differs (77 instead of
  // 1234, 2020 instead of 2021), a word differs (red instead of blue), or two pages fit equally
  // well, as with pine-desk under /de and /en.
  const unsure = [
    "/p/oak-desk/77",
    "/lamps/blue-lamp/reviews",
    "/blog/sofa-trends-2019",
    "/shop/tall-red-lamp",
    "/cases/phone-12-case",
    "/blog/sofas-2020",
    "/p/pine-desk",
    ...["a", "b", "c"].map((lamp) => `/lamps/${lamp}/bewertungen`),
  ];
  const built = await runRedirectMapBuild([...Object.keys(found), ...unsure], map(["/x", "/y"]), site.url);
  // An import row without a destination makes `new URL` throw, so it fails the test instead of
  // passing unnoticed.
  const rules = built.importRows.map(({ source, destination = "" }) => [
    source,
    new URL(destination).pathname,
  ]);
  expect(Object.fromEntries(rules)).toEqual(found);
  expect(built.reviewRows.map(({ source }) => source)).toEqual(unsure);
});

it("recovers the former names of numbered pages", async () => {
  const archive = await openClientSite({
    "/cdx/search/cdx": (response) =>
      response.end("http://shop.example:80/p/blue-lamp/1234\nhttps://shop.example/p/77\n"),
  });
  // The script inherits the environment of this process, so the stub makes it ask the local
  // archive.
  vi.stubEnv("PLENARA_ARCHIVE_INDEX_URL", archive.url);
  const { slugById, error } = await runWaybackRecover("shop.example", "p");
  vi.unstubAllEnvs();
  // The address of 77 contains no name, so only 1234 gets an entry.
  expect([error, [...slugById]]).toEqual([undefined, [["1234", "blue-lamp"]]]);
  // Only the first address changes. The second has two segments before the number, the third has
  // no slash, and 5 has no known name.
  expect(enrichDeadUrls(["/p/1234", "/shop/p/1234", "1234", "/p/5"], slugById)).toEqual({
    urls: ["/p/blue-lamp/1234", "/shop/p/1234", "1234", "/p/5"],
    recovered: 1,
  });
});

it("summarizes a Performance export, whatever its sheets are called", async () => {
  // Seven days of 20 clicks and seven of 10 give 210, and the second week is 70 below the first.
  // The position is text with a decimal comma, which must still be read as 4.0.
  const days = Array.from({ length: 14 }, (_, day) => [46_027 + day, day < 7 ? 20 : 10, 1_000, 0.01, "4,0"]);
  const sheets = [
    [
      ["Häufigste Suchanfragen", "Klicks"],
      ["acme lamp", 60, 100, 0.6, 1],
      ["desk lamp", 40, 900, 0.04, 8],
    ],
    [["Datum", "Klicks"], ...days],
  ];
  const { text, tables, error } = await runGscParse(makeXlsx(sheets), "acme, acme medical");
  expect(error).toBeUndefined();
  expect(text).toMatch(/Clicks: 210\nImpressions: 14,000\nCTR: 1.5%\nAverage position: 4.0/);
  expect(text).toMatch(/Fell by 70 in the week of /);
  // The share is taken from the sheet of queries, 60 of 60 + 40 clicks, and not from the 210
  // clicks of the daily sheet.
  expect(text).toContain("Branded: 60 of 100 clicks (60%)");
  expect(tables).toContain("\ndesk lamp,40,900,0.04,8\n\nDatum,Klicks\n2026-01-05,20,");
  expect((await runGscParse(Buffer.from("text"))).error).toBe("That file is no .xlsx export.");
});

it("separates pages that need new text from those that only need indexing", async () => {
  const words = (count: number) => Array.from({ length: count }, (_, index) => `word${index}`).join(" ");
  const product = (description: string) =>
    `<title>Blue lamp</title><body class="single-product"><h1>Blue lamp</h1><div id="tab-description">${description}</div>`;
  // The pages differ in how they show their type and where their words are. /form has enough text
  // in its paragraph, while /fields has words only in a label and a button, which don't count as
  // text.
  const site = await openClientSite({
    "/good": product(`<p>${words(120)}</p>`),
    "/thin": product("<p>A lamp.</p>"),
    "/guide": `<title>Lamps</title><body class="single-post"><main><p>${words(250)}</p><div class="product">Lamp</div></main>`,
    "/plain": `<title>Blue lamp</title><meta property="og:type" content="product"><main><h1>Blue lamp</h1>${words(90)}</main>`,
    "/form": `<title>Lamps</title><form><label>${words(300)}</label><p>${words(250)}</p></form>`,
    "/fields": `<title>Lamps</title><form><label>${words(300)}</label><button>${words(300)}</button></form>`,
    "/empty": "<title>Blue lamp</title><body class=product><h1>Blue lamp</h1>",
    "/drips": sendSlowly,
  });
  const urls = ["/good", "/thin", "/empty", "/drips", "/none", "/guide", "/plain", "/form", "/fields"].map(
    (path) => `${site.url}${path}`,
  );
  const { rows, unmeasured, error } = await runClassifyPages(urls);
  expect(error).toBeUndefined();
  // The tracks are in the order of `urls`. The two ERR rows are /drips, which answers too slowly,
  // and /none, which doesn't exist.
  expect(rows.map(({ track }) => track)).toEqual(["B", "A", "A", "ERR", "ERR", "B", "B", "B", "A"]);
  expect(rows[4]?.reason).toBe("answered 404");
  // Pages with ERR are not counted here. That leaves /empty and /fields, for which no words of
  // text were found.
  expect(unmeasured).toBe(2);
});

it("estimates how long it takes to check silent pages again", () => {
  const lines = ["first pass: 1 ok, 9 status-0", "first pass: 812 ok, 40 status-0", "x"];
  // The last line that matches wins, so "x" is skipped and the older count of 9 is ignored. 40
  // pages at 52.3 seconds each make 2,092.
  expect(estimateRemaining(lines)).toEqual({ pending: 40, worstCaseSec: 2_092 });
  expect(estimateRemaining([])).toBeUndefined();
});
