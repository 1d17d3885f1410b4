/*
 * Runs the launch checks, the baseline step, the DNS comparison and the readers of pages,
 * robots.txt and sitemaps against a faked network with a fixed clock. `netOf` answers from a
 * table, `runOf` builds a run from the data of its steps, and `SOUND` describes a site that
 * passes. Tests of a fault spread a few differing answers over `SOUND` and compare the output as
 * text, so the wording and the dates of the lines are part of what is tested.
 */
import { describe, expect, it } from "vitest";
import { type DeployRun, deployRunSchema } from "../../../../common/deploy/records.js";
import type { Certificate } from "../certificate.js";
import type { FetchResult, LiveNet } from "../guarded-fetch.js";
import { xmlLocs } from "../sitemaps.js";
import { recordBaseline } from "./baseline.js";
import { compareDns } from "./dns.js";
import { judgePage } from "./judge-page.js";
import { runLaunchChecks } from "./launch-checks.js";
import { robotsBlocksEverything } from "./robots.js";
import { checkTracking } from "./tracking.js";

const HOME = "https://shop.example/";
/**
 * The dates in the expected lines follow from this moment: 90 days later is 2026-05-30.
 */
const NOW = Date.parse("2026-03-01T00:00:00Z");

/**
 * A string is the body of a 200, a number is a bare status, and `to` is a redirect, with 301 as
 * the default. Anything else overrides fields of a 404.
 */
type Answer = string | number | { to: string; status?: number } | Partial<FetchResult>;

/** Returns a network in which a site gives these answers, by path or full address. All other addresses get a 404. */
function netOf(answers: Record<string, Answer>, more: Partial<LiveNet> = {}): LiveNet {
  const nothing = { status: 404, location: null, headers: {}, body: "", error: null, refused: false };
  const certificate: Certificate = { validTo: NOW + 90 * 86_400_000, authorized: true, error: null };
  return {
    // A text answer has its body only if the caller asks for it, so a check that forgets `body`
    // sees an empty page.
    async fetch(url, { body = false } = {}) {
      const answer = answers[url] ?? answers[url.replace(HOME, "/")] ?? 404;
      if (typeof answer === "number") return { ...nothing, url, status: answer };
      if (typeof answer === "string") return { ...nothing, url, status: 200, body: body ? answer : "" };
      if ("to" in answer)
        return { ...nothing, url, status: answer.status ?? 301, location: new URL(answer.to, url).href };
      // An entry without a status stays a 404. Status 0 stands for a site that doesn't answer.
      return { ...nothing, url, ...answer };
    },
    certificate: async () => certificate,
    resolve: async () => [],
    now: () => NOW,
    ...more,
  };
}

/**
 * Turns each key into a passed machine step that holds the object as its data. The keys must be
 * the ones that the checks look up, such as "baseline" and "redirect-map".
 */
function runOf(data: Record<string, object> = {}, more: object = {}): DeployRun {
  const steps = Object.entries(data).map(([key, recorded], idx) => ({
    ...{ idx, key, title: key, kind: "machine", status: "passed", data: recorded },
  }));
  const run = { id: "1", siteId: "1", playbook: "wordpress", environment: "production", status: "active" };
  // `more` is spread last, so it can replace the domain or the steps as well as add fields such as
  // `aliases`.
  return deployRunSchema.parse({ ...run, domain: "shop.example", steps, ...more });
}

/**
 * The URLs aren't escaped, so one with an ampersand would have to be passed in as XML text.
 */
const sitemap = (...urls: string[]) =>
  `<?xml version="1.0"?><urlset>${urls.map((url) => `<url><loc>${url}</loc></url>`).join("")}</urlset>`;

/**
 * The sitemap lists two pages, hence the "2 pages" in the expected lines. robots.txt and the
 * deploy endpoint are left out on purpose of the table's default: their 404 is what passes.
 */
