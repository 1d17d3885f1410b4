/*
 * Checks what the studio code accepts as an export, which differences it finds between two
 * exports, and how it keeps its lists of publishes. A new sandbox and an empty exports folder come
 * before each test. `makeExport` writes a folder that passes the file checks, with its manifest
 * beside it; a test then spoils one property so that one particular check must refuse it.
 */
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { getStudioPublishesPath } from "../../store/paths.js";
import { changedBundleAssets, changedExportPages, checkStudioExport } from "./studio-exports.js";
import { addStudioPublish, readStudioPublishes } from "./studio-records.js";

let sandbox: Sandbox;
let root: string;
beforeEach(async () => {
  sandbox = openSandbox({ apply: true });
  root = join(sandbox.root, "exports");
  await mkdir(root);
});

const TIME = "2025-01-02T03-04-05-678Z";

async function makeExport(
  name: string,
  files: Record<string, string> = {},
  designId = "a.b",
): Promise<string> {
  const dir = join(root, name);
  await mkdir(dir, { recursive: true });
  // The caller's files are spread last, so they can replace the two defaults, which
  // `checkStudioExport` requires.
  for (const [file, text] of Object.entries({ "index.html": "", "studio-engine.js": "", ...files })) {
    await writeFile(join(dir, file), text);
  }
  await writeFile(
    `${dir}.json`,
    JSON.stringify({ designId, designDir: "/designs/a", bundle: { files: [] } }),
  );
  return dir;
}

describe("checkStudioExport", () => {
  it("returns the real folder, and what the studio recorded about the export", async () => {
    const dir = await makeExport(`a.b-${TIME}`);
    // "latest" would fail the name check. It passes because the link is resolved before the name
    // is read.
    await symlink(dir, join(root, "latest"));
    expect(await checkStudioExport(root, join(root, "latest"), "a.b")).toEqual({
      dir,
      manifest: { designId: "a.b", designDir: "/designs/a", bundle: { files: [], sha256: {} } },
    });
  });

  it("refuses any other folder that a page may name", async () => {
    const check = (folder: string, id = "a.b") => checkStudioExport(root, folder, id);
    await expect(checkStudioExport(`${root}-`, root, "a.b")).rejects.toThrow(
      `the studio exports folder does not exist: ${root}-`,
    );
    await expect(check(join(root, "gone"))).rejects.toThrow("export folder not found");
    // The link has a valid name and lies under the root, but leads out of it, so only its real
    // path gives it away.
    await symlink(sandbox.home, join(root, `a.b-${TIME}`));
    for (const folder of [root, join(root, `a.b-${TIME}`), sandbox.home]) {
      await expect(check(folder)).rejects.toThrow("the folder is not under the studio exports folder");
    }
    // In turn: the dot of the ID must match literally, the time needs milliseconds, and after
    // "a.b-" the rest "x-2025-…" is no time, so it belongs to a design "a.b-x".
    for (const name of ["axb-2025-01-02T03-04-05-678Z", "a.b-2025-01-02T03-04-05Z", `a.b-x-${TIME}`]) {
      const dir = await makeExport(name);
      await expect(check(dir)).rejects.toThrow(`not an export of a.b: ${name}`);
    }
    // The name fits design "c", but `makeExport` wrote its default ID "a.b" into the manifest.
    const other = await makeExport(`c-${TIME}`);
    await expect(check(other, "c")).rejects.toThrow("the manifest is for a.b, not c");
    await writeFile(`${other}.json`, "{");
    await expect(check(other, "c")).rejects.toThrow("the export manifest is unreadable: ");
    await mkdir(join(root, `d-${TIME}`));
    await expect(check(join(root, `d-${TIME}`), "d")).rejects.toThrow("the export has no index.html");
  });
});

it("finds what has changed for an update", async () => {
  const before = await makeExport("1", { "a.html": "a", "b.html": "b", "old.html": "" });
  const now = await makeExport("2", { "a.html": "a", "c.html": "c", "b.html": "new", "x.css": "" });
  // "old.html" exists only in the earlier export and "x.css" is no page, so neither is listed.
  expect(await changedExportPages(before, now)).toEqual(["b.html", "c.html"]);
  expect(await changedExportPages(now, now)).toEqual([]);
  // Null means there is nothing to compare with, unlike the empty list for no changes.
  expect(await changedExportPages(join(root, "gone"), now)).toBeNull();
  expect(changedBundleAssets({ a: "1", b: "1", c: "1" }, { d: "1", b: "2", a: "1" })).toEqual(["b", "d"]);
});

describe("the lists of the studio", () => {
  const publish = (version: number) => ({ version, url: "", publishedAt: "", slug: "s" });

  it("keep the newest fifty entries of each design", async () => {
    // Every plain object inherits "constructor", so a lookup that ignored ownership would find a
    // function instead of no list. Version 1 is the entry that falls out.
    for (let version = 1; version <= 51; version++) await addStudioPublish("constructor", publish(version));
    await addStudioPublish("b", publish(1));
    const versions = (await readStudioPublishes("constructor")).map(({ version }) => version);
    expect([versions.length, versions[0], versions.at(-1)]).toEqual([50, 51, 2]);
    expect(await readStudioPublishes("toString")).toEqual([]);
  });

  it("are never overwritten if they can't be read", async () => {
    await writeFile(getStudioPublishesPath(), "{");
    await expect(addStudioPublish("a", publish(1))).rejects.toThrow("refusing to overwrite it");
    await expect(readStudioPublishes("a")).rejects.toThrow("could not be read");
  });
});
