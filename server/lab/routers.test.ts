/*
 * Calls the blueprint procedures directly on a server context that works on a sandbox with a real
 * git repository. Input checks, error codes and effects on disk are thus tested together. Each
 * test gets its own sandbox, context and repository. Where the router can't set up or show a
 * state, the tests use the context itself: its project registry, its board managers and `ctx.lab`.
 */
import { mkdir, readdir, readFile, rm, symlink, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import { git, makeRepo, openSandbox, type Sandbox } from "../../test/bench/index.js";
import { createAppCaller } from "../api/app-router.js";
import type { OpenedContext } from "../boot/create-server-context.js";
import { createServerContext } from "../boot/create-server-context.js";
import { cardInput } from "../store/board/project.fixture.js";
import { getBlueprintImageTmpDir } from "../store/paths.js";
import { boardOf } from "./blueprint.fixture.js";

let sandbox: Sandbox;
let ctx: OpenedContext;
let app: ReturnType<typeof createAppCaller>["blueprint"];
let repo: string;
beforeEach(async () => {
  sandbox = openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  app = createAppCaller(ctx).blueprint;
  repo = await makeRepo({ sandbox, files: { "web/a.txt": "a" } });
});

const create = async (name: string, dir: string) => (await app.create({ name, dir })).id;

/**
 * `as const` keeps "service" as a literal type. A plain string wouldn't fit an input that lists
 * the allowed types.
 */
const change = {
  boardKey: "root",
  addNodes: [{ ref: "r1", type: "service" as const, name: "Billing" }],
};

describe("a blueprint", () => {
  it("returns errors that the page can handle", async () => {
    const blueprintId = await create("Shop", repo);
    // Read before the save below, so its `updatedAt` is out of date by the time the conflict row
    // sends it.
    const before = await app.get({ blueprintId });
    const root = { blueprintId, boardKey: "root" };
    await app.saveBoard({ ...root, board: boardOf("a") });
    // A well-formed id gets past the input schema and fails at the lookup, with NOT_FOUND.
    // "../config" already fails at the schema, with BAD_REQUEST.
    const gone = { blueprintId: crypto.randomUUID() };
    // Everything a custom type needs except its name, so the blank name is the one thing left to
    // refuse.
    const look = { description: "", icon: "bolt", color: "sky", shape: "card", domain: "flow" } as const;
    // The rows hold functions, not promises. The calls then run one by one, and no rejection goes
    // unhandled before the loop gets to it.
    const calls: [() => Promise<unknown>, string, string][] = [
      [() => app.get(gone), "NOT_FOUND", "Blueprint not found"],
      [() => app.get({ blueprintId: "../config" }), "BAD_REQUEST", "Invalid blueprint id"],
      [
        () => app.saveBoard({ ...root, board: boardOf("b"), expectedUpdatedAt: before.updatedAt }),
        "CONFLICT",
        "This blueprint changed since this view loaded — reload before saving again",
      ],
      [() => app.acceptProposal({ blueprintId, proposalId: "x" }), "NOT_FOUND", "Proposal not found"],
      [() => app.deleteBoard(root), "BAD_REQUEST", "Cannot delete the root board"],
      [
        () => app.duplicateNode({ ...root, nodeId: "b" }),
        "BAD_REQUEST",
        "That node is no longer on this board",
      ],
      [() => app.rename({ blueprintId, name: " " }), "BAD_REQUEST", "Design name cannot be empty"],
      [
        () => app.setLinkedDir({ blueprintId, linkedDir: "/none" }),
        "BAD_REQUEST",
        "Directory does not exist",
      ],
      [() => app.convertLegacy({ dir: "/none" }), "BAD_REQUEST", "Directory does not exist"],
      [
        () => app.createCustomType({ blueprintId, ...look, name: " " }),
        "BAD_REQUEST",
        "Custom type name is required",
      ],
    ];
    for (const [call, code, message] of calls) {
      // The message is compared in part, since an error from an input schema can have more text
      // around it.
      await expect(call()).rejects.toMatchObject({ code, message: expect.stringContaining(message) });
    }
  });

  it("applies proposals of agents at once if the user has allowed that", async () => {
    const blueprintId = await create("Shop", repo);
    // A new blueprint is in "propose" mode, so the change waits and nothing is applied.
    expect(await app.propose({ blueprintId, proposal: change })).toMatchObject({
      mode: "propose",
      applied: [],
    });
    await app.setWriteMode({ blueprintId, writeMode: "direct" });
    expect(await app.propose({ blueprintId, proposal: change })).toEqual({
      ...{ mode: "direct", proposalId: null, applied: ['Added service "Billing"'], skipped: [] },
    });
    // Switching the mode neither applies nor drops the earlier proposal. The one node comes from
    // the direct change, and the first proposal is still pending.
    expect(await app.listAll()).toMatchObject([{ boardCount: 1, nodeCount: 1, pendingProposals: 1 }]);
    expect((await app.undo({ blueprintId, boardKey: "root" })).undone).toBe(true);
  });
});

it("lists the blueprints for a folder, even for an agent in a worktree", async () => {
  // The worktree lies next to the repository, not in it, so comparing plain paths would find no
  // relation to the blueprints.
  const worktree = join(repo, "../tree");
  await git(repo, "worktree", "add", "--quiet", worktree);
  await symlink(repo, join(sandbox.root, "link"));
  // Linked through a symlink, yet expected as "self" for the real path. This fails if paths are
  // compared without resolving links.
  await create("Shop", join(sandbox.root, "link"));
  await create("Web", join(repo, "web"));
  // Has no relation to the repository. `toEqual` below fails if it's listed anyway.
  await create("Other", sandbox.home);
  const relations = async (dir: string) =>
    Object.fromEntries((await app.list({ dir })).map(({ name, relation }) => [name, relation]));
  expect(await relations(repo)).toEqual({ Shop: "self", Web: "descendant" });
  // `web` in the worktree stands for `web` in the repository: "Web" is linked to that folder
  // itself, and "Shop" to the one above it.
  expect(await relations(join(worktree, "web"))).toEqual({ Shop: "ancestor", Web: "self" });
});

it("imports files of an older version only once, even if two requests do it at the same time", async () => {
  const design = { id: crypto.randomUUID(), name: "Shop", boards: { root: boardOf("a") } };
  const file = JSON.stringify({ generatedBy: "plenara-designer", design });
  // The slug "shop" in the result comes from this file name.
  await writeFile(join(repo, "system-design-shop.json"), file);
  const results = await Promise.all([1, 2].map(() => app.convertLegacy({ dir: repo })));
  // Flattened, because either request may win. One entry in total means that the design was
  // imported once.
  expect(results.flatMap(({ converted }) => converted)).toEqual([
    { slug: "shop", name: "Shop", imported: true },
  ]);
  // The request that comes second doesn't report the file as skipped either.
  expect(results.flatMap(({ skipped }) => skipped)).toEqual([]);
  // The import keeps the id from the file, and links the blueprint to the folder where the file
  // was found.
  expect(await app.list({ dir: repo })).toMatchObject([{ id: design.id, relation: "self" }]);
  // Empty until the sync below has written the document that the block points to.
  expect(await ctx.lab.labBlock(join(repo, "web"))).toBe("");
  await app.sync({ blueprintId: design.id });
  // Focus calls `labBlock` without a repository.
  expect(await ctx.lab.labBlock(join(repo, "web"))).toContain('"Shop", at ../.voxbury/blueprints/shop.md');
});

describe("blueprint.buildTarget", () => {
  it("finds the innermost project and its open card", async () => {
    // Both projects contain the blueprint's folder, so the result shows that the nearer one wins.
    await ctx.registry.add(sandbox.root, "Outer");
    const { id } = await ctx.registry.add(repo, "Inner");
    // Linked to a subfolder, so the paths in the prompt must start with `web/`, relative to the
    // repository.
    const blueprintId = await create("Shop", join(repo, "web"));
    const board = await ctx.getBoardManager("inner");
    // This card and the one in "done" have the right title but must not count as open, hence
    // `openBuildCard: null` below.
    const trashed = await board.createCard(cardInput("Build Shop"));
    await board.trashCard(trashed.id);
    await board.createCard(cardInput("Build Shop", { columnId: "done" }));
    const target = await app.buildTarget({ blueprintId });
    expect(target).toMatchObject({
      ...{ kind: "project", project: { slug: id, name: "Inner" }, openBuildCard: null, title: "Build Shop" },
      prompt: expect.stringContaining(
        "at web/.voxbury/blueprints/shop.md (data: web/.voxbury/blueprints/shop.json)",
      ),
    });
    const open = await board.createCard(cardInput("Build Shop", { columnId: "review" }));
    expect(await app.buildTarget({ blueprintId })).toMatchObject({
      openBuildCard: { id: open.id, title: "Build Shop" },
    });
  });

  it("returns a repository that isn't a project yet, and a project with several repositories", async () => {
    // The home folder of the sandbox is in no repository, which gives the null `repoRoot`.
    const [inside, outside] = [await create("In", join(repo, "web")), await create("Out", sandbox.home)];
    expect(await app.buildTarget({ blueprintId: inside })).toEqual({ kind: "none", repoRoot: repo });
    expect(await app.buildTarget({ blueprintId: outside })).toEqual({ kind: "none", repoRoot: null });
    // The folder above the repository becomes the project, so the blueprint's repository is no
    // longer the project's own root.
    await ctx.registry.add(join(repo, ".."), "Several");
    expect(await app.buildTarget({ blueprintId: inside })).toMatchObject({ kind: "multiRepo" });
  });
});

describe("blueprint.sync", () => {
  it("only accepts images from the upload folder, and always removes them", async () => {
    const blueprintId = await create("Shop", repo);
    const area = getBlueprintImageTmpDir(blueprintId);
    const root = (name: string) => ({ boardKey: "root", sourcePath: join(area, name) });
    // Fills the upload folder anew for every call, because a sync removes uploads even when it
    // fails.
    const sync = async (...images: { boardKey: string; sourcePath: string }[]) => {
      await mkdir(area, { recursive: true });
      await writeFile(join(area, "a.png"), "a");
      // One byte more than 10 MiB, which is 10,485,761 bytes.
      await writeFile(join(area, "large.png"), new Uint8Array(10 * 1024 * 1024 + 1));
      // If the link were followed, the server's configuration would end up in the repository as a
      // picture.
      await symlink(join(sandbox.dataDir, "config.json"), join(area, "link.png"));
      // Turns a failure into its message, so that the check for leftovers runs after a refusal
      // too.
      const answer = await app.sync({ blueprintId, images }).catch((error: Error) => error.message);
      const left = await readdir(area);
      // Looks just at files that the request named. The others may stay, as they could belong to
      // another window.
      expect(left.filter((name) => images.some(({ sourcePath }) => sourcePath.endsWith(name)))).toEqual([]);
      // Without this, the next call would fail to create `link.png` again. The last check below
      // also needs the folder gone.
      await rm(area, { recursive: true });
      return answer;
    };
    expect(await sync(root("a.png"), root("a.png"))).toBe("Duplicate board: root");
    // Plain objects inherit a `constructor` property, so a lookup that doesn't insist on own keys
    // would accept this board.
    expect(await sync({ ...root("a.png"), boardKey: "constructor" })).toBe("Unknown board: constructor");
    expect(await sync(root("../../a.png"))).toBe("Image path outside the upload area");
    expect(await sync(root("link.png"))).toBe("Image path is a symlink: link.png");
    expect(await sync(root("large.png"))).toBe("Image too large: large.png");
    expect(await sync(root("none.png"))).toBe("Uploaded image missing: none.png");
    // None of the refused calls has written anything: images are checked before the repository is
    // touched.
    expect(await readdir(repo)).not.toContain(".voxbury");
    expect(await sync(root("a.png"))).toMatchObject({ ok: true });
    expect(await app.sync({ blueprintId, images: [root("a.png")] }).catch(String)).toContain(
      "No uploaded images found",
    );
  });

  it("keeps what another window has uploaded in the meantime, and removes old uploads", async () => {
    const blueprintId = await create("Shop", repo);
    const area = getBlueprintImageTmpDir(blueprintId);
    await mkdir(area, { recursive: true });
    for (const name of ["a.png", "b.png", "old.png"]) await writeFile(join(area, name), name);
    const yesterday = new Date(Date.now() - 24 * 60 * 60_000);
    // Sets the modification time back by a day, which makes this upload old. No request names it.
    await utimes(join(area, "old.png"), yesterday, yesterday);
    const sync = (name: string) =>
      app.sync({ blueprintId, images: [{ boardKey: "root", sourcePath: join(area, name) }] });
    // Both run at the same time, and neither may delete the upload that the other still needs.
    expect(await Promise.all([sync("a.png"), sync("b.png")])).toMatchObject([{ ok: true }, { ok: true }]);
    // The folder itself is gone, so `old.png` was removed as well.
    await expect(readdir(area)).rejects.toThrow("ENOENT");
  });

  it("runs one after another, and ends with the newest text", async () => {
    const blueprintId = await create("Shop", repo);
    const names = ["One", "Two", "Three"];
    // The renames and syncs of the three chains overlap, so it isn't fixed which name comes last.
    await Promise.all(
      names.map(async (name) => {
        await app.rename({ blueprintId, name });
        await app.sync({ blueprintId });
      }),
    );
    const folder = join(repo, ".voxbury/blueprints");
    // Relies on the order of the names: `.json` comes before `.md`.
    const [json = "", md = ""] = await readdir(folder);
    // Asks the store for the final name instead of expecting "Three". Both files must agree with
    // it.
    const { name } = await app.get({ blueprintId });
    expect(JSON.parse(await readFile(join(folder, json), "utf8")).design.name).toBe(name);
    expect(await readFile(join(folder, md), "utf8")).toContain(`# Blueprint: ${name}\n`);
  });
});
