/*
 * Checks how a user's words are turned into one project, first by slug or name and then by folder.
 * The projects' slugs, names and folders overlap on purpose, so the cases show which match wins.
 * `folders` answers path and worktree questions from fixed strings, which lets a path under
 * `/home/trees` lead back to a repository under `/code`.
 */
import { beforeEach, expect, it } from "vitest";
import { findNamedProject, findProject } from "./find-project.js";

const website = { slug: "website", name: "Website", repoPath: "/code/a/website" };
const bell = { slug: "bell-website", name: "Bell website", repoPath: "/code/b/website" };
const docs = { slug: "docs", name: "Docs", repoPath: "/code/b/website/docs" };
const shop = { slug: "shop", name: "Shop", repoPath: "/code/shop" };
const namesake = { slug: "shop-2", name: "website", repoPath: "" };
const projects = [website, bell, docs, shop, namesake];

/** The card "abcde" works in bell's repository, and "fghij" in one of shop's. */
const folders = {
  isThere: async () => true,
  realPath: async (path: string) => path,
  // Returns the matched prefix as the worktree's top, so `/home/trees/abcde/src` gives
  // `/home/trees/abcde`. The bare `/home/trees/fghij` gives null, which sends the lookup on to
  // `childRepos`.
  topLevel: async (folder: string) => /^\/home\/trees\/(abcde|fghij\/api)/.exec(folder)?.[0] ?? null,
  mainCheckout: async (folder: string) =>
    folder.startsWith("/home/trees/abcde") ? "/code/b/website" : "/code/shop/api",
  childRepos: async (folder: string) => (folder === "/home/trees/fghij" ? ["api"] : null),
};
beforeEach(() => {
  process.env.PLENARA_WORKTREE_DIR = "/home/trees";
});

it.each([
  ["its slug, though another has that name", "website", "website"],
  ["its name", " bell Website", "bell-website"],
  ["its folder", "/code/b/website", "bell-website"],
  ["a folder below it", "/code/a/website/src", "website"],
  ["the inner one of two folders", "/code/b/website/docs/en", "docs"],
  ["a card's worktree", "/home/trees/abcde/src", "bell-website"],
  ["a part in a card's worktree", "/home/trees/abcde/docs", "docs"],
  ["a worktree of one of several repositories", "/home/trees/fghij/api", "shop"],
  ["the folder around these", "/home/trees/fghij", "shop"],
])("finds a project by %s", async (_, words, slug) => {
  // This project surrounds the worktrees folder, so it would win the worktree cases if the search
  // stopped at the first project around the path.
  const home = { slug: "home", name: "Home", repoPath: "/home" };
  expect((await findProject(words, [...projects, home], folders)).slug).toBe(slug);
});

it("lists the projects if none or several match", async () => {
  // The new slugs keep "shop" from matching as a slug, which would end the search before names are
  // compared. Trimmed and in lower case, both names are "shop".
  const twins = [shop, { ...namesake, name: "shop " }].map((each) => ({ ...each, slug: `a-${each.slug}` }));
  expect(() => findNamedProject("shop", twins)).toThrow("mean:\n  Shop (a-shop)\n  shop  (a-shop-2)");
  await expect(findProject("/work", [shop], folders)).rejects.toThrow('"/work" not found. These');
  // The text is exactly the project's folder, yet it is refused, because this function compares
  // only slugs, ids and names.
  expect(() => findNamedProject("/code/shop", [shop])).toThrow("  Shop (shop)");
});
