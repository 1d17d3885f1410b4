/*
 * Checks how redirect maps are analysed and corrected, largely against small models of the plugin
 * and the web server. Seeded random maps go through correctMap, its corrections and deletions are
 * imported as the plugin would do it, and the result is compared with what a second, simpler
 * calculation expects. Another random test adds Apache lines and follows visitors through these
 * lines and then the plugin, to find out whether each message about a line is needed and whether
 * all of them together are enough. The remaining tests hold single cases for Apache matching,
 * escaped names, speed, unreadable lines and the site's own host.
 */
import { expect, it } from "vitest";
import { csvText, parseCsv } from "../../../../common/csv.js";
import { analyseMap } from "./analyse.js";
import { correctMap, markDeletions } from "./correct-map.js";
import { makeDecision, type RedirectDecision } from "./decisions.js";
import { exactDestination, normaliseDestination } from "./normalise-url.js";

/**
 * One redirect of the plugin. Its sources share the id, destination and type, so a change to one
 * of these reaches every source.
 */
interface Redirect {
  id: string;
  sources: string[];
  matching: string;
  destination: string;
  type: string;
  status: string;
}

const SITE = "shop.example";
const HEADERS = ["id", "source", "matching", "destination", "type", "category", "status", "ignore"];

/**
 * Writes one row per source and repeats the id, so a redirect with two sources becomes two rows
 * that belong together.
 */
const exportOf = (redirects: readonly Redirect[]) =>
  csvText([
    HEADERS,
    ...redirects.flatMap(({ id, sources, matching, destination, type, status }) =>
      sources.map((source) => [id, source, matching, destination, type, "", status, ""]),
    ),
  ]);

/** Imports corrections in the same way as our script and then Rank Math. */
function importInto(
  redirects: readonly Redirect[],
  correctionsCsv: string,
  deletions: readonly string[],
): Redirect[] {
  const merged = parseCsv(exportOf(redirects));
  // A correction overwrites all rows with its id, and thus all sources of that redirect. Rows
  // without an id have no redirect to overwrite and are skipped, so their sources keep the old
  // destination after this import.
  for (const { id, destination = "", type = "" } of parseCsv(correctionsCsv).rows) {
    if (id) for (const row of merged.rows) if (row.id === id) Object.assign(row, { destination, type });
  }
  const updated = csvText([HEADERS, ...merged.rows.map((row) => HEADERS.map((name) => row[name] ?? ""))]);
  const { rows } = parseCsv(markDeletions(updated, deletions).text);
  // Copies each redirect, because Object.assign below would otherwise change the caller's objects,
  // which expectedLeads still reads after the import.
  const byId = new Map(redirects.map((redirect) => [redirect.id, { ...redirect }]));
  for (const { id = "", destination = "", type = "" } of rows) {
    const redirect = byId.get(id);
    // One marked row removes the whole redirect with all its sources. If unmarked rows with the
    // same id differ, the last one wins.
    if (destination === "DELETE") byId.delete(id);
    else if (redirect) Object.assign(redirect, { destination, type });
  }
  return [...byId.values()];
}

const page = (path: string) => `/${path.replace(/^https?:\/\/[^/]+/, "").replace(/^\/|\/$/g, "")}`;
const pageOf = (destination: string) => normaliseDestination(destination, SITE);
type Lead = Map<string, Set<string>>;

/** Returns where each address may lead, as "code destination". */
function leads(redirects: readonly Redirect[]): Lead {
  const all: Lead = new Map();
  for (const { sources, matching, destination, type, status } of redirects) {
    // Nothing is expected for a source that appears just in patterns or inactive redirects,
    // because it gets no entry here.
    if (matching !== "exact" || status === "inactive") continue;
    const end = type === "410" ? "410" : `${type} ${exactDestination(destination, SITE)}`;
    // Keeps a set for each address, so conflicts stay visible: /a to /b and /a to /c give "301 /b"
    // and "301 /c". Equal leads merge into one.
    for (const source of sources) all.set(page(source), (all.get(page(source)) ?? new Set()).add(end));
  }
  return all;
}

/**
 * Returns a generator that repeats the same numbers for the same seed, so a failing seed can be
 * replayed. The state stays within 31 bits, so the quotient is at least 0 and below 1, and the
 * result lies between 0 and below - 1. For seed 1 the first state is 1103527590, the quotient
 * about 0.514, and a call with 7 returns 3.
 */
