/*
 * Runs syncs and copies against real temporary folders and compares what is on disk afterwards
 * with what should be there. Before each test, a new repository folder, a folder next to it and a
 * blueprint linked to the repository are set up. The tests plant files with `put`, call
 * `syncBlueprintFiles` or `prepareCopy`, and read the folders back. The refusals share one test
 * body, so a row just prepares the disk and names the expected reason.
 */
import { execFileSync } from "node:child_process";
import { lstat, mkdir, readdir, readFile, readlink, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { openSandbox } from "../../../test/bench/index.js";
import { blueprintOf, boardOf } from "../blueprint.fixture.js";
import { GENERATED_MARKER } from "./markdown.js";
import { prepareCopy, syncBlueprintFiles } from "./sync-files.js";

const DIR = ".voxbury/blueprints";

let folder: string;
let outside: string;
let lab: ReturnType<typeof blueprintOf>;
beforeEach(async () => {
  const { root } = openSandbox();
  // `outside` lies next to the repository, so a link to it leaves the linked directory.
  [folder, outside] = [join(root, "repo"), join(root, "outside")];
  await mkdir(folder);
  await mkdir(outside);
  // Two boards, so that a sync can be given pictures for both, for one or for none.
  lab = blueprintOf({ linkedDir: folder, syncSlug: "shop", boards: { root: boardOf("a"), a: boardOf("b") } });
});

const at = (name: string) => join(folder, DIR, name);

/**
 * Paths are relative to the linked folder, and missing parents are created. Writing an empty `x`
 * into `DIR` is therefore a short way to make that folder exist.
 */
async function put(files: Record<string, string>): Promise<void> {
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), text);
  }
}

/**
 * The upload lies outside the repository. A second call for the same board overwrites it, which is
 * how a test supplies a newer picture.
 */
async function imageOf(boardKey: string, bytes = boardKey) {
  const sourcePath = join(outside, `${boardKey}.upload`);
  await writeFile(sourcePath, bytes);
  return { boardKey, sourcePath };
}

/** Returns the exact content of a folder. */
async function contentOf(top: string): Promise<Record<string, string>> {
  const names = (await readdir(top, { recursive: true })).sort();
  const entries = names.map(async (name): Promise<[string, string]> => {
    // `lstat` describes a link itself, so a link to nothing is recorded instead of failing.
    const [path, stats] = [join(top, name), await lstat(join(top, name))];
    if (stats.isSymbolicLink()) return [name, `link to ${await readlink(path)}`];
    // Opening a pipe that has no writer would block, so anything but a regular file is recorded by
    // its mode, which includes the file type. With latin1 every byte becomes one character, so two
    // different contents can't look equal.
    return [name, stats.isFile() ? await readFile(path, "latin1") : `mode ${stats.mode}`];
  });
  return Object.fromEntries(await Promise.all(entries));
}

/**
 * The generator is right but the id is random, so just the comparison of ids can tell that this
 * file is foreign.
 */
const foreignJson = JSON.stringify({ generatedBy: "plenara-designer", design: { id: crypto.randomUUID() } });

