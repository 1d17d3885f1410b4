import { expect, it } from "vitest";
import { csvText, parseCsv } from "../../../../common/csv.js";
import { analyseMap } from "./analyse.js";
import { correctMap, markDeletions } from "./correct-map.js";
import { makeDecision, type RedirectDecision } from "./decisions.js";
import { exactDestination, normaliseDestination } from "./normalise-url.js";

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

const exportOf = (redirects: readonly Redirect[]) =>
  csvText([
    HEADERS,
    ...redirects.flatMap(({ id, sources, matching, destination, type, status }) =>
      sources.map((source) => [id, source, matching, destination, type, "", status, ""]),
    ),
  ]);

/** As the script that ships with the app does it, and then the plugin. */
function importInto(
  redirects: readonly Redirect[],
  correctionsCsv: string,
  deletions: readonly string[],
): Redirect[] {
  const merged = parseCsv(exportOf(redirects));
  for (const { id, destination = "", type = "" } of parseCsv(correctionsCsv).rows) {
    if (id) for (const row of merged.rows) if (row.id === id) Object.assign(row, { destination, type });
  }
  const updated = csvText([HEADERS, ...merged.rows.map((row) => HEADERS.map((name) => row[name] ?? ""))]);
  const { rows } = parseCsv(markDeletions(updated, deletions).text);
  const byId = new Map(redirects.map((redirect) => [redirect.id, { ...redirect }]));
  for (const { id = "", destination = "", type = "" } of rows) {
    const redirect = byId.get(id);
    if (destination === "DELETE") byId.delete(id);
    else if (redirect) Object.assign(redirect, { destination, type });
  }
  return [...byId.values()];
}

const page = (path: string) => `/${path.replace(/^https?:\/\/[^/]+/, "").replace(/^\/|\/$/g, "")}`;
const pageOf = (destination: string) => normaliseDestination(destination, SITE);
type Lead = Map<string, Set<string>>;

/** Where each address may lead, as "code destination". */
function leads(redirects: readonly Redirect[]): Lead {
  const all: Lead = new Map();
  for (const { sources, matching, destination, type, status } of redirects) {
    if (matching !== "exact" || status === "inactive") continue;
    const end = type === "410" ? "410" : `${type} ${exactDestination(destination, SITE)}`;
    for (const source of sources) all.set(page(source), (all.get(page(source)) ?? new Set()).add(end));
  }
  return all;
}

function random(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fff_ffff;
    return Math.floor((state / 0x8000_0000) * below);
  };
}

function randomMap(pick: (below: number) => number) {
  const paths = ["a", "b", "c", "d", "A", "e"];
  const spelled = [
    (p: string) => `/${p}`,
    (p: string) => `/${p}/`,
    (p: string) => `https://www.${SITE}/${p}/`,
  ];
  const marks = ["", "", "", "?utm_source=flyer", "?utm_source=mail", "#faq", "?size=2&ref=a#top"];
  const source = () => `${pick(3) === 0 ? "/" : ""}${paths[pick(6)]}${pick(3) === 0 ? "/" : ""}`;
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

/** What the map should do, worked out address by address. Null: nobody has decided. "": nothing. */
function expectedLeads({ redirects, decisions, other }: ReturnType<typeof randomMap>) {
  const before = leads(redirects);
  const [, from, to] = /301 (\S+) (\S+)/.exec(other) ?? [];
  const direct = new Map<string, string | null>();
  for (const source of new Set([...before.keys(), ...(from ? [from] : [])])) {
    const ends = [...(before.get(source) ?? []), ...(source === from ? [`301 ${to}`] : [])];
    const decision = decisions.find((each) => each.source === source);
    const exact = ends.map((end) => end.replace(/^\d+ ?/, ""));
    const places = new Set(exact.map(pageOf));
    if (decision?.action === "delete") direct.set(source, "");
    else if (decision?.action === "gone") direct.set(source, "410");
    else if (decision) direct.set(source, exactDestination(decision.destination, SITE));
    else if (places.size > 1) direct.set(source, null);
    else direct.set(source, ends[0] === "410" ? "410" : (exact[0] ?? ""));
  }
  const follow = (source: string): string | null => {
    const end = direct.get(source) ?? null;
    if (!end || end === "410") return end;
    if (pageOf(end) === source) return "";
    const seen = new Set([source, pageOf(end)]);
    let last = end;
    for (let next = direct.get(pageOf(last)); next && next !== "410"; next = direct.get(pageOf(last))) {
      const place = pageOf(next);
      // One that leads to itself is dropped, and one that leads into a circle stays.
      if (place === pageOf(last)) break;
      if (seen.has(place)) return end;
      seen.add(place);
      last = next;
    }
    return last;
  };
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
    const split = new Set(
      parseCsv(plan.csv).rows.flatMap(({ id, source = "" }) => (id ? [] : [`/${source}`])),
    );
    const byHand = new Set(plan.byHand.map(({ source }) => source));
    const { before, wanted } = expectedLeads(map);
    for (const [source, end] of wanted) {
      const is = [...(after.get(source) ?? [])].map((each) => each.replace(/^30\d /, ""));
      const message = `seed ${seed} ${source}\n${exported}\n${other}\n${JSON.stringify(decisions)}\n${plan.csv}\n${plan.deletions}`;
      if (end === null || split.has(source)) expect(after.get(source), message).toEqual(before.get(source));
      else if (end === "") expect(is.length === 0 || byHand.has(source), message).toBe(true);
      else if (byHand.has(source)) expect(is, message).toContain(end);
      else expect(new Set(is), message).toEqual(new Set([end]));
      corrected += 1;
    }
  }
  expect(corrected).toBeGreaterThan(5_000);
});