function random(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fff_ffff;
    return Math.floor((state / 0x8000_0000) * below);
  };
}

/**
 * Draws from six short paths, so that conflicts, chains and circles come up often. "a" and "A"
 * must count as different pages. The order of the pick calls belongs to a seed: an added or moved
 * call gives other maps for the same seeds.
 */
function randomMap(pick: (below: number) => number) {
  const paths = ["a", "b", "c", "d", "A", "e"];
  const spelled = [
    (p: string) => `/${p}`,
    (p: string) => `/${p}/`,
    (p: string) => `https://www.${SITE}/${p}/`,
  ];
  const marks = ["", "", "", "?utm_source=flyer", "?utm_source=mail", "#faq", "?size=2&ref=a#top"];
  const source = () => `${pick(3) === 0 ? "/" : ""}${paths[pick(6)]}${pick(3) === 0 ? "/" : ""}`;
  // One destination in seven is on a foreign host but has the path /a, so it shows whether a
  // partner's page is mistaken for the shop's own.
  const destination = () =>
    `${pick(7) === 0 ? "https://else.example/a" : spelled[pick(3)]?.(paths[pick(6)] ?? "a")}${marks[pick(7)]}`;
  const redirects = Array.from({ length: 1 + pick(6) }, (_, index): Redirect => {
    const type = pick(8) === 0 ? "410" : pick(5) === 0 ? "302" : "301";
    return {
      id: String(index + 1),
      sources: Array.from({ length: pick(4) === 0 ? 2 : 1 }, source),
      matching: pick(9) === 0 ? "contains" : "exact",
      destination: type === "410" ? "" : destination(),
      type,
      status: pick(9) === 0 ? "inactive" : pick(2) ? "active" : "",
    };
  });
  const decisions: RedirectDecision[] = [];
  for (const path of paths) {
    // Three of twelve rolls make a decision and the others leave the path open. A path can get a
    // decision even if no redirect has it as a source.
    const roll = pick(12);
    const decide = (to: string, action: "redirect" | "gone" | "delete") =>
      decisions.push(makeDecision(`conflicting-source:/${path}`, `/${path}`, to, "", action, true));
    if (roll === 0) decide(destination(), "redirect");
    if (roll === 1) decide("", "gone");
    if (roll === 2) decide("", "delete");
  }
  const other = pick(2) ? `Redirect 301 /${paths[pick(6)]} /${paths[pick(6)]}` : "";
  return { redirects, decisions, other };
}

/**
 * Works out where each address should lead. Null if the user still has to decide, "" if its redirect should be removed.
 */
function expectedLeads({ redirects, decisions, other }: ReturnType<typeof randomMap>) {
  const before = leads(redirects);
  // Reads source and destination back from the Apache line. Both are undefined if the map came
  // without one.
  const [, from, to] = /301 (\S+) (\S+)/.exec(other) ?? [];
  const direct = new Map<string, string | null>();
  // Includes the source of the Apache line even if the export lacks it, because a chain from the
  // export can run through it.
  for (const source of new Set([...before.keys(), ...(from ? [from] : [])])) {
    const ends = [...(before.get(source) ?? []), ...(source === from ? [`301 ${to}`] : [])];
    const decision = decisions.find((each) => each.source === source);
    // Drops the code, so a 301 and a 302 to the same destination are no conflict. "301 /b" becomes
    // "/b", and "410" becomes "".
    const exact = ends.map((end) => end.replace(/^\d+ ?/, ""));
    const pages = new Set(exact.map(pageOf));
    // A decision goes before everything else, so even an address with several destinations gets a
    // fixed end. Without a decision, more than one page means that the user still has to choose.
    if (decision?.action === "delete") direct.set(source, "");
    else if (decision?.action === "gone") direct.set(source, "410");
    else if (decision) direct.set(source, exactDestination(decision.destination, SITE));
    else if (pages.size > 1) direct.set(source, null);
    else direct.set(source, ends[0] === "410" ? "410" : (exact[0] ?? ""));
  }
  // Follows an address to the last destination of its chain, and returns that destination as it
  // was written, not as a normalised page.
  const follow = (source: string): string | null => {
    const end = direct.get(source) ?? null;
    if (!end || end === "410") return end;
    // A redirect to its own page does nothing for visitors, so it should be removed.
    if (pageOf(end) === source) return "";
    const seen = new Set([source, pageOf(end)]);
    let last = end;
    // Stops before a page that is gone, still undecided or without a redirect, because the address
    // can't be led past it.
    for (let next = direct.get(pageOf(last)); next && next !== "410"; next = direct.get(pageOf(last))) {
      const nextPage = pageOf(next);
      // A redirect to itself is dropped, and one that leads into a circle stays.
      if (nextPage === pageOf(last)) break;
      // Returns the first destination unchanged if the chain runs into a circle. With /a to /b, /b
      // to /c and /c to /b, the way from /a comes back to /b, so /a keeps /b.
      if (seen.has(nextPage)) return end;
      seen.add(nextPage);
      last = next;
    }
    return last;
  };
  // Leaves out the source of the Apache line unless the export has it too, because the import can
  // change nothing but the export.
  return { before, wanted: new Map([...before.keys()].map((source) => [source, follow(source)])) };
}

