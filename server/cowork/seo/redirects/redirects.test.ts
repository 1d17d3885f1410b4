/*
 * Tests the redirect tools from reading a map to auditing, repairing, deciding and exporting it.
 * Most tests pass map text through `readMapFile` or `analyseMap`, so they cover format detection
 * and parsing together. Those for audits, decisions and exports build their rules directly with
 * `rule`, which keeps them independent of the parsers.
 */
import { expect, it } from "vitest";
import { analyseMap } from "./analyse.js";
import { auditRedirects } from "./audit.js";
import { classifyHeaders } from "./classify-headers.js";
import { applyDecisions, makeDecision } from "./decisions.js";
import { exportRedirects } from "./exports.js";
import { applyRedirectFixes } from "./fixes.js";
import { normaliseRedirectUrl, typedDestination } from "./normalise-url.js";
import { readMapFile } from "./read-map.js";
import type { RedirectRule } from "./rule.js";
import { scriptMap } from "./script-map.js";

const rule = (source: string, destination: string, code = 301): RedirectRule => ({
  source,
  destination,
  code,
  matching: "exact",
});

// Sources are compared as normalised text, so spellings of one address must become equal: the
// order of parameters, a slash at the end, tracking parameters and the case of percent codes don't
// count, but the case of the path does. An empty result means that the source can't be used.
it.each([
  ["/Shop/Widget/?utm_source=x&b=2&a=1", "/Shop/Widget?a=1&b=2"],
  ["https://www.a.example/page/#top", "/page"],
  ["a page", ""],
  ["mailto:a@b.example", ""],
  ["/?ref=1", "/"],
  ["/m%c3%b6bel", "/m%C3%B6bel"],
])("normalises %s", (url, expected) => {
  expect(normaliseRedirectUrl(url)).toBe(expected);
});

// Unlike a normalised source, a typed destination keeps its fragment. A colon after the first
// slash, as in "/a:b", doesn't make a scheme. Null rejects the input.
it.each([
  ["lamps/blue", "/lamps/blue"],
  ["old.php?a=1#top", "/old.php?a=1#top"],
  ["shop.example/help", "https://shop.example/help"],
  ["/a:b", "/a:b"],
  ...["help us", "javascript:alert(1)", "mailto:a@b.example", "#top", "../up"].map((typed) => [typed, null]),
])("reads %s as a destination that the user typed", (typed, expected) => {
  // `String` is only for the type checker, because the spread rows widen both columns to string or
  // null.
  expect(typedDestination(String(typed))).toBe(expected);
});

/**
 * Reads a map and writes each rule as "source destination code", so that the tests can compare
 * short strings. The matching is only added if it isn't "exact". A page that is gone has an empty
 * destination, which leaves two spaces before its code.
 */
const read = (text: string, siteUrl?: string) => {
  const { format, redirects, unreadable } = readMapFile({ name: "map", text }, siteUrl);
  const rules = redirects.map(({ source, destination, code, matching, isOff }) =>
    [source, destination, code, ...(matching === "exact" ? [] : [matching]), ...(isOff ? ["off"] : [])].join(
      " ",
    ),
  );
  return { format, rules, unreadable: unreadable.map(({ reason }) => reason) };
};

// Covers the ways to write a status. The lines end in CRLF, so the parser also has to trim the
// carriage return before it looks for flags.
it("reads Apache directives", () => {
  const text = [
    "RewriteEngine On",
    "Redirect 301 /old /new/",
    "RedirectPermanent /a https://shop.example/b",
    "Redirect /c /d",
    "redirectmatch 308 ^/x(.*)$ /y$1",
    "RewriteRule ^e$ /f [R=308,L]",
    "RewriteRule ^g$ /h [L]",
    "RewriteRule ^i$ /j [NE,r=301,L]",
    "RewriteRule ^k$ /l [redirect=301]",
    "RewriteRule ^m$ /n [R=permanent, L]",
    "RewriteRule ^o$ /p [E=R:1]",
    "Redirect gone /x",
    "RedirectMatch gone ^/x$",
  ].join("\r\n");
  // The rewrites of "g" and "o" are missing without a report, because they redirect nobody:
  // "E=R:1" contains an R, but isn't the flag R. The two "gone" lines are served but aren't part
  // of the map, so they are the two unreadable entries.
  expect(read(text, "https://shop.example")).toEqual({
    format: "htaccess",
    rules: [
      "/old /new 301",
      "/a /b 301",
      "/c /d 302",
      "^/x(.*)$ /y$1 308 regex",
      "/e /f 308",
      "/i /j 301",
      "/k /l 301",
      "/m /n 301",
    ],
    unreadable: Array(2).fill("Could not read this redirect directive."),
  });
});

