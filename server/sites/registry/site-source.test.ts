import { describe, expect, it } from "vitest";
import { repoPathError } from "./path-rules.js";
import { listedRepo, repoUrl, withoutLogins } from "./repo-address.js";
import { findRegisteredRow, siteSource } from "./site-source.js";

const shared = { kind: "shared", repoPath: "clients/a/b" };
const own = (repo: string) => ({ kind: "own", repo, repoPath: "clients/a/b" });

it.each([
  [null, shared],
  [" ", shared],
  ["acme/designs", shared],
  ["Acme/Designs.git", shared],
  ["git@github.com:acme/designs.git", shared],
  ["https://ann:secret@github.com/acme/designs/", shared],
  ["acme/website", own("acme/website")],
  ["https://gitlab.com/acme/designs", own("https://gitlab.com/acme/designs")],
  ["file:///srv/designs", own("file:///srv/designs")],
])("finds the source of a site whose repository is %j", (repo, source) => {
  expect(siteSource({ repo, repoPath: " clients/a/b " }, "acme/designs")).toEqual(source);
});

it("returns null without a path, and treats every repository as the site's own if there is no shared one", () => {
  expect(siteSource({ repo: "acme/website", repoPath: "" }, "acme/designs")).toBeNull();
  expect(siteSource({ repo: "acme/designs", repoPath: "." }, null)).toMatchObject({ kind: "own" });
});

it("finds a site by its source", () => {
  const row = (id: string, repo: string | null, repoPath: string) => ({ id, name: id, repo, repoPath });
  const rows = [row("1", null, "clients/a/b"), row("2", "acme/site", "."), row("3", "acme/site", "shop/")];
  const find = (repo: string | null, repoPath: string) =>
    findRegisteredRow(rows, { repo, repoPath }, "acme/designs")?.id;
  expect(find("acme/designs", "clients/a/b")).toBe("1");
  expect(find("https://github.com/Acme/Site", "./")).toBe("2");
  expect(find("git@github.com:acme/site.git", "./shop")).toBe("3");
  expect(find("acme/other", ".")).toBeUndefined();
});

describe("addresses of repositories", () => {
  it.each([
    ["acme/site.git", "https://github.com/acme/site.git", "acme/site"],
    ["git@github.com:Acme/Site.git", "git@github.com:Acme/Site.git", "Acme/Site"],
    [
      "https://ann:pw@git.example/a/b.git",
      "https://ann:pw@git.example/a/b.git",
      "https://git.example/a/b.git",
    ],
    ["ext::sh -c evil", "https://github.com/ext::sh -c evil.git", undefined],
  ])("clones %s from %s", (repo, url, listed) => {
    expect(repoUrl(repo)).toBe(url);
    if (listed) expect(listedRepo(repo)).toBe(listed);
  });

  it("are shown without a login", () => {
    const text = "fatal: unable to access 'https://ann:p@ss@git.example/a.git/': not found";
    expect(withoutLogins(text)).toBe("fatal: unable to access 'https://git.example/a.git/': not found");
  });
});

it.each([
  [".", true],
  ["site", true],
  ["a..b/c", true],
  ["../x", false],
  ["/abs", false],
  ["\\abs", false],
  ["C:\\x", false],
  ["a/../b", false],
  ["a\\..\\b", false],
])("checks if %j is a path in a repository: %j", (path, isPath) => {
  expect(repoPathError(path) === null).toBe(isPath);
});