it("leads each address of a corrected map where it should, and leaves all others alone", () => {
  let corrected = 0;
  for (let seed = 1; seed <= 4_000; seed += 1) {
    const map = randomMap(random(seed));
    const { redirects, decisions, other } = map;
    const others = other ? [{ name: ".htaccess", text: other }] : [];
    const exported = exportOf(redirects);
    const plan = correctMap({ exported, others, siteUrl: SITE, decisions });
    const after = leads(importInto(redirects, plan.csv, plan.deletions));
    // Sources of the correction rows without an id. The import skips these rows, so the sources
    // must still lead where they did before.
    const split = new Set(
      parseCsv(plan.csv).rows.flatMap(({ id, source = "" }) => (id ? [] : [`/${source}`])),
    );
    const byHand = new Set(plan.byHand.map(({ source }) => source));
    const { before, wanted } = expectedLeads(map);
    for (const [source, end] of wanted) {
      // Removes the codes 300 to 309 and compares destinations alone. "410" stays, because it has
      // no destination behind it.
      const is = [...(after.get(source) ?? [])].map((each) => each.replace(/^30\d /, ""));
      const message = `seed ${seed} ${source}\n${exported}\n${other}\n${JSON.stringify(decisions)}\n${plan.csv}\n${plan.deletions}`;
      // Compares the leads with their codes here, because an address that is undecided or split
      // off must not change at all.
      if (end === null || split.has(source)) expect(after.get(source), message).toEqual(before.get(source));
      else if (end === "") expect(is.length === 0 || byHand.has(source), message).toBe(true);
      else if (byHand.has(source)) expect(is, message).toContain(end);
      else expect(new Set(is), message).toEqual(new Set([end]));
      corrected += 1;
    }
  }
  // Makes sure that the loop has compared enough addresses, because it would also pass if the maps
  // came out almost empty.
  expect(corrected).toBeGreaterThan(5_000);
});

/** A line in a file beside the export, and what a server does with it. */
interface ServerLine {
  text: string;
  /** The line's name in messages. */
  name: string;
  /** Undefined if the line leaves the page alone, empty if the page is gone. */
  leads: (page: string) => string | undefined;
  /** The page that the line names, and its destination. */
  rule?: { from: string; to: string };
  /** Whether each page gets its own new address, as with a moved folder. */
  isMove?: (page: string) => boolean;
}

/**
 * Host patterns for the rewrite lines below. Just the first one names a host of the shop, and the
 * second names another domain.
 */
const REWRITE_HOST = ["^www\\.shop\\.example$", "^old\\-shop\\.example$"];

