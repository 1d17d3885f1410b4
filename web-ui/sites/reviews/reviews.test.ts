/*
 * Checks the rules behind the inbox and the review links as plain functions, without drawing any
 * component. Most cases share the four requests in `requests`, two on designs and two on live
 * sites, and the names in `names`. Helpers build the test data through the schemas, so each case
 * states only the fields that matter to it.
 */
import { describe, expect, it } from "vitest";
import { type ReviewComment, reviewCommentSchema } from "../../../common/reviews/comment.js";
import { reviewSiteSchema } from "../../../common/reviews/site.js";
import {
  closingSummary,
  FIRST_FILTER,
  filterRequests,
  firstRequests,
  groupRequests,
  type InboxFilter,
  mergingSummary,
  originOf,
  pageLabelOf,
  stillSelected,
} from "./inbox-rules.js";
import { groupByWebsite, groupRequestsOnSite, projectNameOf } from "./site-rules.js";

/**
 * Fields in `more` replace the defaults given here, and the schema fills in the rest.
 */
const request = (id: string, more: object = {}): ReviewComment =>
  reviewCommentSchema.parse({ id, status: "active", project_slug: "shop", design_card_id: "d1", ...more });

/**
 * Site "s2" is left out on purpose, so that the tests cover the fallback name "Live site".
 */
const names = { sites: new Map([["s1", "Bakery"]]), clients: new Map([["acme", "Acme & Sons"]]) };
/**
 * Kept apart from the list, because the grouping test copies it under another ID to get two
 * requests on one page.
 */
const first = request("a", {
  ...{ client_slug: "acme", page_url: "https://a.test/shop/", body: "Blue", version: 2 },
});
/**
 * "c" and "d" have the same page address but belong to different sites, so they must end up in
 * different groups.
 */
const requests = [
  first,
  request("b", { client_slug: "acme", page_url: "https://a.test/", author_name: "Anna" }),
  request("c", {
    ...{ design_card_id: "site:s1", page_url: "https://b.test/", reply_count: 1 },
    loc_element_text: "Our bread",
  }),
  request("d", { design_card_id: "site:s2", project_slug: "cafe", page_url: "https://b.test/" }),
];

describe("requests", () => {
  const idsOf = (filter: Partial<InboxFilter>) =>
    filterRequests(requests, { ...FIRST_FILTER, ...filter }, names).requests.map(({ id }) => id);

  // "shop" finds only "c": "a" and "b" are in that project too, but their own client "acme" takes
  // precedence. The search ignores case and outer spaces, and also looks at authors, site names
  // and client names.
  it.each<[Partial<InboxFilter>, string[]]>([
    [{ source: "site" }, ["c", "d"]],
    [{ source: "design", page: "https://a.test/" }, ["b"]],
    [{ client: "shop" }, ["c"]],
    [{ search: " ANNA " }, ["b"]],
    [{ search: "bakery" }, ["c"]],
    [{ search: "& sons" }, ["a", "b"]],
  ])("are filtered by %j", (filter, ids) => {
    expect(idsOf(filter)).toEqual(ids);
  });

  it("offer only clients and pages that the other filters leave", () => {
    // The client filter doesn't narrow the list of clients, or the user couldn't switch to another
    // one. It does narrow the pages, to the two of "acme".
    const { clients, pages } = filterRequests(requests, { ...FIRST_FILTER, client: "acme" }, names);
    expect(clients.map(({ label }) => label)).toEqual(["Acme & Sons", "Bakery", "Live site"]);
    expect(pages.map(({ label }) => label)).toEqual(["Acme & Sons · /", "Acme & Sons · shop"]);
  });

  it("are grouped by client and page, and only drawn up to a limit", () => {
    // "e" comes last in the list, but joins the group of "a" because client and page are the same.
    const groups = groupRequests([...requests, { ...first, id: "e" }], FIRST_FILTER, names);
    expect(groups.map(({ title, requests }) => [title, requests.length])).toEqual([
      ["Acme & Sons · shop", 2],
      ["Acme & Sons · /", 1],
      ["Bakery · /", 1],
      ["Live site · /", 1],
    ]);
    // The first two groups use up the limit, 2 + 1 = 3, so the other two are left out entirely.
    expect(firstRequests(groups, 3).map(({ drawn }) => drawn)).toEqual([2, 1]);
    // Once a client is chosen, the title no longer repeats its name.
    expect(groupRequests(requests.slice(0, 1), { client: "acme" }, names)[0]?.title).toBe("shop");
  });

  it("show where they were made", () => {
    expect(
      requests.map((one, index) => originOf(one, ["acme", "acme", "Bakery", "Live site"][index] ?? "")),
    ).toEqual(["acme · v2", "acme · v0", 'Bakery · Live site · 1 reply · on "Our bread"', "Live site"]);
  });

  // The query doesn't count as part of the path, even if it contains a slash, and the address
  // needs no scheme.
  it.each([
    [undefined, "General"],
    ["https://a.test/a/b/?q=1", "b"],
    ["https://a.test", "/"],
    ["home/start?x/y", "start"],
    ["#", "General"],
  ])("on the page %s have the label %s", (url, label) => {
    expect(pageLabelOf(url)).toBe(label);
  });

  // "b" was active before and is now resolved, so it is dropped. In the second check it was
  // already resolved before, so it stays selected.
  it("are no longer selected if they are gone or a colleague has closed them", () => {
    const closed = request("b", { status: "resolved" });
    const before = [...requests, closed];
    const selected = new Set(["a", "b", "c", "gone"]);
    expect([...stillSelected(selected, before, [request("a"), closed, request("c")])]).toEqual(["a", "c"]);
    expect([...stillSelected(new Set(["b"]), [closed], [closed])]).toEqual(["b"]);
  });
});

