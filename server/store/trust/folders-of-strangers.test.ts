/*
 * Builds repositories in states that a stranger's archive or a later pull could leave behind, and
 * checks which findings the scan lists for them. Each table row changes a new repository with real
 * git commands or plain file operations, and `findings` then turns the result of
 * `folderTrustState` into short strings. The first table expects exactly the named finding. The
 * second expects none, both for the folder that its row returns and for a new subfolder of it, so
 * that ordinary layouts don't bother the user.
 */
import { createHash } from "node:crypto";
import { appendFile, mkdir, readdir, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { describe, expect, it } from "vitest";
import { git, makeRepo } from "../../../test/bench/index.js";
import { folderTrustState } from "./folder-trust.js";
import { writeFiles, writeProgram } from "./trust.fixture.js";

/**
 * An allowed entry would still be listed here, just with the mark null. An empty result therefore
 * means that the scan found nothing, not that something was approved.
 */
const findings = async (folder: string) => {
  const { entries } = await folderTrustState(folder, "cursor", { fresh: true });
  return entries.map(({ key, source }) => `${key} (${source})`);
};

/** A plain folder that git treats as a repository, with everything that can be committed. */
const asRepository = (folder: string, config = "") => ({
  [`${folder}/HEAD`]: "ref: refs/heads/main\n",
  [`${folder}/config`]: `[core]\n\trepositoryformatversion = 0\n\tbare = false\n${config}`,
  [`${folder}/objects/.k`]: "",
  [`${folder}/refs/.k`]: "",
});
/**
 * These lines count as keys of `[core]` because `asRepository` puts them right after that
 * section's own keys. Git resolves the work tree relative to the git folder, so "." makes one
 * folder both at once. Git runs the value of `fsmonitor` as a command when it looks for changed
 * files.
 */
const PROGRAM = '\tworktree = .\n\tfsmonitor = "touch ran; false"\n';

/** Renames a file in git's index. Both names must have the same length. */
async function renameInIndex(gitDir: string, from: string, to: string): Promise<void> {
  const path = join(gitDir, "index");
  const index = await readFile(path);
  // Overwrites the name in place, at its first occurrence. The index also stores each name's
  // length and pads its entries, so a name of another length would damage the entry or what
  // follows it.
  index.write(to, index.indexOf(from), "latin1");
  // The last 20 bytes are the SHA-1 checksum of everything before them. `subarray` shares memory
  // with `index`, so the body already has the new name. With the old checksum, git would reject
  // the index as corrupt.
  const body = index.subarray(0, -20);
  await writeFile(path, Buffer.concat([body, createHash("sha1").update(body).digest()]));
}

/**
 * The name decides where the git folder lies, while the checkout is `lib` in either case. With the
 * name "a/b", the settings are in `.git/modules/a/b/config`. Git commands that run in the returned
 * folder change that file, not the settings of the outer repository.
 */
async function addSubmodule(repo: string, name = "lib"): Promise<string> {
  await git(repo, "submodule", "--quiet", "add", "--name", name, await makeRepo(), "lib");
  return join(repo, "lib");
}

/** Creates a repository with a hook next to the folder, as an archive could contain it. */
async function makeNeighbour(repo: string): Promise<void> {
  // A push to a local path runs the receiving repository's hooks on this computer. That is why a
  // `post-receive` outside the scanned folder matters.
  await git(repo, "clone", "--quiet", "--bare", repo, "../b.git");
  await writeProgram(join(repo, "../b.git/hooks/post-receive"));
}

/**
 * Three places where git finds the target of a push. Relative paths start at the checkout that
 * pushes: `../b.git` from the repository and `../../b.git` from its submodule in `lib` lead to the
 * same neighbour.
 */
const PUSHES: [name: string, lead: (repo: string) => Promise<unknown>][] = [
  ["a branch", (repo) => git(repo, "config", "branch.main.pushRemote", "../b.git")],
  ["a file", (repo) => writeFiles(repo, { ".git/remotes/b": "URL: ../b.git\n" })],
  ["a submodule", async (repo) => git(await addSubmodule(repo), "config", "remote.b.url", "../../b.git")],
];

describe("somebody else's folder", () => {
  it.each<[string, (repo: string) => Promise<unknown>, string[]]>([
    [
      "a folder that git takes for a repository",
      (repo) => writeFiles(repo, asRepository("docs", PROGRAM)),
      ["core.fsmonitor (docs/config)"],
    ],
    [
      "one around whose files an archive has put the git folder",
      async (repo) => {
        await writeFiles(repo, asRepository("docs", PROGRAM));
        // Moves the content of the git folder one level up, so that the git folder encloses the
        // work tree. The emptied `.git` must go before a file of the same name can point to "..".
        for (const name of await readdir(join(repo, ".git"))) {
          await rename(join(repo, ".git", name), join(repo, "..", name));
        }
        await rm(join(repo, ".git"), { recursive: true });
        await writeFiles(repo, { ".git": "gitdir: ..\n" });
      },
      ["core.fsmonitor (docs/config)"],
    ],
    [
      "one whose files lie outside",
      (repo) => writeFiles(repo, asRepository("docs", "\tworktree = ../../..\n")),
      ["core.worktree (docs/config)"],
    ],
    [
      "one that git ignores",
      (repo) => writeFiles(repo, { ".gitignore": "build", ...asRepository("build/x", PROGRAM) }),
      ["core.fsmonitor (build/x/config)"],
    ],
    [
      "a repository inside that git doesn't list",
      async (repo) => {
        // The outer repository never adds the inner one, neither as files nor as a submodule. The
        // expected source is still relative to the outer folder.
        const inner = await makeRepo({ at: join(repo, "vendor/lib") });
        await writeProgram(join(inner, ".git/hooks/post-checkout"));
      },
      ["post-checkout (vendor/lib/.git/hooks/post-checkout)"],
    ],
    [
      "one beside files that git tracks",
      async (repo) => {
        await writeFiles(repo, { "docs/a.md": "" });
        // Must come before `init`. Afterwards git would take `docs` for a repository of its own
        // and no longer track the files in it.
        await git(repo, "add", "docs");
        await git(repo, "init", "--quiet", "docs");
        await git(join(repo, "docs"), "config", "core.fsmonitor", "x");
      },
      ["core.fsmonitor (docs/.git/config)"],
    ],
    [
      "one whose name is no text",
      async (repo) => {
        await writeFiles(repo, asRepository("docs", PROGRAM));
        // The byte 0xff never occurs in valid UTF-8. The path has to be a buffer, because Node
        // would encode the same character in a string as two valid bytes.
        await rename(join(repo, "docs"), Buffer.from(`${repo}/\xff`, "latin1"));
      },
      ["(unreadable file list) (.)"],
    ],
    [
      "one that names files outside",
      async (repo) => {
        await writeFiles(repo, { ...asRepository("docs", "\tworktree = .\n"), "docs/plain": "" });
        // `docs` is its own git folder, so both paths are given as ".". The name "plain" then
        // becomes "../.a", which also has five characters and leads out of this work tree.
        await git(join(repo, "docs"), "--git-dir=.", "--work-tree=.", "add", "plain");
        await renameInIndex(join(repo, "docs"), "plain", "../.a");
      },
      ["files outside the folder (docs/index)"],
    ],
    [
      "a submodule whose files lie outside",
      async (repo) => git(await addSubmodule(repo), "config", "core.worktree", "../../../../.."),
      ["core.worktree (.git/modules/lib/config)"],
    ],
    [
      "a submodule that writes into the git folder",
      async (repo) => git(await addSubmodule(repo), "config", "core.worktree", "../.."),
      ["core.worktree (.git/modules/lib/config)"],
    ],
    [
      "a submodule behind what looks like another's git folder",
      async (repo) => {
        // The git folder is now at `.git/modules/a/b`. The config file written next makes `a` look
        // like a git folder too, and `searchModules` continues from such a folder only in
        // `a/modules`, which doesn't lead to `b`. The finding has to appear nevertheless.
        await git(await addSubmodule(repo, "a/b"), "config", "core.fsmonitor", "x");
        await writeFiles(repo, { ".git/modules/a/config": "" });
      },
      ["core.fsmonitor (.git/modules/a/b/config)"],
    ],
    [
      "a submodule that a pull brings",
      async (repo) => {
        await writeFiles(repo, { ".git/modules/config": "" });
        // The link starts in `.git/modules`, so it leads to `.x` at the top of the work tree.
        // Nothing is there yet, but a pull can create it.
        await symlink("../../.x", join(repo, ".git/modules/lib"));
      },
      ["link lib (.git/modules/lib)"],
    ],
    [
      "commands of an unfinished rebase",
      (repo) => writeFiles(repo, { ".git/rebase-merge/git-rebase-todo": "break\n  x make\n" }),
      ["unfinished rebase (.git/rebase-merge/git-rebase-todo)"],
    ],
    ...PUSHES.map(([name, lead]): [string, (repo: string) => Promise<unknown>, string[]] => [
      `hooks to which ${name} pushes`,
      async (repo) => {
        await makeNeighbour(repo);
        await lead(repo);
      },
      [expect.stringMatching(/^post-receive \(.*b\.git\/hooks\/post-receive\)$/)],
    ]),
    [
      "a folder of hooks that a pull brings",
      async (repo) => {
        // `symlink` fails if something already has that name. `force` covers the case that there
        // is no folder of hooks.
        await rm(join(repo, ".git/hooks"), { recursive: true, force: true });
        await symlink("../.x", join(repo, ".git/hooks"));
      },
      ["link hooks (.git/hooks)"],
    ],
    [
      "a hook that a pull brings",
      async (repo) => {
        await mkdir(join(repo, ".git/hooks"), { recursive: true });
        // The target doesn't exist, so `resolveTarget` follows the link by hand and gets
        // `.x/post-merge` in the work tree, which `pulledPath` accepts. The folder `.git/hooks`
        // itself has `.git` in its path and gives null, so only the hook is reported.
        await symlink("../../.x/post-merge", join(repo, ".git/hooks/post-merge"));
      },
      ["link post-merge (.git/hooks/post-merge)"],
    ],
    [
      "a hook of a clone inside that a pull brings",
      async (repo) => {
        const inner = await makeRepo({ at: join(repo, "lib") });
        // Three levels up from `lib/.git/hooks` is the outer repository, so the target lies
        // outside the clone. A pull of the outer repository can write it.
        await symlink("../../../.x/post-merge", join(inner, ".git/hooks/post-merge"));
      },
      ["link post-merge (lib/.git/hooks/post-merge)"],
    ],
    [
      "settings that a pull brings",
      (repo) => git(repo, "config", "include.path", "../.gitmore"),
      ["include.path (.git/config)"],
    ],
    [
      "the same on a branch",
      (repo) => git(repo, "config", "includeIf.onbranch:x.path", "../.gitmore"),
      ["include.path (.git/config)"],
    ],
    [
      "a git folder among the files, through a link",
      async (repo) => {
        // Git protects only paths with a part named `.git` from a pull. The real path is now `.g`,
        // so `pulledPath` returns it. `findPulledPaths` then reports just the git folder and skips
        // the checks of includes and hooks.
        await rename(join(repo, ".git"), join(repo, ".g"));
        await symlink(".g", join(repo, ".git"));
      },
      ["git folder (.git)"],
    ],
    [
      "a git folder among the files, by name",
      async (repo) => {
        await rename(join(repo, ".git"), join(repo, ".g"));
        await writeFiles(repo, { ".git": "gitdir: .g\n" });
      },
      ["git folder (.git)"],
    ],
    [
      "a remote that a pull brings",
      (repo) => git(repo, "config", "remote.backup.url", "./b.git"),
      ["remote (.git/config)"],
    ],
    ...["../../.ssh/id_rsa", "/home/a/.profiles", ".git/hooks/update"].map(
      (name): [string, (repo: string) => Promise<unknown>, string[]] => [
        `the file ${name} in its index`,
        async (repo) => {
          // Git refuses to add names like these, so a placeholder of the same length is added and
          // then renamed in the index. Each of the three names has 17 characters. The file itself
          // is removed so that it doesn't stay behind as an untracked one.
          const plain = "x".repeat(name.length);
          await writeFiles(repo, { [plain]: "" });
          await git(repo, "add", plain);
          await rm(join(repo, plain));
          await renameInIndex(join(repo, ".git"), plain, name);
        },
        ["files outside the folder (.git/index)"],
      ],
    ),
    [
      "an include with more characters than a path has",
      (repo) =>
        appendFile(join(repo, ".git/config"), `[includeIf "onbranch:x"]\n\tpath = ${"a/".repeat(30_000)}\n`),
      ["includeif.onbranch:x.path (.git/config)"],
    ],
  ])("needs approval for %s", async (_, prepare, expected) => {
    const repo = await makeRepo();
    await prepare(repo);
    // The comparison is exact, so an additional finding fails the test too. Only the actual list
    // is sorted, so a row with several findings would have to name them in sorted order.
    expect((await findings(repo)).sort()).toEqual(expected);
  });

  it("needs approval for a folder next to it that git treats as a repository", async () => {
    const repo = await makeRepo({ files: { ...asRepository("docs", PROGRAM), "packages/a/a.ts": "" } });
    // The scan starts in `packages/a` but has to cover the whole repository. The source is
    // relative to the top of the repository, not to the folder that was asked about.
    expect(await findings(join(repo, "packages/a"))).toEqual(["core.fsmonitor (docs/config)"]);
  });

  // Each function returns the folder to check, which can be another one than the repository it was
  // given, such as a linked worktree.
  it.each<[string, (repo: string) => Promise<string>]>([
    ["a plain clone", async (repo) => repo],
    [
      "one with a submodule",
      async (repo) => {
        await git(repo, "submodule", "--quiet", "add", await makeRepo(), "lib");
        return repo;
      },
    ],
    [
      "a linked worktree",
      async (repo) => {
        await git(repo, "worktree", "add", "--quiet", join(repo, ".worktrees/a"));
        await git(repo, "worktree", "add", "--quiet", join(dirname(repo), "b"));
        expect(await findings(repo)).toEqual([]);
        expect(await findings(join(repo, ".worktrees/a"))).toEqual([]);
        return join(dirname(repo), "b");
      },
    ],
    [
      "worktrees beside their bare repository",
      async (repo) => {
        const folder = join(dirname(repo), "place");
        await git(repo, "clone", "--quiet", "--bare", repo, join(folder, ".bare"));
        // This looks like the row above with `gitdir: .g`, but the repository is bare. It has no
        // work tree in `place`, so a pull in the worktree `main` can't write to `.bare`.
        await writeFiles(folder, { ".git": "gitdir: ./.bare\n" });
        await git(folder, "worktree", "add", "--quiet", "main");
        expect(await findings(join(folder, "main"))).toEqual([]);
        return folder;
      },
    ],
    [
      "harmless repositories among the files of its tests",
      async (repo) => {
        await git(repo, "clone", "--quiet", "--bare", repo, join(repo, "test/files/a.git"));
        await writeFiles(repo, asRepository("test/files/b.gitted"));
        await git(repo, "add", "--all");
        // A file named `HEAD` alone doesn't make a repository, because `objects` and `refs` are
        // missing.
        await writeFiles(repo, { "notes/HEAD": "words" });
        expect(await findings(join(repo, "notes"))).toEqual([]);
        return repo;
      },
    ],
    [
      "a linked worktree with a submodule of its own",
      async (repo) => {
        await git(await addSubmodule(repo), "config", "user.name", "x");
        // The new worktree checks out this commit. Without it, the worktree would have no
        // submodule to update.
        await git(repo, "commit", "--quiet", "--message", "Lib");
        await git(repo, "worktree", "add", "--quiet", "../b");
        // Git by default refuses to clone submodules from local paths, so this one call allows it.
        // The worktree gets its own copy of the submodule's git folder, below its own git folder
        // and not in the shared `modules`, which is why `findModules` searches both places.
        await git(
          join(repo, "../b"),
          "-c",
          "protocol.file.allow=always",
          "submodule",
          "--quiet",
          "update",
          "--init",
        );
        expect(await findings(repo)).toEqual([]);
        return join(dirname(repo), "b");
      },
    ],
    [
      "what is left of a removed remote and of a rebase",
      async (repo) => {
        // The name "gone" belongs to no remote and no folder, so a push finds no hooks there.
        await git(repo, "config", "branch.main.pushRemote", "gone");
        // Only a line that starts with `exec` or `x` runs a command in a rebase. Here `exec` is
        // part of a commit's title in the first line, and the second line is a comment.
        await writeFiles(repo, {
          ".git/rebase-merge/git-rebase-todo": "pick 1 exec x\n# x, exec <command>\n",
        });
        return repo;
      },
    ],
    [
      "a clone inside another",
      async (repo) => {
        await makeRepo({ at: join(repo, "vendor/lib"), origin: true });
        return repo;
      },
    ],
  ])("needs no approval: %s", async (_, prepare) => {
    const folder = await prepare(await makeRepo({ origin: true }));
    expect(await findings(folder)).toEqual([]);
    // Also check a subfolder, because a project's folder can be just a part of its repository.
    await mkdir(join(folder, "part"));
    expect(await findings(join(folder, "part"))).toEqual([]);
  });
});
