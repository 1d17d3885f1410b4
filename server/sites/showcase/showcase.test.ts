/*
 * Checks the gallery of published previews from plain functions up to several machines that share
 * one gallery. The first groups pass made-up histories to functions that map addresses, merge, and
 * render. The later tests work with two copies of the history: this machine's own file, and
 * `showcase/history.json` on a test host. A test plays a colleague by overwriting one of these
 * copies between two calls, then looks at the lists, the uploaded JSON or the page. The steps of
 * such a test build on each other, so their order matters.
 */
import { readFile, writeFile } from "node:fs/promises";
import { describe, expect, it, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { openDesignHost, openSandbox } from "../../../test/bench/index.js";
import { loadOrgConnections } from "../../store/cloud/org-connections.js";
import { getPublishHistoryPath, getShowcaseAliasesPath, getShowcaseHiddenPath } from "../../store/paths.js";
import { openPublishing } from "../publish/publishing.fixture.js";
import { clientSlugOfPreviewUrl, nextShowcaseVersion, showcaseClientOf } from "./clients.js";
import { relativeTime, renderPreviewsGallery } from "./gallery.js";
import { changeShowcaseHistory, readShowcaseHistory, removalKey } from "./history.js";
import {
  emptyHistory,
  mergeShowcaseHistory,
  readHistory,
  type ShowcaseHistory,
  type ShowcasePublish,
} from "./history-rules.js";
import {
  addShowcaseAliases,
  addToShowcase,
  keepGallery,
  listDnas,
  listShowcaseSlugs,
  rebuildShowcase,
  removeFromShowcase,
  setShowcaseClientHidden,
  withPublish,
} from "./showcase.js";
import { thumbnailKey } from "./thumbnail.js";

/**
 * The fields in `more` are spread last and win over the defaults. Entries with the same `url` are
 * merged into one, so a test that needs several entries in a merged list must give each its own
 * address. The default date lies in the past, which lets a removal made during a test count as
 * newer.
 */
const publish = (more: Partial<ShowcasePublish> = {}): ShowcasePublish => ({
  ...{ url: "https://x.test/acme/v1/", projectSlug: "acme", projectName: "Acme", version: 1 },
  ...{ publishedAt: "2024-01-01T00:00:00.000Z", type: "dna" as const },
  ...more,
});
/**
 * Writes to this machine's own file and uploads nothing, unlike `rebuildShowcase`. Tests use it to
 * set up what the machine knows before the shared copy comes into play.
 */
const noteShowcaseEntry = (entry: ShowcasePublish) =>
  changeShowcaseHistory((history) => withPublish(history, entry));
const historyOf = (...publishes: ShowcasePublish[]): ShowcaseHistory => ({ ...emptyHistory(), publishes });
const look = { title: "Our designs", aliases: {}, hidden: new Set<string>() };

describe("addresses", () => {
  // Covers both forms of address: the client as a part of the host's name, in any case, and the
  // client as the folder before the version. "version" starts with a "v" but has no number after
  // it, so it must not pass for one.
  it.each([
    ["https://v3.Blue-Harbor.pages.dev/x", "blue-harbor"],
    ["https://x.test/acme/v12/about/", "acme"],
    ["https://x.test/acme/v12?x", "acme"],
    ["https://x.test/acme/version", null],
    ["ftp://x.test/acme/v1/", null],
  ])("finds the client in %s", (url, slug) => {
    expect(clientSlugOfPreviewUrl(url)).toBe(slug);
  });

  it("lists older ones under the project of their host", () => {
    const url = "https://v3.blue-harbor.pages.dev";
    // Project "x" doesn't match the host's "blue-harbor", so its name can't be used and the name
    // is formed from the slug. In the next check the project's slug matches except for its case,
    // and the project's own name "BH" is kept.
    expect(showcaseClientOf({ url, projectSlug: "x", projectName: "X" })).toEqual({
      ...{ slug: "blue-harbor", name: "Blue Harbor" },
    });
    expect(showcaseClientOf({ url, projectSlug: "Blue-Harbor", projectName: "BH" }).name).toBe("BH");
  });

  it.each([
    ["Acme..Dental!", "acme.dental-"],
    ["---", "design"],
  ])("names the thumbnail of %s", (slug, name) => {
    expect(thumbnailKey(slug, 3)).toBe(`showcase-thumbnails/${name}/v3.jpg`);
  });
});

describe("mergeShowcaseHistory", () => {
  it("prefers entries with a thumbnail, then newer ones, and keeps the newest 500", () => {
    // Both entries have the same address, so just one survives. The pictured one is four years
    // older, which shows that the thumbnail is compared before the date.
    const pictured = publish({ thumbnailUrl: "https://x.test/a.jpg", publishedAt: "2020-01-01" });
    expect(mergeShowcaseHistory(historyOf(publish()), historyOf(pictured)).publishes).toEqual([pictured]);
    // The dates run from "10000" to "10500". They are compared as strings, which gives the numeric
    // order here because they all have five digits. With 501 entries, the limit cuts off "10000",
    // and "10500" comes first.
    const many = Array.from({ length: 501 }, (_, index) =>
      publish({ url: `https://x.test/${index}`, publishedAt: String(10_000 + index) }),
    );
    const { publishes } = mergeShowcaseHistory(historyOf(...many), emptyHistory());
    expect(publishes).toHaveLength(500);
    expect(publishes[0]?.publishedAt).toBe("10500");
  });

  it("uses the newer of two settings", () => {
    // Any strings work as times, because the merge just compares them. The remote "2" replaces the
    // local "1", but not the local "3".
    const said = (value: boolean, at: string) => ({ ...emptyHistory(), hidden: { acme: { value, at } } });
    expect(mergeShowcaseHistory(said(true, "1"), said(false, "2")).hidden?.acme?.value).toBe(false);
    expect(mergeShowcaseHistory(said(true, "3"), said(false, "2")).hidden?.acme?.value).toBe(true);
  });

  it("reads the valid entries of a shared history", () => {
    // One bad part must not cost the rest: the entry with a numeric address and the `null` are
    // dropped, and `hidden` falls back to an empty record. Without a list of publishes, though,
    // the value isn't a history at all.
    expect(readHistory({ publishes: [publish(), { url: 5 }, null], hidden: "x" })?.publishes).toHaveLength(1);
    expect(readHistory({ publishes: {} })).toBeNull();
  });

  it("continues after the highest version of a client", () => {
    const known = historyOf(
      publish({ version: 2 }),
      publish({ version: 7 }),
      publish({ projectSlug: "b", version: 9 }),
    );
    // "Acme" finds the slug "acme", whose highest version is 7, so 8 is next. The 9 belongs to
    // another client and doesn't count. A list may be null, which is also what
    // `fetchSharedHistory` returns when it has nothing.
    expect(nextShowcaseVersion("Acme", [known, null])).toBe(8);
    expect(nextShowcaseVersion("new", [known])).toBe(1);
  });
});

describe("renderPreviewsGallery", () => {
  it("escapes texts from users, and links only to websites", () => {
    // Tries to end a script, to open a tag, and to leave an attribute with either kind of quote.
    const evil = `</script><img src=x onerror=alert(1)>"'`;
    const page = renderPreviewsGallery(
      historyOf(
        publish({ cardTitle: evil, author: evil, projectName: evil, geoGrade: evil, thumbnailUrl: "data:x" }),
        publish({ url: "javascript:alert(1)", projectSlug: evil }),
      ),
      { ...look, title: evil, reviewBaseUrl: "https://review.test/" },
    );
    expect(page).not.toContain("<img");
    expect(page).not.toContain("javascript:");
    // The page has two script elements of its own. A third closing tag would have to come from the
    // text above.
    expect(page.match(/<\/script>/g)).toHaveLength(2);
    expect(page).toContain('href="https://review.test/acme/v1"');
  });

  it("counts only what is shown, but offers the authors of hidden clients as a filter", () => {
    const history = historyOf(
      publish({ author: "Ann" }),
      publish({ url: "https://x.test/bolt/v1/", projectSlug: "bolt", projectName: "Bolt", author: "Bob" }),
    );
    const page = renderPreviewsGallery(history, { ...look, hidden: new Set(["bolt"]) });
    // The "<" right after "revision" makes sure that the singular is used, since "1 revisions"
    // would otherwise match too.
    expect(page).toContain("1 client · 1 revision<");
    expect(page).not.toContain("Bolt");
    expect(page).toContain(">Bob</option>");
    expect(renderPreviewsGallery(emptyHistory(), look)).toContain("0 clients · 0 revisions");
  });

  // Ages are rounded down, so 90 seconds are "1m ago". A time nine days back is shown as a date,
  // and a text that isn't a time is shown as it is.
  it.each([
    ["2024-03-05T12:00:00Z", "0s ago"],
    ["2024-03-05T11:58:30Z", "1m ago"],
    ["2024-03-05T01:00:00Z", "11h ago"],
    ["2024-02-25T12:00:00Z", "Feb 25"],
    ["soon", "soon"],
  ])("shows the age of %s", (time, age) => {
    expect(relativeTime(time, new Date("2024-03-05T12:00:00Z"))).toBe(age);
  });
});

describe("the history", () => {
  it("reads a damaged file as empty, and never replaces it", async () => {
    openSandbox({ apply: true });
    // An unfinished object is not valid JSON. Reading may treat it as empty, but a write based on
    // that would lose whatever could still be repaired by hand.
    await writeFile(getPublishHistoryPath(), "{");
    expect(await readShowcaseHistory()).toEqual(emptyHistory());
    await expect(noteShowcaseEntry(publish())).rejects.toThrow("refusing to overwrite it");
    expect(await readFile(getPublishHistoryPath(), "utf8")).toBe("{");
  });

  it("takes over names and hidden clients from older files", async () => {
    openSandbox({ apply: true });
    const alone = { config: defaultConfig() };
    const clients = () => listShowcaseSlugs(alone);
    await writeFile(getShowcaseAliasesPath(), JSON.stringify({ "acme-old": "Acme" }));
    // The 5 isn't a string and is left out. The older file lists "acme", the lowercase form of the
    // name "Acme", not the slug "acme-old".
    await writeFile(getShowcaseHiddenPath(), JSON.stringify(["acme", 5]));
    await noteShowcaseEntry(publish({ projectSlug: "acme-old", projectName: "Acme (old)" }));
    const row = { slug: "acme-old", name: "Acme (old)", canonical: "Acme", key: "acme" };
    expect(await clients()).toEqual([{ ...row, hidden: true }]);
    // The older file still says that "acme" is hidden. The new setting is stored in the history,
    // whose entries are spread over those from the older files, so it wins.
    await setShowcaseClientHidden(" Acme ", false);
    expect(await clients()).toEqual([{ ...row, hidden: false }]);
    await addShowcaseAliases({ "acme-old": " Acme Inc ", bolt: " " });
    expect(await listDnas(alone)).toMatchObject([{ slug: "acme inc", name: "Acme Inc", version: 1 }]);
    // `began` is the name that the user saw when starting to rename. The client is called "Acme
    // Inc" by now, so a change that began at "Acme" is refused, and the error names the field.
    const rename = (name: string, began: string) =>
      addShowcaseAliases({ "acme-old": name }, { "acme-old": began });
    await expect(rename("Bolt", "Acme")).rejects.toMatchObject({ cause: { fields: ["acme-old"] } });
    await setShowcaseClientHidden("acme inc", true);
    await rename("Bolt", "Acme Inc");
    // Hidden clients are stored by the key of their name, so the setting made for "acme inc" has
    // to be carried over to the new name, or renaming would show the client again.
    expect(await clients()).toMatchObject([{ canonical: "Bolt", hidden: true }]);
  });
});

it("replaces nothing while the team's gallery can't be read, and adds this machine's change with the next one", async () => {
  const { ctx, host } = await openPublishing();
  const url = (client: string) => `${host.url}/${client}/v1/`;
  host.files.set(
    "showcase/history.json",
    Buffer.from(
      JSON.stringify({
        ...historyOf(publish({ url: url("theirs"), projectSlug: "theirs" })),
        hidden: { secret: { value: true, at: "2024-01-01" } },
      }),
    ),
  );
  const ours = publish({ url: url("secret"), projectSlug: "secret", projectName: "secret" });
  // Kept from before the spy is installed. Calling `fetch` inside the mock would call the mock
  // again without end.
  const real = fetch;
  // The fake answer has status 200, as a login page would. Checking the status alone isn't enough:
  // the body must also be a history, otherwise the gallery counts as unread.
  const answer = vi
    .spyOn(globalThis, "fetch")
    .mockImplementation(async (input, init) =>
      String(input).includes("history.json") ? new Response("<h1>Sign in</h1>") : real(input, init),
    );
  const rebuilt = rebuildShowcase(ctx, (history) => withPublish(history, ours));
  await expect(rebuilt).rejects.toThrow("The team's gallery could not be read, so it stays as it is.");
  expect(host.files.has("showcase/index.html")).toBe(false);

  answer.mockRestore();
  // No change is passed this time. The entry can come only from this machine's own file, so the
  // failed attempt must have saved it there. The colleague's setting hides "secret" on the page,
  // while the JSON still lists it.
  await rebuildShowcase(ctx);
  expect(await host.read("history.json")).toContain(url("secret"));
  // Everybody can read the file, so it doesn't say where the organization stores it.
  expect(Object.keys(JSON.parse((await host.read("history.json")) ?? ""))).not.toContain("storage");
  const page = await host.read("");
  expect(page).toContain(url("theirs"));
  expect(page).not.toContain(url("secret"));
});

it("counts only the previews that came from other machines", async () => {
  const { ctx, host } = await openPublishing();
  const add = (client: string) =>
    rebuildShowcase(ctx, (history) =>
      withPublish(history, publish({ url: `${host.url}/${client}/v1/`, projectSlug: client })),
    );
  await add("acme");
  const { history, received } = await add("bolt");
  expect(received).toBe(0);
  const theirs = publish({ url: `${host.url}/theirs/v1/`, projectSlug: "theirs" });
  // Keeps the entries of this machine and adds one, so exactly one is new to it.
  const shared = { ...history, publishes: [theirs, ...history.publishes] };
  host.files.set("showcase/history.json", Buffer.from(JSON.stringify(shared)));
  expect(await add("cafe")).toMatchObject({ received: 1 });
});

it("restores what another machine has removed at the same moment", async () => {
  const { ctx, host } = await openPublishing();
  const url = `${host.url}/acme/v1/`;
  const theirs = publish({ url: `${host.url}/theirs/v1/`, projectSlug: "theirs" });
  await rebuildShowcase(ctx, (history) => withPublish(history, publish({ url })));
  // This list lacks our entry but has no record of a removal. Just being absent doesn't count as
  // removed, so the merge with our own file brings the entry back.
  host.files.set("showcase/history.json", Buffer.from(JSON.stringify(historyOf(theirs))));
  await keepGallery(ctx);
  const history = readHistory(JSON.parse((await host.read("history.json")) ?? ""));
  expect(history?.publishes.map((entry) => entry.url).sort()).toEqual([url, theirs.url]);
});

it("hides a client that a colleague has hidden at the same moment", async () => {
  const { ctx, host } = await openPublishing();
  const url = `${host.url}/secret/v1/`;
  const secret = publish({ url, projectSlug: "secret" });
  const { history } = await rebuildShowcase(ctx, (known) => withPublish(known, secret));
  // The colleague's page was uploaded before ours, but their list after it.
  const hidden = { secret: { value: true, at: new Date().toISOString() } };
  // Replaces the list but not the page, which therefore still shows the client until `keepGallery`
  // compares the two.
  host.files.set("showcase/history.json", Buffer.from(JSON.stringify({ ...history, hidden })));
  expect(await host.read("")).toContain(url);
  await keepGallery(ctx);
  expect(await host.read("")).not.toContain(url);
});

it("never lists what this machine has published for another organization", async () => {
  const { ctx, cloud, host } = await openPublishing();
  const first = cloud.orgConnections;
  const add = (client: string, at: string) =>
    rebuildShowcase(ctx, (history) =>
      withPublish(history, publish({ url: `${at}/${client}/v1/`, projectSlug: client })),
    );
  const clients = async () => (await listShowcaseSlugs(ctx)).map(({ slug }) => slug);
  await add("acme", host.url);
  const other = await openDesignHost(cloud);
  // The storage is made of the account and the bucket, and it decides before the address does.
  // With the same storage, the new address would pass for a move of the same organization.
  // `Object()` returns the object itself, so this changes the connections in place.
  Object(cloud.orgConnections.connections).cloudflare.config.accountId = "other";
  await loadOrgConnections(async () => cloud.orgConnections);
  await add("bolt", other.url);
  expect([await clients(), await other.read("history.json")]).toEqual([
    ["bolt"],
    expect.not.stringContaining("acme"),
  ]);
  // Moves the first organization's file back into place, so "acme" returns and "bolt" is gone.
  await loadOrgConnections(async () => first);
  expect(await clients()).toEqual(["acme"]);
});

it("recognizes the organization after a change of its address, even if an older history has no storage", async () => {
  const { ctx, cloud, host } = await openPublishing();
  await noteShowcaseEntry(publish({ url: `${host.url}/acme/v1/`, projectSlug: "acme" }));
  const { storage, ...older } = JSON.parse(await readFile(getPublishHistoryPath(), "utf8"));
  expect(storage).toMatch(/.\/./);
  await writeFile(getPublishHistoryPath(), JSON.stringify(older));
  const clients = async () => (await listShowcaseSlugs(ctx)).map(({ slug }) => slug);
  // This read has a second purpose: while the address still matches, it adds the storage to the
  // file. Without it, nothing would match after the change of address below, and the history would
  // be moved aside.
  expect(await clients()).toEqual(["acme"]);
  const moved = structuredClone(cloud.orgConnections);
  Object.assign(Object(moved.connections).cloudflare.config, {
    designsPublicUrl: "https://designs.acme.example",
  });
  await loadOrgConnections(async () => moved);
  expect(await clients()).toEqual(["acme"]);
});

it("keeps hidden clients and removed previews out of the gallery when a colleague publishes next", async () => {
  const { ctx, host } = await openPublishing();
  const shown = async () => {
    const page = await host.read("");
    return ["acme", "bolt", "colt"].filter((client) => page?.includes(`/${client}/v1`));
  };
  const urls = ["acme", "bolt", "colt"].map((client) => `${host.url}/${client}/v1/`);
  for (const [index, client] of ["acme", "bolt", "colt"].entries())
    await noteShowcaseEntry(publish({ url: urls[index], projectSlug: client, projectName: client }));
  // Taken before anything is hidden or removed, so it knows nothing of either.
  const colleaguesFile = await readFile(getPublishHistoryPath(), "utf8");

  await setShowcaseClientHidden("acme", true);
  // The address is given without its final slash. `removalKey` strips such slashes before hashing,
  // so it still matches the entry.
  expect(await removeFromShowcase(ctx, [`${urls[1]}`.slice(0, -1)])).toEqual({ url: host.url, removed: 1 });
  expect(await host.read("history.json")).not.toContain("/bolt/");

  // The colleague's machine still has all three in its own history.
  await writeFile(getPublishHistoryPath(), colleaguesFile);
  // The file just restored has neither the hidden client nor the removal, so both must come from
  // the shared copy.
  await rebuildShowcase(ctx);
  expect(await shown()).toEqual(["colt"]);
  // Publishing again gives the entry a date after its removal, so it is listed again. "acme" stays
  // hidden.
  const added = await addToShowcase(ctx, { url: `${urls[1]}`, name: "Bolt" });
  expect(added).toMatchObject({ slug: "manual", version: 1 });
  expect(await shown()).toEqual(["bolt", "colt"]);
});

it("offers what colleagues have published, and nothing if the newest versions can't be read", async () => {
  const { ctx, host } = await openPublishing();
  const entry = (client: string, version: number, publishedAt: string) =>
    publish({ url: `${host.url}/${client}/v${version}/`, projectSlug: client, version, publishedAt });
  await noteShowcaseEntry(entry("acme", 4, "2024-01-01"));
  const theirs = historyOf(entry("acme", 5, "2024-01-02"), entry("bolt", 1, "2024-01-01"));
  host.files.set("showcase/history.json", Buffer.from("<h1>Sign in</h1>"));
  // Offering version 4 as the newest would be wrong if a colleague has a later one, so this list
  // fails. The list of clients falls back to what this machine knows.
  await expect(listDnas(ctx)).rejects.toThrow("could not be read");
  expect(await listShowcaseSlugs(ctx)).toMatchObject([{ slug: "acme" }]);

  host.files.set("showcase/history.json", Buffer.from(JSON.stringify(theirs)));
  expect(await listDnas(ctx)).toMatchObject([{ version: 5 }, { slug: "bolt" }]);
  // "Acme" is what the colleague calls this client.
  await addShowcaseAliases({ bolt: "Bolt & Sons" }, { bolt: "Acme" });
  expect(await listShowcaseSlugs(ctx)).toMatchObject([{ slug: "acme" }, { canonical: "Bolt & Sons" }]);
});

it("offers each design of a client, newest first", async () => {
  const alone = { config: defaultConfig() };
  openSandbox({ apply: true });
  const versions: { cardId?: string; cardTitle: string; siteId?: string; goesOnFrom?: string }[] = [
    { cardTitle: "Old site" },
    { cardTitle: "Older site" },
    { cardId: "site-1", cardTitle: "Website" },
    { cardId: "landing", cardTitle: "Landing page" },
    { cardId: "site-1", cardTitle: "Website 2" },
    { cardId: "update-1", cardTitle: "Website 3", siteId: "7", goesOnFrom: "site-1" },
    // Published from the site's own repository.
    { cardId: "update-2", cardTitle: "Website 4", siteId: "7" },
  ];
  for (const [index, more] of versions.entries())
    await noteShowcaseEntry(
      publish({
        ...{
          url: `https://x.test/acme/v${index}/`,
          version: index + 1,
          publishedAt: `2024-01-0${index + 1}`,
        },
        ...more,
      }),
    );
  const offered = async () => (await listDnas(alone)).map(({ title, version }) => [title, version]);
  const newest = [
    ["Website 4", 7],
    ["Landing page", 4],
    ["Older site", 2],
  ];
  // The two entries without a card count as one design, shown by its newer version 2. The
  // website's versions 3, 5, 6 and 7 are one design too: version 6 continues from "site-1" and
  // shares site "7" with version 7.
  expect(await offered()).toEqual(newest);
  expect((await listDnas(alone))[0]?.formerCardIds).toEqual(["update-1", "site-1"]);
  // Without the update between them, the first version would look like a separate site.
  const removed = { [removalKey("https://x.test/acme/v5/")]: "2025-01-01" };
  // The address ends in v5 but belongs to version 6, "Website 3", because addresses count from 0.
  // Its removal is dated after its publishing, so the change drops it. `withoutPublishes` then
  // gives its site id "7" to the entries of "site-1", which keeps them together with "Website 4".
  await changeShowcaseHistory((history) => ({ ...history, removed }));
  expect(await offered()).toEqual(newest);
});