describe("a sync", () => {
  it("writes files that others can read, and exactly the given images", async () => {
    expect(await syncBlueprintFiles(lab, [await imageOf("root"), await imageOf("a")])).toEqual({
      ok: true,
      wrote: ["shop.md", "shop.json", "shop.assets/root.png", "shop.assets/a.png"].map(at),
    });
    expect(await readFile(at("shop.md"), "utf8")).toContain("![Root › A](shop.assets/a.png)");
    expect(JSON.parse(await readFile(at("shop.json"), "utf8")).design).toEqual({
      ...{ id: lab.id, name: "Shop", linkedDir: folder, boards: lab.boards, customTypes: [] },
    });
    const modes = ["shop.md", "shop.json", "shop.assets/a.png"].map(
      async (name) => (await lstat(at(name))).mode,
    );
    // The mask drops the file type: 0o100644 & 0o777 is 0o644.
    expect((await Promise.all(modes)).map((mode) => mode & 0o777)).toEqual([0o644, 0o644, 0o644]);

    // `root` isn't given this time, so its picture from the first sync has to go. The file names
    // stay, because they come from the slug and not from the name.
    await syncBlueprintFiles({ ...lab, name: "Store" }, [await imageOf("a", "new")]);
    expect(await readdir(at("shop.assets"))).toEqual(["a.png"]);
    await syncBlueprintFiles(lab);
    expect(await readdir(join(folder, DIR))).toEqual(["shop.json", "shop.md"]);
  });

  it.each<[string, () => Promise<unknown>, string]>([
    [
      "a hand-written document",
      () => put({ [`${DIR}/shop.md`]: "# Shop" }),
      "shop.md exists and was not generated from a blueprint",
    ],
    [
      "another blueprint's data",
      () => put({ [`${DIR}/shop.md`]: GENERATED_MARKER, [`${DIR}/shop.json`]: foreignJson }),
      "shop.json exists and belongs to a different blueprint",
    ],
    [
      "half a file",
      () => put({ [`${DIR}/shop.json`]: "{" }),
      "shop.json exists and belongs to a different blueprint",
    ],
    [
      "somebody's own pictures",
      () => put({ [`${DIR}/shop.assets/root.png`]: "mine", [`${DIR}/shop.assets/logo.png`]: "mine" }),
      "shop.assets exists and was not generated from a blueprint",
    ],
    [
      "a link as the folder",
      async () => {
        // The target is inside the repository, so the refusal is about the link itself and not
        // about leaving the linked directory.
        await mkdir(join(folder, ".voxbury"));
        await mkdir(join(folder, "inside"));
        await symlink("../inside", join(folder, DIR));
      },
      "blueprints is a symlink; refusing to sync through it",
    ],
    [
      "a link above the folder",
      () => symlink(outside, join(folder, ".voxbury")),
      "resolves outside the linked directory",
    ],
    [
      "a link to nothing above the folder",
      () => symlink(join(outside, "none"), join(folder, ".voxbury")),
      "Could not create the blueprints directory",
    ],
    [
      "a link as the document",
      async () => {
        // The target carries the marker, so a check that followed the link would take the document
        // for a generated one.
        await put({ "real.md": GENERATED_MARKER, [`${DIR}/x`]: "" });
        await symlink("../../real.md", at("shop.md"));
      },
      "shop.md exists and was not generated from a blueprint",
    ],
    [
      "a link as the folder of pictures",
      async () => {
        await put({ [`${DIR}/x`]: "", "pictures/root.png": "mine" });
        await symlink("../../pictures", at("shop.assets"));
      },
      "shop.assets is a symlink; refusing to sync through it",
    ],
    ...["shop.md", "shop.json", "shop.assets"].map((name): [string, () => Promise<unknown>, string] => [
      `a pipe as ${name}`,
      async () => {
        await put({ [`${DIR}/x`]: "" });
        // Node has no function that creates a named pipe, hence the command. A sync that tried to
        // read the pipe would hang until the test times out.
        execFileSync("mkfifo", [at(name)]);
      },
      `${name} exists and`,
    ]),
  ])("refuses %s, and changes nothing", async (_, prepare, reason) => {
    await prepare();
    // Taken after `prepare`, so that the planted files count as the starting point. It covers
    // `outside` too, because some rows link to it.
    const before = [await contentOf(folder), await contentOf(outside)];
    // No pictures are given, which is the case where `syncPictures` deletes the whole assets
    // folder. A check that wrongly passed would lose files here.
    expect(await syncBlueprintFiles(lab)).toEqual({ ok: false, reason: expect.stringContaining(reason) });
    expect([await contentOf(folder), await contentOf(outside)]).toEqual(before);
  });

  it("continues after an interrupted sync", async () => {
    // No JSON file proves ownership here, but the names are ones that a sync itself uses. Compare
    // the refused folder above, which also holds `logo.png`.
    await put({
      [`${DIR}/shop.assets/root.png`]: "half",
      [`${DIR}/shop.assets/${crypto.randomUUID()}.png.tmp`]: "half",
      [`${DIR}/shop.md.tmp`]: "half",
    });
    expect(await syncBlueprintFiles(lab, [await imageOf("a")])).toMatchObject({ ok: true });
    expect(await readdir(at("shop.assets"))).toEqual(["a.png"]);
  });

  it("removes its files in the old layout, the JSON file last, and names the files that aren't its own", async () => {
    const ours = JSON.stringify({ generatedBy: "plenara-designer", design: { id: lab.id } });
    // Each old set lacks one proof: the unnamed one has our JSON file but no marker, the named one
    // has the marker but no JSON file.
    await put({
      "SYSTEM-DESIGN.md": "# Mine",
      "system-design.json": ours,
      "SYSTEM-DESIGN-shop.md": GENERATED_MARKER,
      "SYSTEM-DESIGN-shop.assets/root.png": "old",
    });
    expect(await syncBlueprintFiles(lab)).toMatchObject({
      warnings: [
        "Left SYSTEM-DESIGN.md in place: it does not carry the voxbury marker",
        "Left SYSTEM-DESIGN-shop.md in place: system-design-shop.json does not prove it belongs to this blueprint",
      ],
    });
    // With this proof, the next sync can remove the named set. Deleting the JSON file first would
    // do the reverse: an interrupted removal would strand the rest.
    await put({ "system-design-shop.json": ours });
    await syncBlueprintFiles(lab);
    expect((await readdir(folder)).sort()).toEqual([".voxbury", "SYSTEM-DESIGN.md"]);
  });
});

it("only copies files to another checkout that have changed, and shows the images that exist there", async () => {
  const copy = async () => {
    // "/elsewhere" needn't exist, because `prepareCopy` checks the target and not the blueprint's
    // own folder.
    const prepared = await prepareCopy({ ...lab, linkedDir: "/elsewhere" }, folder);
    return prepared.ok && prepared.write();
  };
  // Puts the blueprint's id into the foreign file, which makes it ours and allows the copy.
  await put({ [`${DIR}/shop.json`]: foreignJson.replace(/"id":"[^"]+"/, `"id":"${lab.id}"`) });
  await put({ [`${DIR}/shop.assets/a.png`]: "a" });
  expect(await copy()).toEqual([at("shop.md"), at("shop.json")]);
  expect(await readFile(at("shop.md"), "utf8")).toContain("shop.assets/a.png");
  // The new text has a later `generatedAt`, but `isWritten` ignores that, so nothing is written.
  expect(await copy()).toEqual([]);
});