// A pattern becomes a plain address only if it can match nothing else. "^sofa\/?$" does, but the
// bare dot in "^old.php$" matches any character, so that rule stays a regex. The condition on the
// host holds for this site and changes nothing, while the one on the query turns "/a" back into
// its pattern "^a$".
it.each([
  [String.raw`RewriteRule ^sofa\/?$ "https\:\/\/shop.example\/sale" [R=301,L]`, "/sofa /sale 301"],
  ['RedirectMatch 301 "^/a$" "/b"', "/a /b 301"],
  [`Redirect 301 "/a b" '/c d'`, "/a%20b /c%20d 301"],
  ["RewriteRule '^a$' \\\n  /b\\%20c [R=301]", "/a /b%20c 301"],
  ["RewriteRule ^a$ - [G,L]", "/a  410"],
  ["RewriteRule ^a$ https://other.example/b [L]", "/a https://other.example/b 302"],
  [String.raw`RewriteRule ^a\d$ /b [R=301]`, String.raw`^a\d$ /b 301 regex`],
  [`${"ExpiresActive On\n".repeat(400)}Redirect 301 /a /b`, "/a /b 301"],
  ["RewriteRule ^old.php$ /new [R=301]", "^old.php$ /new 301 regex"],
  ["RewriteCond %{HTTP_HOST} ^www\nRewriteRule ^a$ /b [R=301]", "/a /b 301"],
  ["RewriteCond %{QUERY_STRING} id=1\nRewriteRule ^a$ /b [R=301]", "^a$ /b 301 regex"],
])("finds the page that a hosting panel means by %s", (text, rule) => {
  expect(read(text, "https://shop.example").rules).toEqual(rule ? [rule] : []);
});

// The first two targets contain variables, so their rules stay regexes and are left out of the
// script's map. "%20" in the third would look like the variable "%2", but only targets of
// `RewriteRule` are searched for variables.
it("doesn't check destinations that depend on the request", () => {
  const text = [
    "RewriteRule ^a$ /b/%1 [R=301]",
    "RewriteRule ^c$ https://%{HTTP_HOST}/d [R=301]",
    "Redirect 301 /e /f%20g",
  ].join("\n");
  expect(scriptMap([{ name: "a", text }], "https://shop.example", true).csv.split("\n")).toEqual([
    "source,destination,type",
    "/e,/f%20g,301",
  ]);
});

// No address in the circle has a final page, so there is nothing to point "/a" at. It leads into
// the circle and must not be counted as a chain either.
it("doesn't repair a circle, but names its addresses", () => {
  const text =
    "Redirect 301 /menu /speisekarte\nRedirect 301 /speisekarte /karte\nRedirect 301 /karte /menu\nRedirect 301 /a /menu";
  const { autoFixed, byHand, counts } = analyseMap({ files: [{ name: "a", text }] });
  expect([autoFixed, byHand.circles, counts.chain]).toEqual([
    0,
    ["/menu, /speisekarte and /karte lead to each other."],
    0,
  ]);
});