/** Returns a random line, as users, guides and hosting panels write them. */
function serverLine(pick: (below: number) => number, pages: readonly string[]): ServerLine {
  // Chooses between two spellings of a line, and for the rewrite with conditions also whether it
  // concerns the shop at all.
  const isPlain = pick(2) === 0;
  const [from = "", to = ""] = [pages[pick(pages.length)], pages[pick(pages.length)]];
  const single = { name: `/${from} → /${to}`, rule: { from, to } };
  const leadsOne = (page: string) => (page === from ? to : undefined);
  // Redirect also matches everything below its path and appends the rest: with /blog to /b, the
  // page "blog/a" leads to "b/a".
  const leadsBelow = (page: string) =>
    page.startsWith(`${from}/`) ? to + page.slice(from.length) : undefined;
  // The plain lines also match the page "blog" itself, because visitors may open it as "blog/".
  const toNews = (page: string) =>
    page.startsWith("blog/") || (isPlain && page === "blog") ? page.replace("blog", "news") : undefined;
  // Numbers 7 and 8 have no case of their own, so two of nine lines say that a page is gone. Two
  // more are rewrites with conditions.
  switch (pick(9)) {
    case 0:
      return {
        ...single,
        text: isPlain
          ? `Redirect 301 /${from} /${to}`
          : `redirect 301 "/${from}" "https://www.${SITE}/${to}/"`,
        leads: (page) => leadsOne(page) ?? leadsBelow(page),
        // A folder that moves into itself is no real move, because its pages never come to rest:
        // with /blog to /blog/a, "blog/b" leads to "blog/a/b" and then to "blog/a/a/b".
        isMove: (page) => page !== from && !`${to}/`.startsWith(`${from}/`),
      };
    case 1:
      return { ...single, text: `RedirectMatch 301 "^/${from}/?$" "/${to}"`, leads: leadsOne };
    case 2:
      return { ...single, text: `RewriteRule ^/?${from}/?$ /${to} [L,R=301]`, leads: leadsOne };
    case 3:
    case 4: {
      // The plain line accepts the shop's www host or the former domain, joined with "or". The
      // other one keeps just the former domain, so visitors of the shop don't meet it.
      const conditions = isPlain ? REWRITE_HOST : REWRITE_HOST.slice(1);
      const lines = conditions.map(
        (host, at) => `RewriteCond %{HTTP_HOST} ${host}${at === 0 && isPlain ? " [OR]" : ""}`,
      );
      const text = [...lines, `RewriteRule ^${from}\\/?$ "https\\:\\/\\/${SITE}\\/${to}" [R=301,L]`].join(
        "\n",
      );
      // If the path stays the same, the line only changes the host.
      if (!isPlain || from === to) return { text, name: "", leads: () => undefined };
      return { ...single, text, leads: leadsOne };
    }
    case 5:
      return {
        name: isPlain ? "^blog/(.*)$ → /news/$1" : "^/blog/(.+) → /news/$1",
        text: isPlain
          ? "RewriteRule ^blog/(.*)$ /news/$1 [R=301,L]"
          : "RedirectMatch 301 ^/blog/(.+) /news/$1",
        leads: toNews,
        // The rest of the path is carried over, so each page below the folder keeps an address of
        // its own.
        isMove: () => true,
      };
    case 6:
      return {
        name: `^(news|blog)/a → /${to}`,
        text: `RewriteRule ^(news|blog)/a /${to} [NC,R=301]`,
        // The pattern has no end, so it also matches longer paths, and all of them lead to one
        // page. The destination itself is left out, because otherwise it would lead to itself.
        leads: (page) => (/^(news|blog)\/a/.test(page) && page !== to ? to : undefined),
      };
    default:
      return {
        name: `/${from} → 410`,
        text: isPlain ? `Redirect 410 /${from}` : `Redirect gone /${from}`,
        // Empty means gone and undefined means untouched, so callers must compare with undefined
        // instead of testing for a falsy value.
        leads: (page) => (page === from || page.startsWith(`${from}/`) ? "" : undefined),
      };
  }
}

/** Returns the page at the end of a chain of redirects. Null if they form a circle. */
function endOfWay(start: string, next: ReadonlyMap<string, string>): string | null {
  const visited = new Set<string>();
  let at = start;
  // A start without a redirect is its own end. A start that leads into a circle gives null too,
  // even if it isn't part of the circle.
  for (let to = next.get(at); to !== undefined; to = next.get(at)) {
    if (visited.has(at)) return null;
    visited.add(at);
    at = to;
  }
  return at;
}

