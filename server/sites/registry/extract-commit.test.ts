/*
 * Tests two independent helpers: `extractCommit` against a real git repository in a sandbox, and
 * `deployedSiteForHost` against a list in memory.
 */
import { lstat, readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { git, makeRepo, openSandbox } from "../../../test/bench/index.js";
import { writeText } from "../repo/design-repo.fixture.js";
import { extractCommit } from "./extract-commit.js";
import { deployedSiteForHost } from "./site-for-host.js";

it("extracts a folder byte for byte, whatever the repository's attributes say", async () => {
  const sandbox = openSandbox({ apply: true });
  const repo = await makeRepo({ sandbox });
  // Each part is bait for an attribute set below: `ident` would expand the first mark,
  // `export-subst` the second, and `eol=crlf` would lengthen the line end.
  const text = "$Id$ $Format:%H$\n";
  await writeText(join(repo, "site/index.html"), text);
  await writeText(join(repo, "site/drafts/new page.html"), "Draft\n");
  await git(repo, "add", "-A");
  await git(repo, "commit", "--quiet", "-m", "Site");
  // With `export-ignore`, `git archive` would leave out the drafts folder.
  const attributes = "*.html text eol=crlf ident export-subst\ndrafts export-ignore\n";
  await writeText(join(repo, "site/.gitattributes"), attributes);
  await git(repo, "add", "-A");
  await git(repo, "commit", "--quiet", "-m", "Rules");
  const commit = await git(repo, "rev-parse", "HEAD");
  // Empties the working tree, so the files can only come from the commit.
  await git(repo, "rm", "-r", "--quiet", "site");

  const into = join(sandbox.tmpDir, "out");
  await extractCommit(repo, commit, "site", into);
  expect(await readFile(join(into, "index.html"), "utf8")).toBe(text);
  expect(await readFile(join(into, "drafts/new page.html"), "utf8")).toBe("Draft\n");
  expect(await readFile(join(into, ".gitattributes"), "utf8")).toBe(attributes);
  await extractCommit(repo, commit, ".", join(sandbox.tmpDir, "all"));
  // The text is plain ASCII, so its length equals its 17 bytes; a CRLF ending would make 18.
  expect((await lstat(join(sandbox.tmpDir, "all/site/index.html"))).size).toBe(text.length);
  await expect(extractCommit(repo, commit, "gone", into)).rejects.toThrow("gone");
});

it.each([
  ["www.Acme.example ", "1"],
  ["bolt.example", undefined],
  ["cora.example", undefined],
  ["dove.example", undefined],
])("finds the live site behind %s: %s", (host, id) => {
  const site = (name: string, liveUrl: string, more = {}) => ({
    ...{ id: name, name, liveUrl, status: "deployed", repoPath: "." },
    ...more,
  });
  // Site 6 has no scheme in its address, so it must not count as a second match beside site 1.
  const sites = [
    site("1", "https://acme.example/"),
    site("2", "https://bolt.example"),
    site("3", "https://www.bolt.example"),
    site("4", "https://cora.example", { status: "retired" }),
    site("5", "https://dove.example", { repoPath: " " }),
    site("6", "acme.example"),
  ];
  expect(deployedSiteForHost(sites, host)?.id).toBe(id);
});
