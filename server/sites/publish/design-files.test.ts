/*
 * Checks on real temporary folders which files of a design get published, which enter the shared
 * repository, which references will break, and where the design's index page is found. Each case
 * builds its own folder, so links and odd names behave as they do on disk.
 */
import { link, mkdtemp, symlink } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { fileSandbox } from "../../../test/bench/index.js";
import { writeText } from "../repo/design-repo.fixture.js";
import { findBrokenReferences } from "./broken-references.js";
import { listDesignRepoFiles, listPublishableFiles, publishRefusal } from "./design-files.js";
import { resolveDesignIndex } from "./design-index.js";

async function makeFolder(files: Record<string, string>): Promise<string> {
  const folder = await mkdtemp(join(fileSandbox().root, "design-"));
  for (const [path, text] of Object.entries(files)) await writeText(join(folder, path), text);
  return folder;
}

it("publishes what pages can use, and files that may hold credentials only if a page names them", async () => {
  // `js/app.js` names `secret-menu.json` without its folder, and that is enough to publish
  // `data/secret-menu.json`. `service_account.json` and `auth.json` aren't named in any page or
  // script, so they stay out. The model's first buffer address decodes to `models/parts/a b.bin`,
  // and its second leads out of the folder and is ignored.
  const folder = await makeFolder({
    "index.html": '<script src="js/app.js"></script>',
    "js/app.js": 'fetch("secret-menu.json")',
    "data/secret-menu.json": "{}",
    "service_account.json": "{}",
    "auth.json": "{}",
    "secret-garden.pdf": "",
    "js/env.js": "",
    "api-key.txt": "k",
    "data.json": "{}",
    "package.json": "{}",
    "tsconfig.build.json": "{}",
    "docs/manual.docx": "",
    "node_modules/x.js": "",
    ".env": "",
    "models/scene.gltf": JSON.stringify({ buffers: [{ uri: "parts/a%20b.bin?1" }, { uri: "../../x.bin" }] }),
    "models/parts/a b.bin": "",
    "data.bin": "",
  });
  // Links are skipped without being followed, so nothing from the target can appear in the lists.
  await symlink("/etc", join(folder, "linked"));
  await writeText(join(folder, "twice.png"), "");
  // Both names now have a link count of 2, so both files are left out, not just the second.
  await link(join(folder, "twice.png"), join(folder, "other.png"));
  // A folder's own files come before those of its subfolders, so `index.html` precedes
  // `data/secret-menu.json`. The three skipped entries are `.env`, `node_modules` and `linked`.
  // The nine skipped files include both hard links and `data.bin`, which no model refers to.
  expect(await listPublishableFiles(folder)).toEqual({
    files: [
      "data.json",
      "index.html",
      "secret-garden.pdf",
      "data/secret-menu.json",
      "js/app.js",
      "js/env.js",
      "models/scene.gltf",
      "models/parts/a b.bin",
    ],
    skippedEntries: 3,
    skippedFiles: 9,
  });
  // The repository also takes `data.bin` and `docs/manual.docx`, which aren't published.
  // `data/secret-menu.json` belongs here too, because sites go live from the repository and a
  // script needs it.
  expect(await listDesignRepoFiles(folder)).toEqual([
    "data.bin",
    "data.json",
    "index.html",
    "secret-garden.pdf",
    "data/secret-menu.json",
    "docs/manual.docx",
    "js/app.js",
    "js/env.js",
    "models/scene.gltf",
    "models/parts/a b.bin",
  ]);
});

it("refuses a repository, and a folder without an index page", async () => {
  // The folder has an index page, so only the check for `.git` can refuse it.
  expect(await publishRefusal(await makeFolder({ "index.html": "", ".git/HEAD": "" }))).toContain(
    "it is the top of a git repository",
  );
  expect(await publishRefusal(await makeFolder({ "site/index.html": "" }))).toContain("Nothing to publish");
  expect(await publishRefusal(await makeFolder({ "index.html": "" }))).toBeNull();
});

it("lists files that pages use but that aren't published", async () => {
  // Only files that exist but aren't published should be reported. `gone.html` doesn't exist,
  // `../up.docx` leads out of the design, and one link to `old.docx` is in a comment. The other
  // starts with "/", which leads nowhere in the design without a host of its own.
  const folder = await makeFolder({
    "index.html":
      '<a href="docs/manual.docx#top">x</a><a href="gone.html">x</a><img src="a.png"><a href="../up.docx"><!-- <a href="old.docx"> -->',
    ...{ "docs/manual.docx": "", "old.docx": "" },
    "sub/page.html": "<a href='../docs/price%20list.xlsx'><a href=/old.docx>",
    "docs/price list.xlsx": "",
    "a.png": "",
  });
  const { files } = await listPublishableFiles(folder);
  const { missing } = await findBrokenReferences(folder, files);
  expect(missing).toEqual(["docs/manual.docx", "docs/price list.xlsx"]);
});

it("lists scripts and styles that only load at the top of a host", async () => {
  // Only published scripts and style sheets count. `c.js` is relative, `//cdn.example/c.js` is on
  // another host, `/gone.js` doesn't exist, and `/favicon.ico` is neither script nor style. The
  // query `?v=1` is cut off before the comparison.
  const folder = await makeFolder({
    "index.html": `<link href="/assets/a.css?v=1"><script src="/assets/b.js"></script><script src="c.js"></script>
      <script src="//cdn.example/c.js"></script><script src="/gone.js"></script><link href="/favicon.ico">`,
    ...{ "assets/a.css": "", "assets/b.js": "", "c.js": "", "favicon.ico": "" },
  });
  const { files } = await listPublishableFiles(folder);
  const { fromTop } = await findBrokenReferences(folder, files);
  expect(fromTop).toEqual(["/assets/a.css", "/assets/b.js"]);
});

// Each row has the files, the expected folder, the strategy and the candidates, if any. With
// `.git` at the top, a root index gives way to `dist` but not to `docs`. Among several nested
// pages the shallowest wins, so `a` comes before `b/c`. If no page is found, as with one seven
// folders deep, the result is the folder itself.
it.each([
  [["output/acme/index.html", "index.html"], "output/acme", "client-folder", undefined],
  [["index.html", "a/index.html"], "", "root-index", undefined],
  [["index.html", "dist/index.html", ".git/HEAD"], "dist", "single-nested", ["dist/index.html"]],
  [["index.html", "docs/index.html", ".git/HEAD"], "", "root-index", undefined],
  [["site/dist/index.html"], "site/dist", "single-nested", ["site/dist/index.html"]],
  [["b/c/index.html", "a/index.html"], "a", "multiple-nested-shallowest", ["a/index.html", "b/c/index.html"]],
  [["node_modules/x/index.html"], "", "no-index-fallback", undefined],
  [["1/2/3/4/5/6/7/index.html"], "", "no-index-fallback", undefined],
])("finds the design among %j", async (files, dir, strategy, candidates) => {
  const folder = await makeFolder(Object.fromEntries(files.map((file) => [file, ""])));
  expect(await resolveDesignIndex(folder, "acme")).toEqual({
    dir: join(folder, dir),
    strategy,
    ...(candidates && { candidates }),
  });
});