const SOUND: Record<string, Answer> = {
  "/": "<h1>Shop</h1>",
  "http://shop.example/": { to: HOME },
  "http://www.shop.example/": { to: "https://www.shop.example/" },
  "https://www.shop.example/": { to: HOME },
  "/sitemap_index.xml": { to: "/sitemap.xml" },
  "/sitemap.xml": sitemap(HOME, `${HOME}about`),
  "/about": "About",
  "/old": { to: "/about" },
};
const redirects = (to: string) => ({ "redirect-map": { redirects: [{ from: "/old", to }] } });

describe("the checks of a launch", () => {
  it("pass for a working site, and list what was checked", async () => {
    // One redirect row and one baseline URL share "/old", whose single 301 to a 200 satisfies both
    // checks.
    const run = runOf({ ...redirects("/about"), baseline: { urls: [{ url: `${HOME}old`, status: 200 }] } });
    const { ok, output } = await runLaunchChecks(run, netOf(SOUND));
    // Compares the whole output, so a new check or another order has to be entered here.
    expect(output.split("\n")).toEqual([
      "ok certificate: https://shop.example/ valid until 2026-05-30 (90 days left).",
      "ok https-redirect: http://shop.example/ 301 to https://shop.example/.",
      "ok www-redirect: https://www.shop.example/ and http://www.shop.example/ 301 to https://shop.example/.",
      "ok mixed-content: 2 pages load no http:// resources.",
      "ok noindex: 2 pages allow indexing.",
      "ok robots: https://shop.example/robots.txt returned 404: nothing is blocked.",
      "ok sitemap: https://shop.example/sitemap_index.xml 301 to https://shop.example/sitemap.xml, which returns 200.",
      "ok redirects: 1 rows are one 301 to their target.",
      "ok baseline: 1 URLs return 200 or a 301 to a 200.",
      "ok deploy-endpoint: https://shop.example/wp-json/deploy/v1 returns 404.",
    ]);
    expect(ok).toBe(true);
  });

  // Each row has a title, the answers that differ from `SOUND`, the expected line without its
  // "FAIL " and, if needed, the data of steps.
  it.each<[string, Record<string, Answer>, string, Record<string, object>?]>([
    [
      "http that stays",
      { "http://shop.example/": 200 },
      "https-redirect: http://shop.example/ returned 200, not a 301 to https://shop.example/.",
    ],
    [
      "another name that redirects for now",
      { "http://www.shop.example/": { to: HOME, status: 302 } },
      "www-redirect: http://www.shop.example/ returned 302 to https://shop.example/, not a 301 to https://shop.example/.",
    ],
    [
      "an insecure picture",
      { "/about": "<img src=http://a.example/b.png>" },
      "mixed-content: https://shop.example/about loads 1 http:// resource(s), first http://a.example/b.png.",
    ],
    [
      "a page that is gone",
      { "/about": 500 },
      "mixed-content: https://shop.example/about returned 500; the page could not be checked.",
    ],
    [
      "a page without indexing",
      { "/about": "<meta name=robots content=noindex>" },
      "noindex: https://shop.example/about has a noindex robots meta tag.",
    ],
    [
      "an answer without indexing",
      { "/about": { status: 200, headers: { "x-robots-tag": "NoIndex" } } },
      "noindex: https://shop.example/about sends X-Robots-Tag: noindex.",
    ],
    [
      "robots that nobody can read",
      { "/robots.txt": 503 },
      "robots: https://shop.example/robots.txt returned 503; search engines treat that as blocking the whole site.",
    ],
    [
      "crawlers that are shut out",
      { "/robots.txt": "User-agent: *\nDisallow: / # for now" },
      "robots: https://shop.example/robots.txt blocks / for every crawler (User-agent: * Disallow: /).",
    ],
    [
      "addresses of another site",
      { "/sitemap.xml": sitemap("https://staging.example/") },
      "sitemap: https://staging.example/ is not on shop.example.",
    ],
    [
      "a chain of redirects",
      { "/about": { to: "/about/" }, "/about/": "About" },
      "redirects: https://shop.example/old → https://shop.example/about is a chain: https://shop.example/about returned 301 to https://shop.example/about/.",
      redirects("/about"),
    ],
    [
      "a redirect to elsewhere",
      {},
      "redirects: https://shop.example/old returned 301 to https://shop.example/about, not https://shop.example/new.",
      redirects("/new"),
    ],
    [
      "a redirect that is missing",
      { "/old": 404 },
      "redirects: https://shop.example/old returned 404, not a 301 to https://shop.example/about.",
      redirects("/about"),
    ],
    [
      "an old address that was gone before",
      {},
      "baseline: https://shop.example/x returned 404 (was 404 before the switch).",
      { baseline: { urls: [{ url: `${HOME}x`, status: 404 }] } },
    ],
    [
      "the door of the builders",
      { "/wp-json/deploy/v1": 401 },
      "deploy-endpoint: https://shop.example/wp-json/deploy/v1 returned 401, not 404.",
    ],
  ])("report %s first", async (_, answers, text, data) => {
    const { ok, output } = await runLaunchChecks(runOf(data), netOf({ ...SOUND, ...answers }));
    // Only the first line is compared. `SOUND` has a valid certificate, whose ok line would
    // otherwise lead, so this also tests that failures are listed before what passed.
    expect([ok, output.split("\n")[0]]).toEqual([false, `FAIL ${text}`]);
  });

  // Covers both sides of the 14-day limit, and a certificate that has time left but isn't trusted.
  it.each<[number, Partial<Certificate>, string]>([
    [14, {}, "ok certificate: https://shop.example/ valid until 2026-03-15 (14 days left)."],
    [13, {}, "FAIL certificate: https://shop.example/ expires on 2026-03-14: 13 days left."],
    [
      90,
      { authorized: false, error: "SELF_SIGNED" },
      "FAIL certificate: https://shop.example/ is not trusted (SELF_SIGNED).",
    ],
  ])("judge a certificate with %i days left", async (days, more, line) => {
    // The expiry is a whole number of days after `NOW`, so rounding down gives exactly `days`.
    const certificate = { validTo: NOW + days * 86_400_000, authorized: true, error: null, ...more };
    const { output } = await runLaunchChecks(runOf(), netOf(SOUND, { certificate: async () => certificate }));
    expect(output.split("\n")).toContain(line);
  });

  // The names and paths have a non-Latin letter, which reaches the comparison in several
  // spellings.
  it("recognize an address, however its host encodes it", async () => {
    const [http, https] = ["http://käse.example/", "https://käse.example/"];
    const run = runOf(
      { "redirect-map": { redirects: [{ from: "/old", to: "/käse" }] } },
      { aliases: ["käse.example"] },
    );
    // The redirect answers with lower-case "%c3%a4", while `URL` turns "ä" into "%C3%A4". Without
    // `normalizeAddress` the two would differ. The page itself is in the table under the
    // upper-case form alone.
    const answers = {
      [http]: { to: https },
      [https]: { to: HOME },
      "/old": { to: "/k%c3%a4se" },
      "/k%C3%A4se": "Käse",
    };
    expect((await runLaunchChecks(run, netOf({ ...SOUND, ...answers }))).output).not.toContain("FAIL");
  });

  // The sitemap still lists two pages, but only the home page can be read, so the count has to be
  // 1.
  it("don't count a page as checked that couldn't be read", async () => {
    const { output } = await runLaunchChecks(runOf(), netOf({ ...SOUND, "/about": 500 }));
    expect(output).toContain("ok noindex: 1 pages allow indexing.");
  });

  it("report only why the home page doesn't answer", async () => {
    // This isn't spread over `SOUND`, so addresses other than the home page return 404. Their
    // failures must not appear in the output.
    const silent = { "/": { status: 0, error: "certificate has expired" } };
    // One millisecond before midnight is still the day before, hence 2026-02-28 in the expected
    // line.
    const expired = { validTo: NOW - 1, authorized: false, error: "CERT_HAS_EXPIRED" };
    const { output } = await runLaunchChecks(runOf(), netOf(silent, { certificate: async () => expired }));
    expect(output).toBe("FAIL certificate: https://shop.example/ expired on 2026-02-28.");
    // With a valid certificate there is no fault to name, so the line falls back to the error of
    // the fetch itself.
    expect((await runLaunchChecks(runOf(), netOf(silent))).output).toBe(
      "FAIL reachable: https://shop.example/ did not answer (certificate has expired). The other checks were skipped.",
    );
  });
});