it("reads lists and exports", () => {
  // There is no header, and the first field contains a slash, which is what makes this a
  // Cloudflare list.
  expect(read("shop.example/a,https://shop.example/b/,302\nshop.example/c,,301")).toEqual({
    format: "cloudflare",
    rules: ["/a /b 302"],
    unreadable: ["A Cloudflare rule needs a source and a target."],
  });
  // The code is found by its digits, so "Temporary (302)" gives 302, but "temporary" alone falls
  // back to 301. The row without a source yields no rule.
  const sheet = "Old URL,New URL,Redirect Type\n/a,/b,Temporary (302)\n/c,/d,temporary\n,/e,301";
  expect(read(sheet)).toMatchObject({ format: "csv", rules: ["/a /b 302", "/c /d 301"] });
  expect(read("source,destination\n/a,/b")).toMatchObject({ format: "csv", rules: ["/a /b 301"] });
  // A list of paths names no host, and nothing in it may become a rule for the home page.
  for (const list of ["/old-lamp,/lamps/blue\na.pdf,/b", "/old-lamp\t/lamps/blue\na.pdf\t/b"])
    expect(read(list)).toMatchObject({
      format: "cloudflare",
      rules: ["/old-lamp /lamps/blue 301", "/a.pdf /b 301"],
    });
  // Both sources look like host names. "about.cfm" leads to a path and no address in the list has
  // that host, so it is a page. "old.example" leads to a full URL, so it is a host and stands for
  // its home page.
  expect(read("about.cfm,/about\nold.example,https://new.example").rules).toEqual([
    "/about.cfm /about 301",
    "/ https://new.example/ 301",
  ]);
  // "Typ" isn't a known column for the type, so 301 is the default here, not the value of the
  // cell.
  expect(read("Alt;Neu;Typ\n/a;/b;301".replace("Alt;Neu", "from;to")).rules).toEqual(["/a /b 301"]);
  // "redirects/old" begins like a directive, but no space or tab follows "Redirect", so the text
  // isn't taken for Apache's.
  expect(read('"/old,1","/new,2",302\nredirects/old,/b')).toMatchObject({
    format: "cloudflare",
    rules: ["/old,1 /new,2 302", "/redirects/old /b 301"],
  });
  expect(read("Redirect from,Redirect to\n/a,/b")).toMatchObject({ format: "csv", rules: ["/a /b 301"] });
  expect(read("source_url,target_url\nshop.example/a,/b").rules).toEqual(["/a /b 301"]);
  // Row 2 has no status and counts as active. Row 3 is gone, so its destination is emptied. Row 4
  // has no type, so it isn't a valid rule and disappears.
  const head = "id,source,matching,destination,type,category,status,ignore";
  const rows = [
    "1,a/,exact,/b,301,,active,",
    "2,c,contains,/d,301,,,",
    "3,e,exact,/f,410,,inactive,",
    "4,g,exact,/h,,,,",
  ];
  expect(read([head, ...rows].join("\n"), "https://shop.example")).toEqual({
    format: "rankmath",
    rules: ["/a /b 301", "/c /d 301 contains", "/e  410 off"],
    unreadable: [],
  });
});

it.each(["", "old.example", "https://www.new.example"])(
  "doesn't mistake a move to a new domain for loops (site %j)",
  (siteUrl) => {
    // Each page keeps its path and changes only its host. If the host were dropped, "/page-1"
    // would lead to itself, and the map would have 800 loops.
    const paths = Array.from({ length: 800 }, (_, index) => `/page-${index}`);
    const text = [
      "Redirect 301 /sale https://new.example/offers",
      ...paths.map((path) => `Redirect 301 ${path} https://new.example${path}`),
    ].join("\n");
    // "/offers" here is a page of the old site, while "/sale" leads to "/offers" on the new one.
    // Joining the two would be a false chain.
    const files = [
      { name: ".htaccess", text },
      { name: "old", text: "Redirect 301 /offers /other" },
    ];
    const { counts, autoFixed, total } = analyseMap({ files, siteUrl });
    // The total is 800 pages, "/sale" and "/offers".
    expect([counts.loop, counts.chain, autoFixed, total]).toEqual([0, 0, 0, 802]);
    expect(scriptMap(files, siteUrl).csv).toContain("/page-1,https://new.example/page-1,301");
  },
);

it("finds the problems of a map, and repairs those with only one solution", () => {
  const rules = [
    rule("/a", "/b"),
    rule("/b", "/c"),
    rule("/loop", "/loop"),
    rule("/old-range", "/shop/"),
    rule("/home", "/"),
    rule("/two", "/x"),
    rule("/two", ""),
    rule("/twice", "/y"),
    rule("/twice", "/y", 302),
    rule("/ring", "/back"),
    rule("/back", "/ring"),
  ];
  const findings = auditRedirects(rules);
  // A ring is reported once, under its first address, so "/back" has no entry. "/twice" has two
  // findings: its rules agree on the destination, and one of them is a 302.
  expect(findings.map(({ id }) => id)).toEqual([
    "loop:/loop",
    "conflicting-source:/two",
    "duplicate-source:/twice",
    "loop:/ring",
    "chain:/a",
    "soft-404:/old-range",
    "non-permanent:/twice",
  ]);
  const { redirects, applied } = applyRedirectFixes(rules, findings);
  expect(applied.map(({ what }) => what)).toEqual([
    "Pointed straight at '/c' instead of '/b'.",
    "Dropped: it redirected to itself.",
    "Removed a duplicate rule.",
  ]);
  // Two rules for "/two" and one for "/ring" are still there, because neither problem has a single
  // solution.
  expect(redirects.filter(({ source }) => source === "/two" || source === "/ring")).toHaveLength(3);
});

