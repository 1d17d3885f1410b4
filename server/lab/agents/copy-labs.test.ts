/*
 * Checks how Labs get into a card's worktree and what becomes of those copies when the card is
 * completed, using real git repositories. The usual path is to sync a Lab into the user's
 * checkout, copy a differing state of it into the worktree, let git or a pretend agent work there,
 * and then merge the card back. The copies must stay out of commits and must not block a merge,
 * but an agent's own edits to them must survive. Warnings are collected from the console, so a
 * test can also check why a Lab was not written.
 */
import { execFileSync } from "node:child_process";
import { mkdir, readdir, readFile, rm, symlink } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { git, makeRepo } from "../../../test/bench/index.js";
import {
  type CardCheckout,
  commit,
  isThere,
  makeCard,
  nothingSynced,
  write,
} from "../../agents/merging/card.fixture.js";
import { mergeAndCleanWorktree } from "../../agents/merging/merge-back.js";
import { blueprintOf, boardOf } from "../blueprint.fixture.js";
import { syncBlueprintFiles } from "../repository/sync-files.js";
import { createLabServices } from "../services.js";
import { BlueprintStore } from "../store/blueprint-store.js";
import { copyLabsIntoWorktree, writeNamedLabs } from "./copy-labs.js";

const MD = ".voxbury/blueprints/shop.md";
const JSON_FILE = ".voxbury/blueprints/shop.json";

let warnings: string[];
// Warnings of the copying code end up in console.error, so replacing it both keeps the output
// quiet and lets tests compare the exact lines.
beforeEach(() => {
  warnings = [];
  vi.spyOn(console, "error").mockImplementation((line: string) => void warnings.push(line));
});
afterEach(() => {
  vi.restoreAllMocks();
});

/**
 * The slug is fixed, so Labs made here share the file names shop.md and shop.json and differ by
 * folder, name or nodes.
 */
const labOf = (linkedDir: string, nodes = "a") =>
  blueprintOf({ linkedDir, syncSlug: "shop", boards: { root: boardOf(nodes) } });

/**
 * The copying code only needs `list` from the store, so a plain object is enough here.
 */
function copy({ repo, worktree }: CardCheckout, ...labs: ReturnType<typeof labOf>[]): Promise<void> {
  return copyLabsIntoWorktree(async () => ({ list: async () => labs }), repo, worktree);
}

function complete({ repo, worktree }: CardCheckout) {
  return mergeAndCleanWorktree(repo, worktree, "card", "main", { syncedKeys: nothingSynced });
}

const read = (folder: string, file = MD) => readFile(join(folder, file), "utf8");

/** Commits all changes that git sees, as an agent might do, and returns the committed paths. */
async function commitAll(worktree: string): Promise<string> {
  // The note lies in the same folder as the copies. It has to show up in the commit, which proves
  // that git hides the copied files and not their whole folder.
  await write(worktree, { "work.txt": "w", ".voxbury/blueprints/notes.txt": "mine" });
  await git(worktree, "add", "--all");
  await git(worktree, "commit", "--quiet", "--message", "Work");
  // An empty format drops the commit's header, which leaves only the paths.
  return git(worktree, "show", "--format=", "--name-only");
}

it("writes a Lab that was never synced if a card's prompt mentions its files, but no other Lab", async () => {
  const repo = await makeRepo();
  // Both Labs belong to the same folder and differ in their slug, so only the file name in the
  // prompt can tell them apart.
  const labs = [labOf(repo), { ...labOf(repo), id: crypto.randomUUID(), syncSlug: "other" }];
  await writeNamedLabs(async () => ({ list: async () => labs }), repo, `The Lab is at ${MD}. Build it.`);
  expect(await readdir(join(repo, ".voxbury/blueprints"))).toEqual(["shop.json", "shop.md"]);
});