describe("judgePage", () => {
  it.each([
    [
      "tags, links and styles, each once and in this order",
      '<style>a{background:url(http://c/)}</style><link rel="x ICON" href="http://b/"><script src="http://a/"></script><img srcset="/x 1x, http://d/ 2x"><img src=http://a/>',
      ["http://a/", "http://d/", "http://b/", "http://c/"],
    ],
    [
      "nothing in comments, other links or texts",
      '<!-- <img src="http://a/"> url(http://b/) --><a href="http://c/">http://d/</a><link rel=canonical href=http://e/>',
      [],
    ],
    ["what stands after a tag that never closes", '<img src="http://a/"><div <b', ["http://a/"]],
  ])("finds %s", async (_, body, insecure) => {
    expect(await judgePage({ body, headers: {} })).toEqual({ insecure, noindex: null });
  });

  // Repeats markup that is cheap to send but could be slow to scan, such as tags and quotes that
  // are never closed.
  it.each(["<img ", "<a>", '<a b="', "url(http://a)"])(
    "doesn't block the server with 5 MB of %j",
    async (piece) => {
      // `repeat` drops the fraction of its count, so "<a>" is repeated 1,666,666 times. The final
      // ">" gives an open tag an end.
      const body = `${piece.repeat(5_000_000 / piece.length)}>`;
      let turns = 0;
      // Counts how often the event loop gets a turn. A run of 2.6 s needs at least 5 turns, and
      // one under half a second needs none.
      const timer = setInterval(() => (turns += 1), 0);
      const began = performance.now();
      await judgePage({ body, headers: {} });
      clearInterval(timer);
      // The timer can only fire when `judgePage` pauses. That must happen at least every half second on average.
      expect(turns).toBeGreaterThanOrEqual(Math.floor((performance.now() - began) / 500));
    },
  );
});