// "widget" is in both destinations, so only "blue" decides. "/x" must not be offered as its own
// destination: it would win, because it shares the word "x" with the source.
it("recommends the destination that matches words of the address, and never the address itself", () => {
  const text =
    "Redirect 301 /p/blue-widget-2000 /shop/blue-widget\nRedirect 301 /p/blue-widget-2000 /shop/red-widget\nRedirect 301 /x /x\nRedirect 301 /x /y";
  const { conflicts } = analyseMap({ files: [{ name: "a", text }] });
  expect(conflicts.map(({ candidates }) => candidates)).toEqual([
    [
      {
        destination: "/shop/blue-widget",
        recommended: true,
        why: 'The source URL contains "blue", which only this destination matches.',
      },
      { destination: "/shop/red-widget", recommended: false },
    ],
    [{ destination: "/y", recommended: false }],
  ]);
});

it("applies decisions, and reports those that no longer fit", () => {
  const rules = [rule("/a", "", 410), rule("/a", "/b"), rule("/c", "/d"), rule("/e", "/f"), rule("/g", "/h")];
  // Defaults to a decision for one of the configured destinations. With `custom`, the destination
  // may be one that no rule has.
  const decide = (source: string, destination: string, action?: "gone" | "delete", custom = false) =>
    makeDecision(`conflicting-source:${source}`, source, destination, "now", action, custom);
  const decisions = [
    decide("/a", "/typed", undefined, true),
    decide("/c", "/lost"),
    decide("/e", "/x", "gone"),
    decide("/g", "", "delete"),
    decide("/z", "", "delete"),
  ];
  const { redirects, resolved, stale } = applyDecisions(rules, decisions);
  // The decision for "/a" replaces both of its rules, including the 410, with one 301. "/c" keeps
  // its rule because its decision is stale. For "/e", "gone" wins over the destination "/x" that
  // was passed with it.
  expect(redirects).toEqual([
    { ...rule("/a", "/typed"), written: "/typed" },
    rule("/c", "/d"),
    rule("/e", "", 410),
  ]);
  expect(resolved.map(({ source }) => source)).toEqual(["/a", "/e", "/g"]);
  expect(stale.map(({ reason }) => reason)).toEqual([
    "'/lost' is no longer one of the destinations configured for '/c'.",
    "'/z' has no redirect any more.",
  ]);
});

it("exports a map for other platforms, and reports what they can't have", () => {
  const rules = [
    rule("/a", "/b,c"),
    rule("/a", "/d"),
    rule("/e", "", 410),
    rule("/f", "https://x.example/g", 302),
  ];
  // The first rule for "/a" is written and the second skipped. The comma in "/b,c" forces quotes,
  // and the slash at the end of the site's URL must not be doubled.
  expect(exportRedirects("cloudflare", rules, { siteUrl: "https://shop.example/" })).toMatchObject({
    text: 'shop.example/a,"https://shop.example/b,c",301\nshop.example/f,https://x.example/g,302',
    skipped: [{ source: "/a" }, { source: "/e" }],
  });
  // Index 3 is the third rule after the header, so both rules for "/a" were written here. The id
  // is empty, and the source has lost its slash.
  expect(exportRedirects("rankmath", rules).text.split("\n")[3]).toBe(",e,exact,,410,,active,");
  expect(exportRedirects("shopify", rules)).toMatchObject({
    written: 2,
    skipped: [{ source: "/e" }, { source: "/f" }],
  });
});

// One column can be ambiguous: "Keyword" belongs to two kinds, and the column next to it decides.
// "id" and "source" alone aren't enough for any kind.
it("recognizes known exports by their columns", () => {
  const kinds = [
    ["Top queries"],
    ["Date", "Clicks"],
    ["Target URL", "DR"],
    ["Keyword", "KD"],
    ["Keyword", "Page"],
    ["id", "source"],
  ];
  expect(kinds.map((headers) => classifyHeaders(headers).kind)).toEqual([
    "gsc-queries",
    "gsc-dates",
    "ahrefs-backlinks",
    "ahrefs-keywords",
    "keyword-mapping",
    "unknown",
  ]);
});
