/*
 * Checks how a folder leads to a project, on an invented machine whose disk and git are a few
 * lookups. The helper resolve turns a found project or an error message into a plain value, so
 * that both kinds of outcome fit in tables. The last test calls resolveClaudeProject itself,
 * because it needs another origin lookup.
 */
import { describe, expect, it } from "vitest";
import { type Folders, type ProjectEntry, resolveClaudeProject } from "./project.js";

const project = (slug: string, repoPath: string): ProjectEntry => ({ slug, repoPath, cloudSynced: false });

/** A machine with the repositories /site, /site-copy, /other and /shop/{api,app}. /link is a link to /site. */
const origins: Record<string, string> = {
  "/site": "git:site",
  "/site-copy": "git:site",
  "/other": "git:other",
};
/**
 * /shop is missing here on purpose: it is only a folder around two repositories.
 */
const repositories = ["/site", "/site-copy", "/site-tree", "/other", "/shop/api", "/shop/app"];
const folders: Folders = {
  realPath: async (path) => path.replace(/^\/link/, "/site"),
  // The added slashes keep /site-copy from counting as a folder in /site. For example, /link/src
  // becomes /site/src/, which starts with /site/, so the answer is /site.
  topLevel: async (folder) =>
    repositories.find((top) => `${folder.replace(/^\/link/, "/site")}/`.startsWith(`${top}/`)) ?? null,
  // Makes /site-tree a second checkout of /site. It has no entry in origins, so only this answer
  // connects the two.
  mainCheckout: async (folder) => (folder === "/site-tree" ? "/site" : folder),
  originUrl: async (folder) => origins[folder] ?? null,
  childRepos: async (folder) => (folder === "/shop" ? ["api", "app"] : null),
};

const site = project("site", "/site");
const shop = project("shop", "/shop");
/**
 * Shares its repository with site, which tests that the part is preferred to the whole.
 */
const docs = project("docs", "/site/docs");

async function resolve(
  cwd: string,
  projects: ProjectEntry[],
  { slug, repos }: { slug?: string; repos?: string[] } = {},
): Promise<unknown> {
  try {
    const { slug: found, repos: chosen } = await resolveClaudeProject(
      { cwd, projects, slug, repos },
      folders,
    );
    // One repository gives just the slug, several give a list that starts with it: "site", but
    // ["shop", "api"].
    return chosen ? [found, ...chosen] : found;
  } catch (error) {
    return error instanceof Error && error.message;
  }
}

describe("resolveClaudeProject", () => {
  // In /site/docs/en, docs wins because parts of a repository are looked for first. Naming site
  // removes docs from the candidates, so /site/docs then leads to site. In /shop/api/src, no repos
  // are given, so the current one, api, is chosen.
  it.each([
    ["a repository's folder", "/site", [site, shop], {}, "site"],
    ["a folder in it", "/site/src", [site], { slug: "site" }, "site"],
    ["a link to it", "/link/src", [site], {}, "site"],
    ["a part of a repository", "/site/docs/en", [site, docs], {}, "docs"],
    ["the whole of it, by name", "/site/docs", [site, docs], { slug: "site" }, "site"],
    ["one of several repositories", "/shop/api/src", [site, shop], {}, ["shop", "api"]],
    ["others than the current one", "/shop/api", [shop], { repos: ["app"] }, ["shop", "app"]],
    ["the folder around them", "/shop", [shop], { repos: ["app", "api"] }, ["shop", "app", "api"]],
  ])("finds %s", async (_, cwd, projects, choice, expected) => {
    expect(await resolve(cwd, projects, choice)).toEqual(expected);
  });

  // Projects are compared by real path, which is why "mine" at /link collides with site.
  // /site-tree is matched to site by its main checkout, and /site-copy by its origin. /other
  // matches neither way, so the advice is to register it.
  it.each([
    ["/site", [site], { slug: "sight" }, 'No project "sight".'],
    ["/tmp", [site], {}, "/tmp is not inside a git repository."],
    [
      "/shop",
      [shop],
      { slug: "shop", repos: ["web"] },
      "No repository named web in /shop. It holds api, app.",
    ],
    [
      "/shop",
      [shop],
      {},
      "/shop holds several repositories: api, app. Name the ones this card works in, for example repos=api.",
    ],
    [
      "/site",
      [site],
      { repos: ["api"] },
      "repos= is only for a project whose folder holds several repositories. site is one repository.",
    ],
    [
      "/site",
      [site, project("mine", "/link")],
      {},
      "Several projects use /site: site, mine. Pass project=<slug>.",
    ],
    ["/other", [site], { slug: "site" }, "Run this in /site, the folder registered for site."],
    ["/site", [docs], {}, "No registered project uses /site. Register it with: plenara add"],
    [
      "/other",
      [shop],
      { slug: "shop" },
      "Run this in /shop or one of its repositories, the folder registered for shop.",
    ],
    ["/site-tree/src", [site], {}, "Run this in /site, the folder registered for site."],
    [
      "/site-copy",
      [site, project("other", "/other")],
      {},
      "Run this in /site, the folder registered for site.",
    ],
    ["/other", [site, shop], {}, "No registered project uses /other. Register it with: plenara add"],
  ])("explains in %s what to do", async (cwd, projects, choice, sentence) => {
    expect(await resolve(cwd, projects, choice)).toBe(sentence);
  });

  it("names all clones that are registered", async () => {
    // Gives each folder the same origin, so /other is a clone of both projects and the error has
    // to list them instead of naming one.
    const copies = { ...folders, originUrl: async () => "git:site" };
    const question = { cwd: "/other", projects: [site, project("copy", "/site-copy")] };
    await expect(resolveClaudeProject(question, copies)).rejects.toThrow(
      "This is another clone of a registered repository. Run this in one of: /site (site), /site-copy (copy).",
    );
  });
});