// The rows cover a group with several crawlers, names in any case, all three kinds of line ends,
// rules for another crawler, an empty Disallow and an agent line that is commented out.
it.each([
  ["User-agent: a\nUser-agent: *\nDisallow: /", true],
  ["user-agent: *\r\nDISALLOW: /\r\n", true],
  ["User-agent: a\nDisallow: /\nUser-agent: *\nAllow: /", false],
  ["User-agent: *\nDisallow: /private\nDisallow:", false],
  ["#User-agent: *\nDisallow: /", false],
  ["User-agent: *\rDisallow: /\r", true],
])("checks if %j blocks all crawlers", async (text, expected) => {
  expect(await robotsBlocksEverything(text)).toBe(expected);
});

// The pieces give millions of empty lines, one long run of agents, and hundreds of thousands of
// separate groups.
it.each(["\r", "user-agent: a\n", "user-agent: a\ndisallow: /\n"])(
  "reads a robots.txt with 5 MB of %j in linear time, since comparing all lines with each other would take hours",
  async (line) => {
    // No group is for every crawler, so the answer is false. No time is measured here; a slow
    // reader fails through the time limit of vitest.
    expect(await robotsBlocksEverything(line.repeat(5_000_000 / line.length))).toBe(false);
  },
);

it("finds the addresses in a sitemap", async () => {
  // Each "no" is a decoy: in a comment, in `image:loc`, and in `urls`, which only begins like
  // `url`. The real addresses need trimming, a decoded "&amp;" and an unwrapped CDATA section.
  const xml =
    "<urlset xmlns='x'><!-- <url><loc>no</loc></url> --><url a='1'>\n<loc> https://a/?b&amp;c </loc><image:loc>no</image:loc></url><urls><loc>no</loc></urls><url><loc><![CDATA[https://b/]]></loc></url></urlset>";
  expect(await xmlLocs(xml, "url")).toEqual(["https://a/?b&c", "https://b/"]);
});