describe("the copies of a card's Labs", () => {
  it("aren't in the agent's commits or in the user's own checkout", async () => {
    const card = await makeCard();
    const lab = labOf(card.repo);
    // This leaves the Lab's files uncommitted in the user's checkout. The copy below has another
    // name, so a write to the wrong place would change the content that is remembered here.
    await syncBlueprintFiles(lab);
    const before = await read(card.repo, JSON_FILE);
    await copy(card, { ...lab, name: "Newer" });
    expect(await read(card.worktree)).toContain("# Blueprint: Newer");
    expect(await git(card.worktree, "status", "--porcelain")).toBe("");

    expect(await commitAll(card.worktree)).toBe(".voxbury/blueprints/notes.txt\nwork.txt");
    expect(await complete(card)).toMatchObject({ kind: "landed" });
    expect(await isThere(card.worktree)).toBe(false);
    expect(await read(card.repo, JSON_FILE)).toBe(before);
    // Without this option git would shorten an untracked folder to one line. Both files are still
    // listed, so hiding the copies in the worktree doesn't hide the user's own files.
    expect(await git(card.repo, "status", "--porcelain", "--untracked-files=all")).toBe(
      `?? ${JSON_FILE}\n?? ${MD}`,
    );
    expect(warnings).toEqual([]);
  });

  it("are replaced by files that are committed in the meantime", async () => {
    const card = await makeCard({ files: { "a.txt": "1" } });
    const lab = labOf(card.repo);
    await copy(card, lab);
    // The worktree already holds its copies when the base commits files at the same paths, so
    // completing the card has to let the committed ones win.
    await syncBlueprintFiles({ ...lab, name: "Newer" });
    await git(card.repo, "add", "--all");
    await git(card.repo, "commit", "--quiet", "--message", "Lab");
    await write(card.worktree, { "a.txt": "2" });
    expect(await complete(card)).toMatchObject({ kind: "landed" });
    expect(await isThere(card.worktree)).toBe(false);
    expect(await read(card.repo)).toContain("# Blueprint: Newer");
    expect(await git(card.repo, "status", "--porcelain")).toBe("");
  });

  it("replace the repository's files, and are replaced when the base has a newer Lab", async () => {
    // The repository has its own ignore rule in the Labs' folder. It must keep working beside the
    // hiding of the copies, so old.bak below must not be committed.
    const repo = await makeRepo({ files: { "a.txt": "1\n", ".voxbury/blueprints/.gitignore": "*.bak" } });
    const lab = labOf(repo);
    await syncBlueprintFiles(lab);
    await git(repo, "add", "--all");
    await git(repo, "commit", "--quiet", "--message", "Lab");
    const card = { repo, worktree: join(repo, "../card") };
    // The branch starts after the Lab's commit, so the copies here overwrite tracked files. An
    // ignore rule alone doesn't hide changes to those, yet the status below may only show a.txt.
    await git(repo, "worktree", "add", "--quiet", "-b", "plenara/card", card.worktree);
    await copy(card, { ...lab, boards: { root: boardOf("a b") } });
    await write(card.worktree, { "a.txt": "card\n", ".voxbury/blueprints/old.bak": "" });
    expect(await git(card.worktree, "status", "--porcelain")).toBe(" M a.txt");
    expect(await commitAll(card.worktree)).toBe(".voxbury/blueprints/notes.txt\na.txt\nwork.txt");

    await syncBlueprintFiles({ ...lab, name: "Newest" });
    await commit(repo, {
      "a.txt": "base\n",
      [MD]: await read(repo),
      [JSON_FILE]: await read(repo, JSON_FILE),
    });
    // Both sides changed a.txt and the Lab's files. Only a.txt may count as a conflict, because
    // the card never committed its copies.
    expect(await complete(card)).toMatchObject({ reason: "conflict", files: ["a.txt"] });

    // The option keeps the card's text where both sides conflict. The merge has to work without
    // further steps, so the failed attempt before it must not leave copies that block it.
    await git(card.worktree, "merge", "--quiet", "--strategy-option=ours", "main");
    expect(await complete(card)).toMatchObject({ kind: "landed" });
    expect(await read(repo, "a.txt")).toBe("card\n");
    expect(await read(repo)).toContain("# Blueprint: Newest");
  });

  it("come with the command that the agent needs to merge a newer Lab", async () => {
    const repo = await makeRepo({ files: { "a.txt": "1\n" } });
    const lab = labOf(repo);
    await syncBlueprintFiles(lab);
    await git(repo, "add", "--all");
    await git(repo, "commit", "--quiet", "--message", "Lab");
    const card = { repo, worktree: join(repo, "../card") };
    await git(repo, "worktree", "add", "--quiet", "-b", "plenara/card", card.worktree);
    const drawn = { ...lab, boards: { root: boardOf("a b") } };
    await copy(card, drawn);
    // A real store is used with only its list replaced, so the text is made for exactly the Lab
    // that was copied.
    const store = Object.assign(new BlueprintStore(), { list: async () => [drawn] });
    const text = await createLabServices(async () => store).labBlock(card.worktree, repo);

    await syncBlueprintFiles({ ...lab, name: "Newest" });
    await commit(repo, { [MD]: await read(repo), [JSON_FILE]: await read(repo, JSON_FILE) });
    // Git won't overwrite the changed copies of tracked files, even though its status hides them.
    // This is the refusal that the command in the text is meant for.
    await expect(git(card.worktree, "merge", "main")).rejects.toThrow("would be overwritten");
    const command = /refuses a merge because of these files: `(.+)`$/.exec(text)?.[1] ?? "";
    // Runs the command just as the agent would, in the worktree. A failing command throws here and
    // ends the test.
    execFileSync("sh", ["-c", command], { cwd: card.worktree, stdio: "ignore" });
    await git(card.worktree, "merge", "--quiet", "main");
    expect(await read(card.worktree)).toContain("# Blueprint: Newest");
  });

  it.each([
    ["the repository holds it", true],
    ["it was never committed", false],
  ])(
    "are kept with their worktree if an agent has changed them, even if the base has a newer Lab: %s",
    async (_, isHeld) => {
      const repo = await makeRepo({ files: { "a.txt": "1\n" } });
      const lab = labOf(repo);
      await syncBlueprintFiles(lab);
      const commitLab = async (text: string) => {
        await git(repo, "add", "--all");
        await git(repo, "commit", "--quiet", "--allow-empty", "--message", text);
      };
      // In the second case the Lab's files are still untracked when the worktree is made, so the
      // branch doesn't contain them and the copies are new files there.
      if (isHeld) await commitLab("Lab");
      const card = { repo, worktree: join(repo, "../card") };
      await git(repo, "worktree", "add", "--quiet", "-b", "plenara/card", card.worktree);
      await copy(card, { ...lab, boards: { root: boardOf("a b") } });
      await write(card.worktree, { "a.txt": "card\n", [MD]: "what the agent knows" });
      await syncBlueprintFiles({ ...lab, name: "Newest" });
      await commitLab("Newer Lab");

      // The card's work lands, but the worktree stays because of the edited document. The JSON
      // copy isn't named, as the agent left it unchanged.
      expect(await complete(card)).toMatchObject({ kind: "landed", worktreeFiles: [MD] });
      expect(await read(card.worktree)).toBe("what the agent knows");
      expect(await read(repo)).toContain("# Blueprint: Newest");
      expect(await read(repo, "a.txt")).toBe("card\n");
    },
  );

  it("are written if the prompt mentions them, even if their folder doesn't exist yet", async () => {
    const card = await makeCard({ files: { "a.txt": "1" } });
    const labs = ["apps/billing", "apps/other"].map((name) => labOf(join(card.repo, name)));
    // The folders exist only in the user's checkout. Git doesn't track empty folders, so the
    // worktree has neither of them.
    for (const { linkedDir } of labs) await mkdir(linkedDir, { recursive: true });
    const prompt = `The Lab is at apps/billing/${MD}. Build it.`;
    await copyLabsIntoWorktree(async () => ({ list: async () => labs }), card.repo, card.worktree, prompt);
    expect(await read(card.worktree, `apps/billing/${MD}`)).toContain("# Blueprint: Shop");
    // Only the folder that the prompt mentions is created. The other Lab is skipped, because its
    // folder is missing in the worktree.
    expect(await readdir(join(card.worktree, "apps"))).toEqual(["billing"]);
    expect(await git(card.worktree, "status", "--porcelain")).toBe("");
    await write(card.worktree, { "a.txt": "2" });
    expect(await complete(card)).toMatchObject({ kind: "landed" });
    expect(await isThere(card.worktree)).toBe(false);
  });

  it("are written to the folder that the Lab describes, unless that isn't safe", async () => {
    const lib = await makeRepo();
    // Here .voxbury is a file, so no folder can be created below it.
    const repo = await makeRepo({ files: { "web/a.txt": "a", "file/.voxbury": "no folder" } });
    // A new worktree gets only an empty folder for a submodule, until the submodule is updated
    // there.
    await git(repo, "submodule", "--quiet", "add", lib, "lib");
    await symlink("web", join(repo, "link"));
    await git(repo, "add", "--all");
    await git(repo, "commit", "--quiet", "--message", "All");
    const card = { repo, worktree: join(repo, "../card") };
    await git(repo, "worktree", "add", "--quiet", "-b", "plenara/card", card.worktree);
    // The commit and thus the worktree keep the symlink, while the user's checkout now has a real
    // folder in its place. The check must therefore look at the worktree's own path.
    await rm(join(repo, "link"));
    await mkdir(join(repo, "link"));
    await mkdir(join(repo, "new"));

    const folders = ["web", "lib", "link", "new", "file"];
    await copy(card, ...folders.map((name) => ({ ...labOf(join(repo, name)), name })));
    expect(await read(card.worktree, `web/${MD}`)).toContain("# Blueprint: web");
    expect(await readdir(join(card.worktree, "lib"))).toEqual([]);
    const line = (name: string, reason: string) =>
      `[labs] Lab "${name}" not written into ${card.worktree}: ${reason}`;
    // The Labs are prepared at the same time, so the order of their warnings isn't fixed and has
    // to be sorted.
    expect(warnings.sort()).toEqual([
      line("file", `Could not create the blueprints directory: ${card.worktree}/file/.voxbury/blueprints`),
      line("lib", "its folder there is empty"),
      line("link", "its folder there is reached through a symlink"),
      line("new", "Linked directory does not exist"),
    ]);
    // Fetching the submodule fails if something was written into its folder, so this shows that
    // the folder was left alone.
    await git(card.worktree, "submodule", "--quiet", "update", "--init");
  });

  // The store itself can't be opened here, so there is one warning for the whole copy instead of
  // one for each Lab.
  it("log a warning if they fail, but don't stop the session's start", async () => {
    const card = await makeCard();
    const failing = async () => Promise.reject(new Error("no library"));
    await copyLabsIntoWorktree(failing, card.repo, card.worktree);
    expect(warnings).toEqual([`[labs] Labs not written into ${card.worktree}: no library`]);
  });
});
