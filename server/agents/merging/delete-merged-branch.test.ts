import { expect, it } from "vitest";
import { git, makeRepo } from "../../../test/bench/index.js";
import { gitRun } from "../git/run-git.js";
import { deleteMergedBranch } from "./delete-merged-branch.js";

it("keeps a branch whose only change is a submodule, even if git is set to ignore submodules", async () => {
  const repo = await makeRepo({ run: ["config diff.ignoreSubmodules all"] });
  const name = (commit: string) => git(repo, "update-index", "--add", "--cacheinfo", `160000,${commit},lib`);
  const commit = () => git(repo, "commit", "--quiet", "--allow-empty", "--message=Lib");
  await name("1".repeat(40));
  await commit();
  await git(repo, "checkout", "--quiet", "-b", "work");
  await name("2".repeat(40));
  await commit();
  await git(repo, "checkout", "--quiet", "main");
  const deletion = await deleteMergedBranch((args) => gitRun(repo, args), "work", "refs/heads/main");
  expect(deletion).toMatchObject({ deleted: false });
});
