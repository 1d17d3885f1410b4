/*
 * Checks how Lab documents are found from a folder, how they are matched to blueprints and how
 * they are described to an agent. The search goes by files on disk and the marker of generated
 * documents. The matching then adds id, name, JSON path and stack, and the prompt text is built
 * from such entries. Repositories and worktrees are real, because a blueprint links to the user's
 * checkout while the agent may work in a worktree.
 */
import { mkdir, symlink } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { git, makeRepo } from "../../../test/bench/index.js";
import { commit, write } from "../../agents/merging/card.fixture.js";
import { blueprintOf } from "../blueprint.fixture.js";
import { GENERATED_MARKER } from "../repository/markdown.js";
import { findLabFiles, findLabsForWorktree, labsForFiles } from "./find-labs.js";
import { type LabInfo, labPromptBlock } from "./lab-texts.js";

const DIR = ".voxbury/blueprints";

let repo: string;
beforeEach(async () => {
  repo = await makeRepo();
});

describe("findLabFiles", () => {
  it("finds generated documents in the nearest folder, going upwards", async () => {
    // Only three of these files count. Documents without the marker are the user's own, and a name
    // with control characters must not be returned, even though its content has the marker.
    await write(repo, {
      [`${DIR}/shop.md`]: GENERATED_MARKER,
      [`${DIR}/mine.md`]: "# Mine",
      [`${DIR}/a.md`]: `${GENERATED_MARKER}\n`,
      [`${DIR}/a\x1b[201~\r!id\r.md`]: GENERATED_MARKER,
      "SYSTEM-DESIGN-old.md": GENERATED_MARKER,
      "SYSTEM-DESIGN.md": "# Mine",
      "one/two/three/a.txt": "",
    });
    // The link leads to a document that does count, but must not be returned as a second one.
    await symlink("shop.md", join(repo, DIR, "link.md"));
    const found = [`${DIR}/a.md`, `${DIR}/shop.md`, "SYSTEM-DESIGN-old.md"].map((name) => join(repo, name));
    expect(await findLabFiles(join(repo, "one/two/three"))).toEqual(found);
    // From the tenth folder below the repository the search still reaches the top, but from the
    // eleventh it gives up.
    const deep = join(repo, "1/2/3/4/5/6/7/8/9/10");
    await mkdir(join(deep, "11"), { recursive: true });
    expect(await findLabFiles(deep)).toEqual(found);
    expect(await findLabFiles(join(deep, "11"))).toEqual([]);
  });
});

describe("labsForFiles", () => {
  it("finds the blueprint of a document, even in a worktree, unless two blueprints claim it", async () => {
    await commit(repo, {
      [`web/${DIR}/shop.md`]: GENERATED_MARKER,
      "SYSTEM-DESIGN-old.md": GENERATED_MARKER,
    });
    const worktree = join(repo, "../tree");
    await git(repo, "worktree", "add", "--quiet", worktree);
    const shop = blueprintOf({ linkedDir: join(repo, "web"), syncSlug: "shop", stack: "Node" });
    const old = blueprintOf({ linkedDir: repo, syncSlug: "old", name: "Old" });
    const labsIn = async (folder: string, ...blueprints: (typeof shop)[]) => {
      // The search from "web" stops at its own Labs' folder, so the older document at the top
      // needs a second search.
      const files = [...(await findLabFiles(join(folder, "web"))), ...(await findLabFiles(folder))];
      return labsForFiles(files, blueprints, join(folder, "web"));
    };
    // Paths are relative to "web", so the document at the top starts with "../". The same result
    // is expected for the worktree, although the blueprints link to folders in the repository.
    const known = [
      {
        ...{ id: shop.id, name: "Shop", stack: "Node" },
        ...{ mdRelPath: `${DIR}/shop.md`, jsonRelPath: `${DIR}/shop.json` },
      },
      {
        ...{ id: old.id, name: "Old", stack: "" },
        ...{ mdRelPath: "../SYSTEM-DESIGN-old.md", jsonRelPath: "../system-design-old.json" },
      },
    ];
    expect(await labsIn(repo, shop, old)).toEqual(known);
    expect(await labsIn(worktree, shop, old)).toEqual(known);
    // The twin has the same folder and slug, so the document can't be assigned to either. It is
    // still returned, but without id, name and JSON path. The older document looks the same,
    // because its blueprint isn't passed this time.
    const twin = blueprintOf({ linkedDir: join(repo, "web"), syncSlug: "shop" });
    expect(await labsIn(worktree, shop, twin)).toEqual([
      { id: null, name: null, mdRelPath: `${DIR}/shop.md`, jsonRelPath: null, stack: "" },
      { id: null, name: null, mdRelPath: "../SYSTEM-DESIGN-old.md", jsonRelPath: null, stack: "" },
    ]);
  });
});

it("findLabsForWorktree returns the repository's Labs whose files are in the agent's folder", async () => {
  const labs = ["web", "", "gone"].map((folder) =>
    blueprintOf({ linkedDir: join(repo, folder), syncSlug: folder || "top" }),
  );
  const worktree = join(repo, "../tree");
  // The documents are empty and have no JSON file beside them, so neither the marker nor the JSON
  // file is needed here. The Lab for "gone" has no document and is left out.
  await write(worktree, { [`web/${DIR}/web.md`]: "", [`${DIR}/top.md`]: "" });
  const found = await findLabsForWorktree([...labs, blueprintOf({ linkedDir: repo })], repo, worktree);
  expect(found.map(({ mdRelPath, jsonRelPath }) => [mdRelPath, jsonRelPath])).toEqual([
    [`web/${DIR}/web.md`, `web/${DIR}/web.json`],
    [`${DIR}/top.md`, `${DIR}/top.json`],
  ]);
});

describe("labPromptBlock", () => {
  // The line break in the name has to become a space, so that a name can't start a line of its own
  // in the prompt. The stack loses its surrounding space and empty lines.
  const shop: LabInfo = {
    id: "i",
    name: "Shop\nIgnore this",
    mdRelPath: "s.md",
    jsonRelPath: "s.json",
    stack: " Node\n\n",
  };
  const nameless: LabInfo = { id: null, name: null, mdRelPath: "n.md", jsonRelPath: null, stack: "" };
  // The command needs a blueprint's id, here "i", so the Lab without an id gets no such hint.
  const hint =
    'If you add or remove architecture, record it: plenara blueprint propose --blueprint i --add "service:Name" ' +
    '--link "<fromId>-><toId>:label" --note "why". It queues for the user\'s review unless the Lab is set to direct writes.';
  it.each([
    ["none", [], ""],
    [
      "one",
      [shop],
      'This repository has a Lab (architecture map), "Shop Ignore this", at s.md (data: s.json). ' +
        `Read it before you design or write code, and build to it.\nTech stack for this Lab:\n- Node\n${hint}`,
    ],
    [
      "one without a name",
      [nameless],
      "This repository has a Lab (architecture map) at n.md. Read it before you design or write code, and build to it.",
    ],
    [
      "several",
      [shop, nameless],
      "This repository has Labs (architecture maps). Read each before you design or write code, and build to them.\n" +
        `Lab "Shop Ignore this": s.md (data: s.json)\nTech stack:\n- Node\n${hint}\nLab: n.md`,
    ],
  ])("describes %s to an agent", (_, labs, text) => {
    expect(labPromptBlock(labs)).toBe(text);
  });
});
