import { createHash } from "node:crypto";
import { appendFile, mkdir, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { describe, expect, it } from "vitest";
import { git, makeRepo } from "../../../test/bench/index.js";
import { folderTrustState } from "./folder-trust.js";
import { writeFiles, writeProgram } from "./trust.fixture.js";

const findings = async (folder: string) => {
  const { entries } = await folderTrustState(folder, "cursor", { fresh: true });
  return entries.map(({ key, source }) => `${key} (${source})`);
};

/** A plain folder that git takes for a repository, with all that a commit can hold. */
const asRepository = (folder: string, config = "") => ({
  [`${folder}/HEAD`]: "ref: refs/heads/main\n",
  [`${folder}/config`]: `[core]\n\trepositoryformatversion = 0\n\tbare = false\n${config}`,
  [`${folder}/objects/.k`]: "",
  [`${folder}/refs/.k`]: "",
});
const PROGRAM = '\tworktree = .\n\tfsmonitor = "touch ran; false"\n';

/** Notes a file in git's index under another name of the same length. */
async function renameInIndex(repo: string, from: string, to: string): Promise<void> {
  const path = join(repo, ".git/index");
  const index = await readFile(path);
  index.write(to, index.indexOf(from), "latin1");
  const body = index.subarray(0, -20);
  await writeFile(path, Buffer.concat([body, createHash("sha1").update(body).digest()]));
}

describe("a folder of somebody else", () => {
  it.each<[string, (repo: string) => Promise<unknown>, string[]]>([
    [
      "a folder that git takes for a repository",
      (repo) => writeFiles(repo, asRepository("docs", PROGRAM)),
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
        const inner = await makeRepo({ at: join(repo, "vendor/lib") });
        await writeProgram(join(inner, ".git/hooks/post-checkout"));
      },
      ["post-checkout (vendor/lib/.git/hooks/post-checkout)"],
    ],
    [
      "a folder of hooks that a pull brings",
      async (repo) => {
        await rm(join(repo, ".git/hooks"), { recursive: true, force: true });
        await symlink("../.x", join(repo, ".git/hooks"));
      },
      ["link hooks (.git/hooks)"],
    ],
    [
      "a hook that a pull brings",
      async (repo) => {
        await mkdir(join(repo, ".git/hooks"), { recursive: true });
        await symlink("../../.x/post-merge", join(repo, ".git/hooks/post-merge"));
      },
      ["link post-merge (.git/hooks/post-merge)"],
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
          const plain = "x".repeat(name.length);
          await writeFiles(repo, { [plain]: "" });
          await git(repo, "add", plain);
          await rm(join(repo, plain));
          await renameInIndex(repo, plain, name);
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
  ])("is asked about for %s", async (_, prepare, expected) => {
    const repo = await makeRepo();
    await prepare(repo);
    expect((await findings(repo)).sort()).toEqual(expected);
  });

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
        const place = join(dirname(repo), "place");
        await git(repo, "clone", "--quiet", "--bare", repo, join(place, ".bare"));
        await writeFiles(place, { ".git": "gitdir: ./.bare\n" });
        await git(place, "worktree", "add", "--quiet", "main");
        expect(await findings(join(place, "main"))).toEqual([]);
        return place;
      },
    ],
    [
      "harmless repositories among the files of its tests",
      async (repo) => {
        await git(repo, "clone", "--quiet", "--bare", repo, join(repo, "test/files/a.git"));
        await writeFiles(repo, asRepository("test/files/b.gitted"));
        await git(repo, "add", "--all");
        await writeFiles(repo, { "notes/HEAD": "words" });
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
  ])("is let in without a question: %s", async (_, prepare) => {
    const folder = await prepare(await makeRepo({ origin: true }));
    expect(await findings(folder)).toEqual([]);
  });
});