/** A redirect as people, guides and hosting panels write it. */
const DIRECTIVES: readonly ((from: string, to: string) => string)[] = [
  (from, to) => `Redirect 301 /${from} /${to}`,
  (from, to) => `redirect 301 "/${from}" "https://www.${SITE}/${to}/"`,
  (from, to) => `RedirectMatch 301 "^/${from}/?$" "/${to}"`,
  (from, to) => `RewriteRule ^/?${from}/?$ /${to} [L,R=301]`,
  (from, to) =>
    `RewriteCond %{HTTP_HOST} ^www\\.${SITE}$\nRewriteRule ^${from}\\/?$ "https\\:\\/\\/${SITE}\\/${to}" [R=301,L]`,
];

/** Where a visitor ends; null for one who is sent in a circle. */
function endOfWay(start: string, next: (page: string) => string | undefined): string | null {
  const visited = new Set([start]);
  let at = start;
  for (let to = next(at); to !== undefined; to = next(at)) {
    if (visited.has(to)) return null;
    visited.add(to);
    at = to;
  }
  return at;
}

it("brings each visitor where the decided map says, once the lines are changed that it names", () => {
  const pages = ["a", "b", "c", "d", "e", "f"];
  let named = 0;
  for (let seed = 1; seed <= 2_000; seed += 1) {
    const pick = random(seed * 7_919);
    const rules = (count: number) =>
      Array.from({ length: count }, () => ({ from: pages[pick(6)] ?? "a", to: pages[pick(6)] ?? "a" }));
    const [rows, lines] = [rules(1 + pick(6)), rules(pick(4))];
    const redirects = rows.map(({ from, to }, index): Redirect => {
      const facts = { matching: "exact", type: "301", status: "active" };
      return { id: `${index + 1}`, sources: [from], destination: `/${to}`, ...facts };
    });
    const text = lines.map(({ from, to }) => DIRECTIVES[pick(DIRECTIVES.length)]?.(from, to)).join("\n");
    const exported = exportOf(redirects);
    const others = [{ name: ".htaccess", text }];
    const files = [{ name: "export.csv", text: exported }, ...others];
    const decisions = analyseMap({ files, siteUrl: SITE }).conflicts.map(({ source, candidates }) =>
      makeDecision(source, source, candidates[pick(candidates.length)]?.destination ?? "", ""),
    );
    const plan = correctMap({ exported, others, siteUrl: SITE, decisions });
    named += plan.otherFiles.length;

    const said = new Map<string, string>();
    for (const { from, to } of [...rows, ...lines]) if (from !== to && !said.has(from)) said.set(from, to);
    for (const { source, destination } of decisions) said.set(source.slice(1), destination.slice(1));
    const server = new Map(lines.toReversed().map(({ from, to }) => [from, to]));
    for (const line of plan.otherFiles) {
      const [, from = "", to] = /: \/(.) .*, should (?:be \/(.)|go)$/.exec(line) ?? [];
      if (to) server.set(from, to);
      else server.delete(from);
    }
    const plugin = new Map(
      importInto(redirects, plan.csv, plan.deletions).map(({ sources: [from = ""], destination }) => [
        from,
        page(destination).slice(1),
      ]),
    );
    for (const start of pages) {
      const end = endOfWay(start, (at) => said.get(at));
      const message = `seed ${seed} /${start}\n${exported}\n${text}\n${JSON.stringify([decisions, plan])}`;
      if (end === null) expect(plan.circles, message).not.toEqual([]);
      else
        expect(
          endOfWay(start, (at) => server.get(at) ?? plugin.get(at)),
          message,
        ).toBe(end);
    }
  }
  expect(named).toBeGreaterThan(500);
});

