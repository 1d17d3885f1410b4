/*
 * Checks how a working folder is matched to a project: by the card's link first, then by the
 * innermost repository path around it, and last by the folder's own name.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { openSandbox } from "../../test/bench/index.js";
import { focusSessionProject } from "./focus-session-project.js";

it("finds the project that a session in Focus belongs to", async () => {
  const { root } = openSandbox();
  const worktree = join(root, "tree");
  mkdirSync(worktree);
  // A `.git` file with a `gitdir:` line marks a linked worktree. The folder lies outside `shop`,
  // so only its main checkout leads to the project.
  writeFileSync(join(worktree, ".git"), `gitdir: ${root}/shop/.git/worktrees/tree\n`);
  const projects = [
    { id: "1", name: "Shop", repoPath: `${root}/shop/` },
    { id: "2", name: "Inner", repoPath: join(root, "shop", "inner") },
    { id: "3", slug: "browsed", name: "Browsed", repoPath: "" },
  ];
  const projectOf = async (workingProjectDir: string, projectSlug = "") =>
    (await focusSessionProject({ workingProjectDir, cardLink: { projectSlug, cardId: "c" } }, projects))
      .projectName;
  expect(await projectOf(join(root, "shop"))).toBe("Shop");
  expect(await projectOf(join(root, "shop", "inner", "src"))).toBe("Inner");
  // `shopping` starts with the letters of `shop`, but both paths are compared with a separator at
  // the end, so they don't match.
  expect(await projectOf(join(root, "shopping"))).toBe("shopping");
  expect(await projectOf(worktree)).toBe("Shop");
  expect([await projectOf(worktree, "3"), await projectOf(worktree, "browsed")]).toEqual(
    Array(2).fill("Browsed"),
  );
  expect(await projectOf("")).toBe("Focus");
});