// Follows visitors through the Apache lines and the corrected plugin. The messages must be
// complete, so that everyone arrives once all are obeyed, and none may be superfluous, so that
// someone gets lost if one is ignored.
it("names each line of other files that keeps visitors from the right page, and no other", () => {
  // Contains a folder, pages below it and a page in another folder, so that lines for whole
  // folders and lines for single pages get in each other's way.
  const pages = ["a", "b", "blog", "blog/a", "blog/b", "news/a"];
  let named = 0;
  for (let seed = 1; seed <= 3_000; seed += 1) {
    const pick = random(seed * 7_919);
    const rows = Array.from({ length: 1 + pick(5) }, () => ({
      from: pages[pick(6)] ?? "a",
      to: pages[pick(6)] ?? "a",
    }));
    const lines = Array.from({ length: pick(4) }, () => serverLine(pick, pages));
    const redirects = rows.map(({ from, to }, index): Redirect => {
      const facts = { matching: "exact", type: "301", status: "active" };
      return { id: `${index + 1}`, sources: [from], destination: `/${to}`, ...facts };
    });
    const text = lines.map((line) => line.text).join("\n");
    const exported = exportOf(redirects);
    const others = [{ name: ".htaccess", text }];
    const files = [{ name: "export.csv", text: exported }, ...others];
    // Answers each reported conflict with a random candidate, so that the choice can contradict
    // the first line or row.
    const decisions = analyseMap({ files, siteUrl: SITE }).conflicts.map(({ source, candidates }) =>
      makeDecision(source, source, candidates[pick(candidates.length)]?.destination ?? "", ""),
    );
    const plan = correctMap({ exported, others, siteUrl: SITE, decisions });
    const message = `seed ${seed}\n${exported}\n${text}\n${JSON.stringify([decisions, plan])}`;

    // Where the user wants each page to lead. The first rule for a page counts, rows of the export
    // go before Apache lines, and rules to the same page are skipped. Decisions come last, because
    // they replace whatever was there.
    const said = new Map<string, string>();
    const rules = [...rows, ...lines.flatMap(({ rule }) => rule ?? [])];
    for (const { from, to } of rules) if (from !== to && !said.has(from)) said.set(from, to);
    for (const { source, destination } of decisions) said.set(source.slice(1), destination.slice(1));
    const starts = new Map(rules.map(({ from }) => [from, endOfWay(from, said)]));
    // A circle has no right end to compare with, so here the plan merely has to report it.
    if ([...starts.values()].includes(null)) {
      expect(plan.circles, message).not.toEqual([]);
      continue;
    }
    // What the plugin does after the import. If several rows have the same source, the last one
    // stays in this map.
    const plugin = new Map(
      importInto(redirects, plan.csv, plan.deletions).map(({ sources: [from = ""], destination }) => [
        from,
        page(destination).slice(1),
      ]),
    );

    /** The message about each line. */
    const notes = new Map<ServerLine, { own?: string; pages: string[] }>();
    for (const note of plan.otherFiles) {
      // Skips lines that already have a message, so two equal lines get theirs one after the other
      // instead of sharing one.
      const line = lines.find(
        (each) => each.name && note.startsWith(`.htaccess: ${each.name},`) && !notes.has(each),
      );
      if (!line) throw new Error(`Nobody wrote this line: ${note}\n${message}`);
      // Reads "should be /b" as the new destination "b" and "should go" as "", which means that
      // the line is to be removed.
      const own = / should (?:be \/(\S+?)|go)(?:,|$)/.exec(note);
      // Reads the pages that a line wrongly catches: "also takes /a, /blog/b along" gives "a" and
      // "blog/b".
      const along = / also takes (.*) along$/.exec(note)?.[1]?.match(/\/[^\s,]+/g) ?? [];
      notes.set(line, { ...(own && { own: own[1] ?? "" }), pages: along.map((each) => each.slice(1)) });
    }
    named += notes.size;
    /** Returns the pages whose visitors don't arrive if the given lines are changed as the messages say. */
    const lost = (changed: ReadonlySet<ServerLine>) => {
      // Finds the next step from a page. The server's lines come first in their order, and the
      // plugin gets a page just if no line takes it.
      const next = (at: string): { to: string; isMove: boolean } | undefined => {
        for (const line of lines) {
          const note = changed.has(line) ? notes.get(line) : undefined;
          // An obeyed message exempts these pages from the line, so the search goes on with the
          // lines below it.
          if (note?.pages.includes(at)) continue;
          const isOwn = note?.own !== undefined && line.name.startsWith(`/${at} `);
          // An empty correction becomes undefined, so the line no longer takes the page that it
          // names. Other pages still follow the line as written.
          const to = isOwn ? note.own || undefined : line.leads(at);
          if (to !== undefined) return { to, isMove: line.isMove?.(at) ?? false };
        }
        const to = plugin.get(at);
        return to === undefined ? undefined : { to, isMove: false };
      };
      return [...starts].filter(([start, end]) => {
        const visited = new Set<string>();
        let isThere = start === end;
        for (let at: string | undefined = start; at !== undefined; ) {
          // A return to the same page is a circle. The limit of 20 is needed as well, because a
          // folder that moves into itself makes the path longer each time and never repeats a
          // page.
          if (visited.has(at) || visited.size > 20) return true;
          visited.add(at);
          const step = next(at);
          // The journey ends where nothing redirects any more. That is right if the visitor has
          // reached the wanted page on the way.
          if (!step) return !isThere;
          // A page that has moved with its folder still counts as the right one.
          if (isThere && (!step.isMove || at === start)) return true;
          isThere ||= step.to === end;
          at = step.to;
          // The wanted page has no rule of its own, so this applies after its folder has moved it
          // onto a page that has one. From there that page's own rule decides, and this start
          // counts as arrived.
          if (isThere && said.has(at) && !visited.has(at)) return false;
        }
        return true;
      });
    };
    const all = new Set(notes.keys());
    // Nobody may get lost if the user follows all messages.
    expect(lost(all), message).toEqual([]);
    for (const line of all) {
      // Follows all messages but one. If everyone still arrived, the missing message would have
      // been needless.
      const others = new Set([...all].filter((each) => each !== line));
      expect(lost(others), `${line.text}\n${message}`).not.toEqual([]);
    }
  }
  expect(named).toBeGreaterThan(1_000);
});