it("summarizes the result of closing several requests", () => {
  // If nothing was closed, the text gives the reason. Otherwise it names the failed IDs, at most
  // three of them.
  const failures = ["1", "2", "3", "4"].map((id) => ({ id, sentence: "Busy" }));
  expect([
    closingSummary(1, []).text,
    closingSummary(0, failures).text,
    closingSummary(4, failures.slice(2, 3)).text,
    closingSummary(1, failures).text,
  ]).toEqual([
    "Closed 1 comment.",
    "Could not close any of them: Busy",
    "Closed 4, but 1 could not be closed (3). They are still open.",
    "Closed 1, but 4 could not be closed (1, 2, 3…). They are still open.",
  ]);
  const [made, known] = [{ deduped: false }, { deduped: true }];
  expect([[made, made, known], [known], []].map(mergingSummary)).toEqual([
    "2 tasks created · 1 already existed",
    "1 already existed",
    "Done",
  ]);
});

it("groups review links by the website that they belong to", () => {
  const site = (id: string, target_host: string) => ({
    ...reviewSiteSchema.parse({ id, target_host, enabled: 1 }),
    link: "",
  });
  const websites = [
    { id: "w1", name: "Shop", liveUrl: "https://WWW.shop.test/x" },
    { id: "w2", name: "None", liveUrl: "no address" },
  ];
  const groups = groupByWebsite([site("1", "other.test"), site("2", "shop.test"), site("3", "")], websites);
  expect(groups.map(({ label, sites }) => [label, sites.map(({ id }) => id)])).toEqual([
    ["Shop", ["2"]],
    ["Not linked to a site", ["1", "3"]],
  ]);
  // If every link has a website, there is no empty group for the others.
  expect(groupByWebsite([site("2", "shop.test")], websites)).toHaveLength(1);
});

it.each([
  ["shop.example", "shop"],
  [" HTTPS://www.shop.example/a ", "shop"],
  ["https://Bäckerei-Müller.example:8080", "bäckerei-müller"],
  ["", ""],
  ["a b", ""],
])("for the address %j, proposes the project name %j", (address, name) => {
  expect(projectNameOf(address)).toBe(name);
});

// The input is ordered from old to new. "lost" doesn't show up at all, because its root isn't in
// the list.
it("shows a site's requests newest first, each with its replies", () => {
  const threads = groupRequestsOnSite([
    request("a"),
    request("r", { thread_root_id: "a" }),
    request("b"),
    request("lost", { thread_root_id: "gone" }),
  ]);
  expect(threads.map(({ root, replies }) => [root.id, ...replies.map(({ id }) => id)])).toEqual([
    ["b"],
    ["a", "r"],
  ]);
});
