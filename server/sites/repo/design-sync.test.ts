/*
 * Follows a design between a card's output folder, the shared repository and the published pages:
 * pushing it, recovering it by crawling, adding it for older cards, and restoring it into a
 * worktree. The tests use a git remote with a colleague, and the crawling tests also a host whose
 * files are set in memory. They compare what ends up on the remote or on disk with the result that
 * each call reports. Expected refusals come back as results with a code or reason, not as
 * exceptions.
 */
import { mkdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { describe, expect, it, vi } from "vitest";
import { SEED_PAGE } from "../../../common/designs/seed-page.js";
import { git } from "../../../test/bench/index.js";
import { getDefaultWorktreeDir } from "../../store/paths.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import { openPublishing } from "../publish/publishing.fixture.js";
import { backfillDnaDesigns } from "./backfill-designs.js";
import { crawlPublishedSite } from "./crawl-site.js";
import { openSharedRepo, writeText } from "./design-repo.fixture.js";
import { pushDesignToDnaRepo } from "./push-design.js";
import { recoverDesignFromPages } from "./recover-design.js";
import { listRepoDesigns } from "./repo-designs.js";
import { restoreDesignFromRepo } from "./restore-design.js";

const design = { cardId: "abcdef12", clientSlug: "acme", title: "Home", version: 2 };
/**
 * Built from the client, the title and the first six characters of the card's id: "abcdef12" gives
 * "home-abcdef".
 */
const REPO_PATH = "clients/acme/home-abcdef";
const outputOf = (cardId: string) => join(getDefaultWorktreeDir(), cardId, "output");

describe("pushDesignToDnaRepo", () => {
  it("replaces the whole design, and keeps what others recorded about it", async () => {
    const shared = await openSharedRepo({
      [`${REPO_PATH}/output/old.html`]: "old",
      [`${REPO_PATH}/dna.json`]: JSON.stringify({ deploy: { run: "x" }, version: 1 }),
    });
    const input = { ...design, url: "https://x.test", outputDir: null };
    expect(await pushDesignToDnaRepo(input)).toMatchObject({ pushed: false, code: "no-output" });
    // An untouched seed page is not a design yet, so the next push still reports that there is no
    // output.
    await writeText(join(outputOf(design.cardId), "index.html"), SEED_PAGE);
    expect(await pushDesignToDnaRepo(input)).toMatchObject({ pushed: false, code: "no-output" });
    await writeText(join(outputOf(design.cardId), "index.html"), "new");
    expect(await pushDesignToDnaRepo(input)).toMatchObject({ pushed: true, repoPath: REPO_PATH });
    // old.html is gone: the output folder is replaced, not merged.
    expect(await git(shared.origin, "ls-tree", "-r", "--name-only", "main")).toBe(
      `${REPO_PATH}/dna.json\n${REPO_PATH}/output/index.html`,
    );
    // dna.json is merged instead. The `deploy` entry that somebody else recorded stays, while the
    // version goes from 1 to 2.
    expect(JSON.parse((await shared.published(`${REPO_PATH}/dna.json`)) ?? "")).toMatchObject({
      ...{ deploy: { run: "x" }, version: 2, design: "home-abcdef" },
    });
    // The studio has written this page, but nobody has committed it.
    const page = `${REPO_PATH}/output/index.html`;
    await writeText(join(shared.dir, page), "open");
    // The push overwrites the page that is open in the studio. The edit has to be in the stash
    // afterwards, or it would be lost.
    expect(await pushDesignToDnaRepo({ ...input, version: 3 })).toMatchObject({ pushed: true });
    expect(await git(shared.dir, "show", `stash@{0}:${page}`)).toBe("open");
    // An output folder that is itself a git repository is refused, even though a valid page is
    // still in it.
    await mkdir(join(outputOf(design.cardId), ".git"));
    expect(await pushDesignToDnaRepo(input)).toMatchObject({ pushed: false, code: "repo-root" });
  });
});

it("reports why an organization's first design was refused, and lists nothing", async () => {
  const shared = await openSharedRepo(null);
  // The page below has 20 characters and the limit is 10, so the very first commit of this
  // repository is declined.
  shared.github.declineFilesAbove("acme/designs", 10);
  await writeText(join(outputOf(design.cardId), "index.html"), "x".repeat(20));
  const refused = await pushDesignToDnaRepo({ ...design, url: null, outputDir: null });
  expect(refused).toMatchObject({ pushed: false, reason: expect.stringContaining("GH001") });
  // A refused design must not remain in the clone, where it would be listed as if it had been
  // published.
  expect(await listRepoDesigns()).toMatchObject({ designs: [] });
});

describe("recoverDesignFromPages", () => {
  // Each file is reachable in a different way: a folder link that means its index.html, an escaped
  // space in an image path, a stylesheet, an import and a background image within it. The link to
  // /other/v1/ leaves the design.
  const pages = {
    "index.html":
      '<a href="about/">x</a><a href="/other/v1/">x</a><img src="img/a%20b.svg"><link href="a.css">',
    "about/index.html": "About",
    "img/a b.svg": "<svg/>",
    "a.css": "@import 'b.css'; p { background: url(img/c.png) }",
    "b.css": "",
    "img/c.png": "png",
  };

  it("downloads everything that the published pages use", async () => {
    const { shared, host } = await openPublishing();
    // The extra path resolves to designs/other/v1/index.html. That page exists on the host, so its
    // absence from the result shows that the crawl stays below the design's own address.
    for (const [path, text] of Object.entries({ ...pages, "../../other/v1/index.html": "Another client's" }))
      host.files.set(join("designs/acme/v2", path), Buffer.from(text));
    const input = { ...design, url: `${host.url}/acme/v2/`, outputDir: null };
    expect(await recoverDesignFromPages(input)).toMatchObject({ pushed: true, repoPath: REPO_PATH });
    expect((await shared.subjects())[0]).toBe("resync acme/home-abcdef from Pages v2");
    const files = await git(shared.origin, "ls-tree", "-r", "--name-only", "main", `${REPO_PATH}/output/`);
    // Git lists the paths in sorted order, hence the sort. The comparison also fails if there is a
    // file too many.
    expect(files.split("\n").map((path) => path.slice(`${REPO_PATH}/output/`.length))).toEqual(
      Object.keys(pages).sort(),
    );
  });

  it("doesn't replace a complete site with an incomplete one", async () => {
    const { shared, cloud: _, host } = await openPublishing();
    await shared.colleague.push({ [`${REPO_PATH}/output/index.html`]: "whole" });
    host.files.set("designs/acme/v2/index.html", Buffer.from("part"));
    const input = { ...design, url: `${host.url}/acme/v2/`, outputDir: null };
    // Runs the real crawl, but reports it as cut short. The page that was found must then not
    // replace the complete one.
    const crawl = vi.fn(async (...args: Parameters<typeof crawlPublishedSite>) => ({
      ...(await crawlPublishedSite(...args)),
      truncated: true,
    }));
    expect(await recoverDesignFromPages(input, crawl)).toMatchObject({ pushed: false });
    expect(await shared.published(`${REPO_PATH}/output/index.html`)).toBe("whole");
    host.files.clear();
    // With an empty host, the crawl finds nothing, which has its own reason.
    expect(await recoverDesignFromPages(input)).toMatchObject({ reason: "crawl produced no pages" });
  });

  it("stops a crawl at its limits", async () => {
    const { shared, host } = await openPublishing();
    // Every page links to the pages 0 to 5. With the index that makes seven pages, and the links
    // back must not be counted again.
    const links = Array.from({ length: 6 }, (_, page) => `<a href="${page}.html">x</a>`).join("");
    for (const name of ["index", ..."012345"])
      host.files.set(`designs/a/v1/${name}.html`, Buffer.from(links));
    const crawl = (limits: object) => crawlPublishedSite(`${host.url}/a/v1/`, shared.sandbox.tmpDir, limits);
    expect(await crawl({ maxPages: 5 })).toMatchObject({ pages: 5, truncated: true });
    // A limit that is reached exactly doesn't count as truncated, because nothing was left out.
    expect(await crawl({ maxPages: 7 })).toMatchObject({ pages: 7, truncated: false });
    // Each page has 132 bytes, six links of 22, so the limit is 142. The index fits, and a second
    // page would bring the total to 264.
    expect(await crawl({ maxBytes: links.length + 10 })).toMatchObject({ pages: 1, truncated: true });
  });
});

describe("backfilling", () => {
  it("adds the designs of cards that lack a path, and stops if the user has to allow the clone first", async () => {
    // Card 2 has no preview to copy from, card 3 already has a path, and "own" has a repository of
    // its own, so these three are skipped. Card 4 meets the refusal, and card 5 shows whether the
    // loop goes on after it.
    const cards = [
      { id: "1", title: "One", previewUrl: "https://x.test" },
      { id: "2", title: "Two" },
      { id: "3", title: "Three", previewUrl: "https://x.test", dnaRepoPath: "clients/a/b" },
      {
        id: "own",
        title: "Own",
        previewUrl: "https://x.test",
        dnaRepoUrl: "https://github.com/a/own/tree/x",
      },
      { id: "4", title: "Four", previewUrl: "https://x.test" },
      { id: "5", title: "Five", previewUrl: "https://x.test" },
    ];
    const refusal = new FolderNotTrustedError({ root: "/dna", displayName: "dna" }, "git");
    const asked: string[] = [];
    const result = await backfillDnaDesigns(cards, async (cardId) => {
      asked.push(cardId);
      if (cardId === "4") throw refusal;
      return { pushed: true, repoPath: "clients/one" };
    });
    // Any further card would meet the same refusal, so card 5 isn't tried.
    expect(asked).toEqual(["1", "4"]);
    // The refusal is handed back instead of thrown, so the copy of card 1 is still reported. Card
    // 4 gets no entry in the results.
    expect(result).toMatchObject({
      backfilled: 1,
      results: [{ cardId: "1", copied: true }],
      notAllowed: refusal,
    });
  });
});

describe("restoreDesignFromRepo", () => {
  it("restores the newest files, or this machine's copy if the remote can't be reached", async () => {
    const shared = await openSharedRepo({ [`${REPO_PATH}/output/index.html`]: "1" });
    const worktree = join(shared.sandbox.root, "worktree");
    const page = () => readFile(join(worktree, "output/site/index.html"), "utf8");
    expect(await restoreDesignFromRepo(worktree, REPO_PATH, "site")).toBe(true);
    expect(await page()).toBe("1");
    await shared.colleague.push({ [`${REPO_PATH}/output/index.html`]: "2" });
    // A leftover from an earlier state. Restoring replaces the folder, so this file has to
    // disappear.
    await writeText(join(worktree, "output/site/left.html"), "left");
    expect(await restoreDesignFromRepo(worktree, REPO_PATH, "site")).toBe(true);
    expect(await page()).toBe("2");
    await expect(readFile(join(worktree, "output/site/left.html"))).rejects.toThrow("ENOENT");

    // The remote is gone and the worktree is deleted, so the page can now come just from the
    // clone, which was last updated to "2".
    shared.github.removeRepo("acme/designs");
    await rm(worktree, { recursive: true });
    expect(await restoreDesignFromRepo(worktree, REPO_PATH, "site")).toBe(true);
    expect(await page()).toBe("2");
    // A design that doesn't exist, a path that climbs out of the repository and an absolute path
    // all give false, and none of them throws.
    for (const path of ["clients/acme/none", "../../home", "/etc"])
      expect(await restoreDesignFromRepo(worktree, path, "site")).toBe(false);
  });
});