it("writes destinations like the map does, and names what only other files can change", () => {
  const exported = exportOf([
    { id: "1", sources: ["old"], matching: "exact", destination: "/mid", type: "301", status: "active" },
    {
      id: "2",
      sources: ["mid"],
      matching: "exact",
      destination: `https://${SITE}/new/`,
      type: "301",
      status: "",
    },
  ]);
  // Apache takes the first line that matches, so /x leads to /z although the user has chosen /y.
  const others = [{ name: ".htaccess", text: "Redirect 301 /x /z\nRedirect 301 /x /y" }];
  const decisions = [makeDecision("conflicting-source:/x", "/x", "/y", "")];
  const plan = correctMap({ exported, others, siteUrl: SITE, decisions });
  // The chain from old over /mid ends at the second row's destination, which is copied with its
  // host and trailing slash. The second row is right already and doesn't appear.
  expect(plan.csv).toBe(`source,destination,type,id\nold,https://${SITE}/new/,301,1`);
  expect(plan).toMatchObject({ corrected: 1, decided: 0, fixed: 1, deletions: [], byHand: [] });
  expect(plan.otherFiles).toEqual([".htaccess: /x → /z, should be /y"]);
  // Ignores an old backup of the same redirects, because no server applies it.
  const backup = exported.replace("/new/", "/z");
  // The same choice as in the export. The backup says /z, but that must not lead to a message.
  const chosen = [makeDecision("conflicting-source:/mid", "/mid", "/new", "")];
  const beside = {
    exported,
    others: [{ name: "backup.csv", text: backup }],
    siteUrl: SITE,
    decisions: chosen,
  };
  expect(correctMap(beside)).toMatchObject({ decided: 1, otherFiles: [] });
});

/** Lines that a hosting panel writes for a former domain of the shop. */
const FORMER_DOMAIN = String.raw`RewriteCond %{HTTP_HOST} ^old\-shop\.example$ [OR]
RewriteCond %{HTTP_HOST} ^www\.old\-shop\.example$
RewriteRule ^/?$ "https\:\/\/shop.example\/" [R=301,L]
RewriteCond %{HTTP_HOST} ^(www\.)?old-shop\.example$ [NC]
RewriteRule ^shop/sofa$ https://shop.example/sale [R=301,L]`;

/**
 * Changes the scheme or host, or hands the request to index.php, and leaves each path as it is.
 * The doubled backslashes become single ones, because this isn't a raw string like the one above.
 */
const TO_HTTPS = `RewriteCond %{HTTPS} off
RewriteRule ^(.*)$ https://%{HTTP_HOST}%{REQUEST_URI} [L,R=301]
RewriteCond %{HTTP_HOST} !^www\\. [NC]
RewriteRule ^(.*)$ https://www.shop.example/$1 [L,R=301]
RewriteRule ^index\\.php$ - [L]
RewriteCond %{REQUEST_FILENAME} !-f
RewriteRule . /index.php [L]`;

/**
 * Sixty lines for pages that the export doesn't mention, so they must not produce a message.
 */
const DELETED_PAGES = Array.from({ length: 60 }, (_, at) => `Redirect 410 /viagra-${at}.html`).join("\n");

