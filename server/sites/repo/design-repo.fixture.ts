/*
 * Builds a git remote, points the design repository setting at it, and gives a colleague a
 * separate clone, so that tests can change the same files from two sides. The returned helpers
 * look either at this machine's clone or at the remote. The clone itself isn't made here: `dir` is
 * just the path where the code under test will put it.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { git, openGitHub, openSandbox } from "../../../test/bench/index.js";
import { getDesignRepoDir } from "../../store/paths.js";
import { forgetGitHubSignIn } from "./github.js";
import { setDnaRepoSettings } from "./repo-name.js";

export const REPO = "acme/designs";

/** Opens a machine, with a repository that it shares with a colleague. */
export async function openSharedRepo(files: Record<string, string> | null = { "README.md": "Designs\n" }) {
  const sandbox = openSandbox({ apply: true });
  const github = openGitHub(sandbox);
  const origin = await github.addRepo(REPO);
  setDnaRepoSettings({ dnaRepo: REPO });
  forgetGitHubSignIn();
  const colleague = await openColleague(origin, join(sandbox.tmpDir, "colleague"));
  // The colleague makes the first commit. With null, the remote stays without any commit.
  if (files) await colleague.push(files);
  return {
    sandbox,
    github,
    origin,
    colleague,
    dir: getDesignRepoDir(),
    write: (path: string, text: string) => writeText(join(getDesignRepoDir(), path), text),
    read: (path: string) => readFile(join(getDesignRepoDir(), path), "utf8").catch(() => null),
    /** Returns a file as it is on the remote; null if there is none. */
    published: (path: string) => git(origin, "show", `main:${path}`).catch(() => null),
    subjects: async () => (await git(origin, "log", "--format=%s", "main")).split("\n"),
  };
}

export async function openColleague(origin: string, dir: string) {
  await git(origin, "clone", "--quiet", origin, dir);
  return {
    dir,
    /** Commits these files on top of everything that has been pushed. Null deletes a file. */
    async push(files: Record<string, string | null>, message = "From a colleague") {
      // An empty remote has no main to pull yet, so a failure must not stop the first push.
      await git(dir, "pull", "--quiet", "--rebase", "origin", "main").catch(() => undefined);
      for (const [path, text] of Object.entries(files)) {
        if (text === null) await git(dir, "rm", "--quiet", path);
        else await writeText(join(dir, path), text);
      }
      await git(dir, "add", "--all");
      // A test turns on signing in the global settings, and this commit has to work regardless.
      await git(dir, "-c", "commit.gpgSign=false", "commit", "--quiet", "-m", message);
      // Names the target, because the local branch of a cloned empty repository may be called
      // something else.
      await git(dir, "push", "--quiet", "origin", "HEAD:main");
    },
  };
}

export async function writeText(path: string, text: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
}
