import { access, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Isolation } from "../../common/records/board.js";
import { defaultConfig } from "../../common/records/default-config.js";
import { createMultiRepoWorktree } from "../../server/agents/merging/multi-repo.js";
import { createWorktree } from "../../server/agents/worktrees/worktrees.js";
import { createServerContext, type OpenedContext } from "../../server/boot/create-server-context.js";
import { auditSettled } from "../../server/store/cloud/audit.js";
import { git, makeRepo, openSandbox, type Sandbox } from "../bench/index.js";

/** A project in its own sandbox. Its repositories have a remote, and completed work is pushed there. */
export interface CardProject {
  sandbox: Sandbox;
  ctx: OpenedContext;
  /** The project's folder. */
  folder: string;
  slug: string;
  /** Adds a card in Review whose agent has exited. The card has a worktree or works in the project's own folder. */
  leave(isolation?: Isolation): Promise<{ id: string; workspace: string }>;
}

/** Opens the project in the test's own process, so that tests can call functions that complete cards. */
export async function openCardProject(repos: readonly string[] = []): Promise<CardProject> {
  const sandbox = openSandbox({ apply: true });
  const folder = join(sandbox.root, "shop");
  for (const at of repos.length > 0 ? repos.map((repo) => join(folder, repo)) : [folder]) {
    await makeRepo({ at, origin: true, files: { "a.txt": "one\n", "b.txt": "one\n" } });
  }
  await emptyDocker(sandbox);
  const ctx = createServerContext(defaultConfig());
  sandbox.onClose(auditSettled);
  const slug = "shop";
  await ctx.registry.add(folder, "Shop");
  await ctx.registry.updateMeta(slug, { pushOnComplete: true });

  const makeWorkspace = async (id: string, isolation: Isolation) => {
    if (isolation === "direct") return folder;
    if (repos.length === 0) return createWorktree(folder, id, "main");
    return (await createMultiRepoWorktree(folder, id, repos, "main")).root;
  };
  return {
    sandbox,
    ctx,
    folder,
    slug,
    async leave(isolation = "worktree") {
      const board = await ctx.getBoardManager(slug);
      const card = { title: "Login", prompt: "Work", columnId: "review", isolation, baseRef: "main" };
      const { id } = await board.createCard({ ...card, repos: [...repos] });
      const workspace = await makeWorkspace(id, isolation);
      await (await ctx.getSessionManager(slug)).create(id, workspace);
      return { id, workspace };
    },
  };
}

/**
 * Replaces docker with a script that does nothing. Plenara runs docker in the background after each completion, and on
 * a busy machine, the usual stand-in would outlast the test.
 */
async function emptyDocker({ binDir }: Sandbox): Promise<void> {
  const path = join(binDir, "docker");
  await rm(path, { force: true });
  await writeFile(path, "#!/bin/sh\n", { mode: 0o755 });
}

/** Creates another clone of a repository's remote, for a colleague. */
export async function colleagueOf(sandbox: Sandbox, repo: string): Promise<string> {
  const clone = join(sandbox.tmpDir, "colleague");
  await git(sandbox.tmpDir, "clone", "--quiet", await git(repo, "remote", "get-url", "origin"), clone);
  return clone;
}

export function isThere(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}