it("writes a destination as the map does, and names what only other files can change", () => {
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
  const others = [{ name: ".htaccess", text: "Redirect 301 /x /y\nRedirect 301 /x /z" }];
  const decisions = [makeDecision("conflicting-source:/x", "/x", "/y", "")];
  const plan = correctMap({ exported, others, siteUrl: SITE, decisions });
  expect(plan.csv).toBe(`source,destination,type,id\nold,https://${SITE}/new/,301,1`);
  expect(plan).toMatchObject({ corrected: 1, decided: 0, fixed: 1, deletions: [], byHand: [] });
  expect(plan.otherFiles).toEqual([".htaccess: /x → /z, should be /y"]);
});

it.each([
  ["Redirect 301 /shop /store", [".htaccess: /shop → /store, also takes /shop/sofa along"]],
  ["Redirect 301 /shop/sofa /sofas\nRedirect 301 /shop /store", []],
  [
    "Redirect 301 / https://new.example/",
    [".htaccess: / → https://new.example/, also takes /shop/sofa along"],
  ],
  ["Redirect 301 /shop /range\nRedirect 301 /range/sofa /sofas", []],
  ["RewriteRule ^shop$ /store [R=301]", []],
])("names a line that takes pages of the export along: %s", (text, expected) => {
  const facts = { id: "1", matching: "exact", destination: "/sofas", type: "301", status: "active" };
  const exported = exportOf([{ ...facts, sources: ["shop/sofa"] }]);
  const plan = correctMap({ exported, others: [{ name: ".htaccess", text }], siteUrl: SITE, decisions: [] });
  expect(plan.otherFiles).toEqual(expected);
});

it.each([
  ["a partner's page is none of the site's", "", "/partner https://partner.example/shop, /shop /store", ""],
  ["a typed path is a page of the site", "/", "/partner https://partner.example/, /x /a, /x /b", "/x /"],
  ["a choice holds once the site is named", `https://${SITE}/b`, `/x /a, /x https://${SITE}/b`, "/x /b"],
])("knows whose pages a map names: %s", (_, choice, lines, changed) => {
  const toRules = (text: string) => text.split(", ").map((line) => line.split(" "));
  const redirects = toRules(lines).map(([source = "", destination = ""], index): Redirect => {
    return { id: `${index}`, sources: [source], matching: "exact", destination, type: "301", status: "" };
  });
  const isTyped = choice === "/";
  const decisions = choice ? [makeDecision("x", "/x", choice, "", "redirect", isTyped)] : [];
  const site = choice && !isTyped ? { siteUrl: SITE } : {};
  const plan = correctMap({ exported: exportOf(redirects), decisions, ...site });
  const wanted = new Map(
    toRules(lines)
      .concat(changed ? toRules(changed) : [])
      .map(([from, to]) => [from, to]),
  );
  const after = [...leads(importInto(redirects, plan.csv, plan.deletions))];
  expect(new Map(after.map(([from, ends]) => [from, [...ends].join(" ")]))).toEqual(
    new Map([...wanted].map(([from, to]) => [from, `301 ${to}`])),
  );
});