it("records how a site answers before its domain moves", async () => {
  // The sitemap has two URLs of the site and one of another. The home page is an empty 200, and
  // "/a" doesn't answer.
  const net = netOf(
    { "/wp-sitemap.xml": sitemap(HOME, `${HOME}a`, "https://b.example/"), "/": "", "/a": { status: 0 } },
    { resolve: async () => ["203.0.113.9", "203.0.113.10"] },
  );
  const { output, data } = await recordBaseline(runOf(), net);
  expect(output.split("\n")).toEqual([
    "Read https://shop.example/wp-sitemap.xml: 2 URLs recorded.",
    "Status: no answer × 1, 200 × 1.",
    "shop.example resolves to 203.0.113.10, 203.0.113.9.",
    "https://b.example/ is not on shop.example; not recorded.",
  ]);
  // `toMatchObject` also compares the length of arrays, so this fails if the URL of the other site
  // is recorded.
  expect(data).toMatchObject({ urls: [{ status: 200 }, { url: `${HOME}a`, status: 0 }] });
  const empty = await recordBaseline(runOf(), netOf({}));
  // The line break at the end of the expected text shows that another line, the one about DNS,
  // follows the list of what was tried.
  expect(empty).toMatchObject({ ok: false, output: expect.stringContaining("/sitemap.xml returned 404\n") });
});

// The columns are a title, the current addresses, those before the switch, the new host, and the
// expected result. The last row names the domain itself as the new host, so only the earlier
// addresses can decide.
it.each<[string, string[], string[], string | null, boolean, string]>([
  [
    "no address",
    [],
    [],
    null,
    false,
    "shop.example does not resolve yet. Public DNS returns no A or AAAA records.",
  ],
  [
    "an address of the new host",
    ["1", "2"],
    ["9"],
    "new.example",
    true,
    "shop.example resolves to 2, an address of the new host new.example.",
  ],
  ["the old host", ["1"], ["1"], "new.example", false, "The domain still resolves to the old host (1)."],
  [
    "a third host",
    ["1"],
    ["9"],
    "new.example",
    false,
    "shop.example resolves to 1; the new host new.example is at 2, 3. DNS points at another host, or has not propagated yet.",
  ],
  [
    "nothing to compare with",
    ["1"],
    [],
    null,
    false,
    "The new host could not be compared. Skip with a reason after checking by hand.",
  ],
  [
    "another host than before",
    ["1"],
    ["9"],
    "shop.example",
    true,
    "shop.example resolves to 1; before the switch it resolved to 9.",
  ],
])("reports a domain that points to %s", async (_, now, dnsBefore, newHost, ok, output) => {
  // `compareDns` sorts in place, so it gets a copy of the row's array. The new host answers
  // unsorted, yet "2, 3" is expected.
  const resolve = async (name: string) => (name === "shop.example" ? [...now] : ["3", "2"]);
  expect(await compareDns(runOf({ baseline: { dnsBefore } }), newHost, { resolve })).toEqual({ ok, output });
});

it("looks for the tracking tags on the home page", async () => {
  // The page has "G-2" but the run asks for "g-2", so the search has to respect case.
  const run = runOf({}, { options: { tagIds: ["G-1", "g-2"] } });
  expect(await checkTracking(run, netOf({ "/": "<script>tag('G-1', 'G-2')</script>" }))).toEqual({
    ok: false,
    output: "Found on https://shop.example/: G-1.\nMissing on https://shop.example/: g-2.",
  });
});
