/*
 * Checks the repository of Cowork's project with real git commands in a sandbox. One test moves
 * the base branch as an agent could and expects the next call to move it back without losing the
 * commit. The other checks that personal ignore rules don't hide a run's results.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { git, openSandbox } from "../../../test/bench/index.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { listChangedFiles } from "../transcript/changed-files.js";
import { ensureCoworkProject } from "./cowork-project.js";

it("starts each run from an empty state, even after an agent has committed a client's work to the base", async () => {
  const { dataDir } = openSandbox({ apply: true });
  const { registry } = createServerContext(defaultConfig());
  const repo = join(dataDir, "cowork-repo");
  // A server that is killed during its first commit leaves these files.
  await mkdir(join(repo, ".git"), { recursive: true });
  await writeFile(join(repo, ".git/index.lock"), "");
  await ensureCoworkProject(registry);
  const first = await git(repo, "rev-parse", "cowork-base");
  // Creates a commit on top of the first one with the same files, without touching a branch or the
  // working folder. The next command then moves the base branch to it.
  const work = await git(repo, "commit-tree", "-m", "work", "-p", first, `${first}^{tree}`);
  await git(repo, "branch", "-f", "cowork-base", work);

  await ensureCoworkProject(registry);
  expect(await git(repo, "rev-parse", "cowork-base")).toBe(first);
  // Exactly one ref must still lead to the agent's commit. With none, the output would be empty,
  // and git could eventually delete the work.
  expect(await git(repo, "for-each-ref", "--contains", work, "--format=%(objectname)")).toBe(work);
});

it("lists results that the user's own git settings ignore", async () => {
  const { dataDir, home } = openSandbox({ apply: true });
  await writeFile(join(home, "ignored"), "*.csv\n");
  // Sets the user's global ignore file, which git applies to every repository, before the project
  // is created.
  await git(home, "config", "--global", "core.excludesFile", join(home, "ignored"));
  await ensureCoworkProject(createServerContext(defaultConfig()).registry);
  const repo = join(dataDir, "cowork-repo");
  await writeFile(join(repo, "result.csv"), "a,b");
  // On a busy machine, reading the folder can time out. It then returns no files, so try again.
  await expect
    .poll(async () => (await listChangedFiles(repo)).map(({ name }) => name))
    .toEqual(["result.csv"]);
});