// The export leads /shop/sofa to /sofas, and each case adds Apache lines and the messages expected
// for them. A line is named if it takes /shop/sofa elsewhere or moves visitors on from /sofas to a
// single other page. "/$1s" passes, because "sofa" becomes "/sofas". A rule with "-" and [L]
// shields the page from later rewrites, but not from Redirect, which belongs to another Apache
// module.
it.each([
  ["Redirect 301 /shop /store", ["/shop → /store, also takes /shop/sofa along"]],
  [
    "RewriteRule ^(.*)$ https://new.example/$1 [R=301]",
    ["^(.*)$ → https://new.example/$1, also takes /shop/sofa along"],
  ],
  ["Redirect 301 /shop/sofa /sofas\nRedirect 301 /shop /store", []],
  ["Redirect 301 / https://new.example/", ["/ → https://new.example/, also takes /shop/sofa along"]],
  ["Redirect 301 /shop /range\nRedirect 301 /range/sofa /sofas", []],
  ["RewriteRule ^shop$ /store [R=301]", []],
  ["RewriteRule ^shop/(.*)$ /store/$1 [R=301,L]", ["^shop/(.*)$ → /store/$1, also takes /shop/sofa along"]],
  ["RedirectMatch 301 ^/shop/sofa /sale", ["^/shop/sofa → /sale, also takes /shop/sofa along"]],
  [
    "RewriteRule ^shop/(sofa|couch)/?$ /sale [R=301]",
    ["^shop/(sofa|couch)/?$ → /sale, also takes /shop/sofa along"],
  ],
  ["RewriteRule ^SHOP/s /sale [NC,R=301]", ["^SHOP/s → /sale, also takes /shop/sofa along"]],
  ["RewriteRule ^sofas /sale [R=301]", ["^sofas → /sale, also takes /sofas along"]],
  ["RewriteRule ^(sofas)$ /store/$1 [R=301]", []],
  ["RewriteRule ^shop/(.*)$ /$1s [R=301]", []],
  ["RewriteRule ^shop/ - [L]\nRewriteRule ^(.*)$ https://new.example/$1 [R=301,L]", []],
  ["RewriteRule ^shop/ - [L]\nRedirect 301 /shop /store", ["/shop → /store, also takes /shop/sofa along"]],
  [
    "RewriteCond %{REQUEST_FILENAME} -f\nRewriteRule ^ - [L]\nRewriteRule ^shop/ /sale [R=301]",
    ["^shop/ → /sale, also takes /shop/sofa along"],
  ],
  [FORMER_DOMAIN, []],
  [TO_HTTPS, []],
  [DELETED_PAGES, []],
  [`${DELETED_PAGES}\nRedirect gone /shop/sofa`, ["/shop/sofa → 410, should be /sofas"]],
  ["RewriteCond %{QUERY_STRING} id=1\nRewriteRule ^shop/(.*)$ /store [R=301]", []],
])("names the lines that lead a page of the export elsewhere: %s", (line, expected) => {
  const facts = { id: "1", matching: "exact", destination: "/sofas", type: "301", status: "active" };
  const exported = exportOf([{ ...facts, sources: ["shop/sofa"] }]);
  const files = [
    { name: "export", text: exported },
    { name: ".htaccess", text: line },
  ];
  const { byHand, counts } = analyseMap({ files, siteUrl: SITE });
  expect(byHand.otherFiles).toEqual(expected.map((each) => `.htaccess: ${each}`));
  // Lines that keep the path, such as those to https, must not be mistaken for a redirect to
  // itself.
  expect(counts.loop).toBe(0);
});

it("keeps special characters in the names of pages whose folder has moved", () => {
  // Encoded "%", "?", "#" and "ü". Once decoded, "?" would start a query, "#" a fragment, and a
  // bare "%" would no longer be a valid escape, so the moved address wouldn't equal the one in the
  // export.
  const names = ["100%25-wool", "why%3F", "c%23", "gr%C3%BCn"];
  const facts = { matching: "exact", type: "301", status: "active" };
  const redirects = names.map((name, at): Redirect => {
    return { ...facts, id: `${at}`, sources: [`old/${name}`], destination: `/new/${name}` };
  });
  const files = [
    { name: "export", text: exportOf(redirects) },
    {
      name: ".htaccess",
      text: "RewriteRule ^ https://www.%{HTTP_HOST}%{REQUEST_URI} [R=301]\nRewriteRule ^old/(.*)$ /new/$1 [R=301]",
    },
  ];
  expect(analyseMap({ files, siteUrl: SITE }).byHand.otherFiles).toEqual([]);
});

