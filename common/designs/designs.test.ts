/*
 * Pins down the helpers around designs with small tables of inputs and expected results: slugs,
 * repository paths, file rules, storage keys, page lists, sync errors and GEO grades. Each test
 * calls the functions directly on literal values, so there is no shared state and the order of
 * tests doesn't matter. Many rows sit just beside a boundary of a pattern, so a change to a
 * regular expression shows up here first.
 */
import { expect, it } from "vitest";
import { parseDnaCombination } from "./dna-combination.js";
import { mayEnterRepo, mayHoldCredentials } from "./file-rules.js";
import { geoEditorPrompt, meetsGeoGrade } from "./geo.js";
import { designObjectKey, designVersionUrl } from "./object-key.js";
import { designPages } from "./pages.js";
import { parseDesignRepoPath, parseStudioId } from "./repo-path.js";
import { clientSlugFromTitle, designRepoSlug, designSlugify } from "./slugs.js";
import { classifyDnaGitError, describeDnaSyncFailure } from "./sync-failure.js";

it.each([
  ["https://www.acme.com/shop (v2)", "acme"],
  ["\u{1F3A8} Acme (v2)", "acme"],
  ["Acme.Store", "acme-store"],
  ["my.company.nl", "my-company-nl"],
  ["acme.co.uk", "acme"],
])("finds the client of the design %j", (title, client) => {
  // The host ends at the first slash, space or bracket, and then loses its domain ending. ".co" in
  // "acme.co.uk" is a whole label, so it goes with all that follows, while ".com" in
  // "my.company.nl" runs on into "pany" and stays.
  expect(clientSlugFromTitle(title)).toBe(client);
});

it("names a design's folder after its title and card", () => {
  expect(designSlugify("\u{1F3A8} Acme Dental — Home")).toBe("acme-dental-home");
  expect(designSlugify("x".repeat(70))).toHaveLength(50);
  // Six characters of the card's id are kept. In the next case nothing of "!!" survives, so
  // "design" steps in, and the shorter id is used whole.
  expect(designRepoSlug("Home", "k3j9x2abcd")).toBe("home-k3j9x2");
  expect(designRepoSlug("!!", "ab123")).toBe("design-ab123");
});

it.each([
  ["acme__home-1", { client: "acme", design: "home-1" }],
  ["a__b__c", { client: "a", design: "b__c" }],
  ["__home", null],
  ["acme__", null],
  ["acme__../x", null],
  ["card.slug", null],
])("reads the studio's id %j", (id, location) => {
  // The first "__" separates the two names, so a design may contain another one but a client
  // can't. An id without any, or with nothing before it, gives null.
  expect(parseStudioId(id)).toEqual(location);
});

it("rejects any path that isn't a design's", () => {
  expect(parseDesignRepoPath("clients/a/b")).toEqual({ client: "a", design: "b" });
  for (const path of ["clients/a", "clients/a/b/c", "clients/../b", "mutations/a/b"])
    expect(parseDesignRepoPath(path)).toBeNull();
});

it.each([
  [".env", false],
  ["api-key.txt", false],
  ["service_account.json", false],
  ["id_rsa", false],
  ["prod.env.json", false],
  ["brand.token.json", false],
  ["colors-tokens.json", false],
  ["auth.json", false],
  ["site.pem", false],
  ["color-tokens.json", true],
  ["tokens.json", true],
  ["secret-garden.jpg", true],
  ["data.json", true],
])("allows %s in the shared repository: %s", (name, may) => {
  // A design extension or a known token name wins over a suspicious word: "secret-garden.jpg"
  // passes as an image. "colors-tokens.json" fails because the list has "color", not "colors", and
  // "token" then counts as suspicious.
  expect(mayEnterRepo(name)).toBe(may);
  // The expected value is derived from the same row. The function also accepts .xml, so a refused
  // .xml row would need this pattern extended.
  expect(mayHoldCredentials(name)).toBe(!may && /\.(?:json|txt)$/.test(name));
});

it("creates storage keys, and rejects names that lead elsewhere", () => {
  expect(designObjectKey("acme", 2, "about/")).toBe("designs/acme/v2/about/index.html");
  expect(designObjectKey("acme", 2, "/a b.css")).toBe("designs/acme/v2/a b.css");
  for (const [slug, version, path] of [
    ["Acme", 1, "a"],
    ["acme", 0, "a"],
    ["acme", 1.5, "a"],
    ["acme", 1, "../a"],
    ["acme", 1, "a\\b"],
  ] as const)
    expect(designObjectKey(slug, version, path)).toBeNull();
  expect(designVersionUrl("https://x.test//", "acme", 3)).toBe("https://x.test/acme/v3/");
});

it("lists the home page first, and names the other pages", () => {
  expect(designPages(["z.html", "about.html", "INDEX.html", "our-team_new.html", "a.css"])).toEqual([
    { file: "INDEX.html", name: "Home" },
    { file: "about.html", name: "About" },
    { file: "our-team_new.html", name: "Our Team New" },
    { file: "z.html", name: "Z" },
  ]);
});

it("reads the elements of a design", () => {
  const text = `dna_hash: "a1.b-2"
hero:
  selected: 'split'  # as agreed
layout:
  selected: grid # twelve columns
  selected: ~
other:
  - selected: grid
    selected: "null"`;
  // Quotes are removed before the check for null, so "null" is dropped like ~. The second "grid"
  // is a duplicate and appears once.
  expect(parseDnaCombination(text)).toEqual({ hash: "a1.b-2", selections: ["split", "grid"] });
  expect(parseDnaCombination("")).toEqual({ hash: null, selections: [] });
});

it.each([
  ["ERROR: Repository not found.", "no-access"],
  ["remote: Permission to acme/designs.git denied to pat.", "no-access"],
  ["GraphQL: Could not resolve to a Repository with the name 'x'.", "no-access"],
  ["fatal: unable to access: Could not resolve host", "git-failed"],
  [null, "git-failed"],
])("classifies %j as %s", (text, code) => {
  expect(classifyDnaGitError(text)).toBe(code);
});

it("explains why a design didn't reach the repository", () => {
  expect(describeDnaSyncFailure({ pushed: true, repoPath: "a" }, "x/y")).toBeNull();
  const failed = { pushed: false, repoPath: "", code: "no-access" as const };
  expect(describeDnaSyncFailure(failed, "x/y")).toMatchObject({
    detail: "The design published, but did not reach the shared repo.",
    hint: "Your GitHub account can't read x/y. Ask whoever administers it for write access, then publish again.",
  });
});

it("compares a score with a grade, and lists the findings for an agent", () => {
  const finding = { severity: "warn", id: "g1", name: "Title", fix: "Add one" };
  const result = { score: 82, grade: "B", checks: [], findings: [finding] };
  // Only the letter is compared; the score of 82 plays no part.
  expect(meetsGeoGrade(result, "B")).toBe(true);
  expect(meetsGeoGrade(result, "A")).toBe(false);
  // B outranks C, so only the blocking finding can make this false.
  expect(meetsGeoGrade({ ...result, findings: [{ ...finding, severity: "block" }] }, "C")).toBe(false);
  expect(geoEditorPrompt(result, "/site").user).toContain("- [warn] g1 (Title): Add one");
});