// Trying each of 8,000 patterns on each of 8,000 pages would take 64 million matches, and the time
// limit makes the test fail if that gets too slow.
it("tries thousands of patterns on thousands of pages within seconds", { timeout: 10_000 }, () => {
  const facts = { matching: "exact", type: "301", status: "active" };
  const redirects = Array.from({ length: 8_000 }, (_, at): Redirect => {
    return { ...facts, id: `${at}`, sources: [`shop/page-${at}.html`], destination: `/new/${at}` };
  });
  // Don't escape the dot, because most users don't do that either.
  const lines = redirects.map(
    ({ sources, destination }) => `RewriteRule ^${sources}$ ${destination} [R=301]`,
  );
  // Reversing puts the added line first, so it catches page-7999.html before that page's own line:
  // its pattern has no end and matches the beginning ".htm". The other lines agree with the export
  // and need no message.
  const text = [...lines, "RewriteRule ^shop/page-7999.htm /sale [R=301]"].toReversed().join("\n");
  const files = [
    { name: "export", text: exportOf(redirects) },
    { name: ".htaccess", text },
  ];
  expect(analyseMap({ files, siteUrl: SITE }).byHand.otherFiles).toEqual([
    ".htaccess: ^shop/page-7999.htm → /sale, also takes /shop/page-7999.html along",
  ]);
});

// The answer tells whether the lines could be judged, not whether they do harm. A line that
// touches no page of the export still counts as judged, while one unreadable line or one that
// depends on the request makes the answer false.
it.each([
  ["to https and www", TO_HTTPS, true],
  ["a folder that nobody asks for", "RewriteRule ^blog/(.*)$ /news/$1 [R=301]", true],
  [
    "a condition that only the request meets",
    "RewriteCond %{QUERY_STRING} id=1\nRewriteRule ^shop /x [R=301]",
    false,
  ],
  ["a pattern that only Apache can read", "RedirectMatch 301 ^/[[:alpha:]]+$ /x", false],
  ["a pattern for all other pages", "RewriteRule !^blog/ /x [R=301]", false],
  ["an umlaut in bytes", String.raw`RewriteRule ^m\xc3\xb6bel/ /x [R=301]`, false],
  ["a map of the server's own", `RewriteRule (.*) \${lower:$1} [R=301]`, false],
  ["a line that nobody could read", "Redirect 301 /a", false],
])("reports whether all lines beside an export could be checked: %s", (_, text, expected) => {
  const facts = { id: "1", matching: "exact", destination: "/sofas", type: "301", status: "active" };
  const files = [
    { name: "export", text: exportOf([{ ...facts, sources: ["shop/sofa"] }]) },
    { name: ".htaccess", text },
  ];
  expect(analyseMap({ files, siteUrl: SITE }).areLinesJudged).toBe(expected);
});

// Each case gives the user's choice for /x, the redirects as "source destination" pairs, and the
// pairs that should differ afterwards. An empty choice means that no decision is made.
it.each([
  ["a partner's page is none of the site's", "", "/partner https://partner.example/shop, /shop /store", ""],
  ["a typed path is a page of the site", "/", "/partner https://partner.example/, /x /a, /x /b", "/x /"],
  ["a choice holds once the site is named", `https://${SITE}/b`, `/x /a, /x https://${SITE}/b`, "/x /b"],
])("recognizes which pages belong to the site: %s", (_, choice, lines, changed) => {
  const toRules = (text: string) => text.split(", ").map((line) => line.split(" "));
  const redirects = toRules(lines).map(([source = "", destination = ""], index): Redirect => {
    return { id: `${index}`, sources: [source], matching: "exact", destination, type: "301", status: "" };
  });
  const isTyped = choice === "/";
  const decisions = choice ? [makeDecision("x", "/x", choice, "", "redirect", isTyped)] : [];
  // Names the site just in the last case, so the others show what is recognized without a site
  // address.
  const site = choice && !isTyped ? { siteUrl: SITE } : {};
  const plan = correctMap({ exported: exportOf(redirects), decisions, ...site });
  // Later pairs replace earlier ones with the same source, so the changed pairs win over the
  // original lines.
  const wanted = new Map(
    toRules(lines)
      .concat(changed ? toRules(changed) : [])
      .map(([from, to]) => [from, to]),
  );
  const after = [...leads(importInto(redirects, plan.csv, plan.deletions))];
  // Joins all leads of a source, so a conflict that remains would show up as two destinations and
  // fail.
  expect(new Map(after.map(([from, ends]) => [from, [...ends].join(" ")]))).toEqual(
    new Map([...wanted].map(([from, to]) => [from, `301 ${to}`])),
  );
});
