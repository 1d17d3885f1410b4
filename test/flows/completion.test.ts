/*
 * Completes cards against real git repositories and checks what is left in the checkouts, the
 * remotes and the worktrees. `runOrders` has an agent carry out scripted orders in the card's
 * worktree and returns `approve`, which a test calls again after each obstacle it has removed.
 * Between these calls the tests change the repositories as a user or a colleague would. An
 * approval can merge, answer with `blocked`, or reject with a conflict that goes back to the
 * agent.
 */
import { chmod, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { tmuxHasSession, tmuxSocket } from "../../server/agents/terminal/tmux.js";
import type { CardInput } from "../../server/store/board/board-store.js";
import { agentLog, git, isAlive, type SandboxOptions } from "../bench/index.js";
import { colleagueOf, isThere } from "./card-work.fixture.js";
import { hideTmux, openSite, promptsOf, type Site, startsOf } from "./session-server.js";

const read = (...path: string[]) => readFile(join(...path), "utf8");
/**
 * Asks the remote itself instead of the local copy of its branches. `ls-remote` prints the hash, a
 * tab and the full ref name, which is the form that `headOfMain` builds for the comparison.
 */
const heads = (repo: string) => git(repo, "ls-remote", "--heads", "origin", "main");
const headOfMain = async (repo: string) => `${await git(repo, "rev-parse", "main")}\trefs/heads/main`;

/**
 * Replaces the whole content of each file, and stages only these paths, so other edits in the
 * folder stay uncommitted. For a.txt and b.txt the message is "Change a.txt and b.txt".
 */
async function commitIn(folder: string, files: Record<string, string>): Promise<void> {
  for (const [file, text] of Object.entries(files)) await writeFile(join(folder, file), text);
  await git(folder, "add", "--", ...Object.keys(files));
  await git(folder, "commit", "--quiet", "--message", `Change ${Object.keys(files).join(" and ")}`);
}

/** Starts the server and a card, and waits until its agent has carried out the orders. */
async function runOrders(site: Site, orders: string[], input: Partial<CardInput> = {}) {
  // All orders go into one prompt, one per line, so the agent carries them out in a single turn.
  // That is why the poll below waits for exactly one "turn-end".
  const id = await site.addCard({ prompt: orders.join("\n"), ...input });
  const { api } = await site.serve();
  await api.session.start.mutate({ slug: "site", cardId: id });
  const turnsOver = () => agentLog(site.sandbox.agentDir).filter(({ event }) => event === "turn-end").length;
  await expect.poll(turnsOver, { timeout: 30_000 }).toBe(1);
  const approve = (options: object = {}) =>
    api.session.approve.mutate({ slug: "site", taskId: id, ...options });
  return { id, api, approve, workspace: join(site.sandbox.worktreeDir, id) };
}

/** Makes a repository's remote refuse every push until the returned function is called. */
async function refusePushes(repo: string): Promise<() => Promise<void>> {
  // The origin is a folder on the same disk, so its hook can be written directly. When
  // `pre-receive` exits with 1, git rejects the whole push and passes on what the hook wrote to
  // stderr.
  const hook = join(await git(repo, "remote", "get-url", "origin"), "hooks/pre-receive");
  await writeFile(hook, "#!/bin/sh\necho not today >&2\nexit 1\n");
  // Git ignores a hook that isn't executable, and the pushes would then succeed.
  await chmod(hook, 0o755);
  return () => rm(hook);
}

describe("completing a card", () => {
  it("merges and pushes all of its work, and deletes its worktree and branch", async () => {
    const site = await openSite();
    const { sandbox, repo } = site;
    await commitIn(repo, { "a.txt": "one\n", "b.txt": "one\n" });
    await git(repo, "push", "--quiet");
    // The agent gets the user's browser tools through a separate file, which must be deleted with the worktree.
    const mcpServers = { "chrome-devtools": { command: "npx" } };
    await writeFile(join(sandbox.home, ".claude.json"), JSON.stringify({ mcpServers }));
    // The last line is appended but never committed. The completion has to include it, or "three"
    // would be missing from the merged a.txt.
    const orders = ["append: a.txt two", "commit: Say two", "append: a.txt three"];
    const { id, api, approve, workspace } = await runOrders(site, orders);
    const colleague = await colleagueOf(sandbox, repo);
    // The remote's main is now ahead of the local one. A push without the colleague's commit would
    // be refused as not a fast-forward, so the completion has to bring in b.txt first.
    await commitIn(colleague, { "b.txt": "theirs\n" });
    await git(colleague, "push", "--quiet");
    const mcpFile = join(sandbox.dataDir, "mcp-overrides", `${id}.json`);
    expect(await isThere(mcpFile)).toBe(true);

    const push = { state: "pushed", branch: "main" };
    expect(await approve()).toEqual({ ok: true, merged: [{ branch: "main" }], push });
    expect(await api.session.completionProgress.query({ taskId: id })).toMatchObject({
      step: "Done.",
      done: true,
    });
    await git(colleague, "pull", "--quiet");
    for (const checkout of [repo, colleague]) {
      expect(await read(checkout, "a.txt")).toBe("one\ntwo\nthree\n");
      expect(await read(checkout, "b.txt")).toBe("theirs\n");
    }
    expect(await git(repo, "branch", "--format=%(refname:short)")).toBe("main");
    expect(await Promise.all([workspace, mcpFile].map(isThere))).toEqual([false, false]);
    expect(await readdir(join(sandbox.dataDir, "buffers"))).toEqual([]);
    expect(await tmuxHasSession(tmuxSocket(id))).toBe(false);
    // The list has one entry, so this also shows that the agent was started only once.
    expect(startsOf(sandbox).map(({ pid }) => isAlive(pid))).toEqual([false]);
    expect(await site.card(id)).toMatchObject({ columnId: "done" });
    expect(await site.record(id)).toMatchObject({ state: "completed" });
  });

  // Each row must lead to the same results. Git translates its messages according to these
  // variables, so neither the conflict nor the refused push may depend on their wording in one
  // language.
  it.each<[string, SandboxOptions["env"], boolean]>([
    ["as usual", {}, true],
    ["under the C locale", { LC_ALL: "C", LANG: undefined }, true],
    ["in German", { LANGUAGE: "de", LC_ALL: "C.UTF-8" }, true],
    ["without tmux", {}, false],
  ])(
    "asks about untracked files, lets the agent resolve conflicts, keeps uncommitted changes and reports a refused push, %s",
    async (_, env, tmux) => {
      const site = await openSite({ env });
      // Must happen before `runOrders`, which starts the server and the agent.
      if (!tmux) hideTmux(site.sandbox);
      const { sandbox, repo } = site;
      const lines = "1\n2\n3\n4\n5\n";
      await commitIn(repo, { "a.txt": "one\n", "b.txt": lines });
      // Sets up two obstacles: new.txt is never added to git, and "mine" lands in a.txt where main
      // gets "theirs" below. The 6 at the end of b.txt merges without trouble.
      const orders = ["append: a.txt mine", "append: b.txt 6", "commit: Mine", "write: new.txt new"];
      const { api, approve, workspace } = await runOrders(site, orders);
      expect(await approve()).toMatchObject({ blocked: "untrackedFiles", files: ["new.txt"] });

      await commitIn(repo, { "a.txt": "one\ntheirs\n" });
      await expect(approve({ untracked: "include" })).rejects.toMatchObject({
        message: expect.stringMatching(/^Could not merge: 1 file\(s\) .* has been asked to resolve it\./),
        data: { code: "CONFLICT" },
      });
      await expect.poll(() => promptsOf(sandbox).at(-1), { timeout: 30_000 }).toContain("\n  - a.txt\n");
      // Resolves the conflict in the agent's place. In the worktree, "ours" is the card's side, so
      // where the two clash, "mine" wins over "theirs".
      await git(workspace, "merge", "--quiet", "-X", "ours", "main");

      // The user's edit adds a first line while the card adds a last one. The file is therefore
      // reported as dirty, but `clashing` is empty.
      const edited = `mine\n${lines}`;
      await writeFile(join(repo, "b.txt"), edited);
      expect(await approve()).toMatchObject({
        blocked: "checkoutDirty",
        base: "main",
        checkout: repo,
        files: ["b.txt"],
        clashing: [],
      });
      expect(await read(repo, "b.txt")).toBe(edited);

      const allowPushes = await refusePushes(repo);
      expect(await approve({ dirtyBase: "carry" })).toEqual({
        ok: true,
        merged: [{ branch: "main" }],
        push: { state: "failed", branch: "main", error: "not today" },
      });
      expect(await read(repo, "b.txt")).toBe(`${edited}6\n`);
      expect(await read(repo, "new.txt")).toBe("new\n");
      // Only b.txt is listed, as modified and not staged. The user's edit was not committed along
      // with the card's work, and new.txt was.
      expect(await git(repo, "status", "--porcelain")).toBe(" M b.txt");

      await allowPushes();
      const retry = await api.session.retryPush.mutate({ slug: "site", branch: "main" });
      expect(retry).toMatchObject({ state: "pushed" });
      expect(await heads(repo)).toBe(await headOfMain(repo));
    },
  );

  it("merges and pushes work in two repositories once nothing prevents that in either of them", async () => {
    const repos = ["api", "page"];
    const site = await openSite({ repos });
    const [api, page] = [join(site.repo, "api"), join(site.repo, "page")];
    for (const repo of [api, page]) await commitIn(repo, { "a.txt": "one\n", "b.txt": "one\n" });
    const changes = ["append: api/a.txt mine", "append: api/b.txt mine", "append: page/a.txt mine"];
    const orders = [...changes, "write: page/new.txt new"];
    const { id, approve, workspace } = await runOrders(site, orders, { repos });
    // The work belongs to the branch where it started, whatever the user has checked out meanwhile.
    await git(page, "checkout", "--quiet", "-b", "elsewhere");
    expect(await approve()).toMatchObject({ blocked: "untrackedFiles", files: ["page/new.txt"] });

    await commitIn(api, { "a.txt": "one\ntheirs\n" });
    // Only "api" has a conflict, and the prefix tells the user and the agent which repository is
    // meant.
    await expect(approve({ untracked: "include" })).rejects.toMatchObject({
      message: expect.stringMatching(
        /^\[api\] Could not merge: 1 file\(s\) .* has been asked to resolve it\./,
      ),
      data: { code: "CONFLICT" },
    });
    const request = () => promptsOf(site.sandbox).at(-1);
    // The `s` flag lets the dot match line breaks, because the file is listed some lines below the
    // repository's name.
    await expect.poll(request, { timeout: 30_000 }).toMatch(/^\[api\]\n.*- a\.txt\n/s);
    await git(join(workspace, "api"), "merge", "--quiet", "-X", "ours", "main");
    await git(page, "checkout", "--quiet", "main");
    // The branch has to go, since the end of the test expects main to be the only one. Git doesn't
    // delete a branch that is checked out, hence the checkout before it.
    await git(page, "branch", "--quiet", "-D", "elsewhere");

    await writeFile(join(api, "b.txt"), "open edit\n");
    expect(await approve()).toMatchObject({ blocked: "checkoutDirty", files: ["b.txt"] });
    expect(await read(api, "b.txt")).toBe("open edit\n");
    // Drops the open edit, which was the last thing that held back both repositories.
    await git(api, "checkout", "--quiet", "b.txt");

    // The work in "page" was already merged, and only waited for the other repository before it was pushed.
    const merged = [
      { branch: "main", repo: "api" },
      { branch: "main", repo: "page", unmoved: "known" },
    ];
    // The expected result says nothing about pushes here, so the remotes are compared with the
    // local main branches below.
    expect(await approve()).toEqual({ ok: true, merged });
    expect(await isThere(workspace)).toBe(false);
    for (const repo of [api, page]) {
      expect(await git(repo, "branch", "--format=%(refname:short)")).toBe("main");
      expect(await heads(repo)).toBe(await headOfMain(repo));
      expect(await read(repo, "a.txt")).toContain("mine");
    }
    expect(await read(page, "new.txt")).toBe("new\n");
    expect(await site.card(id)).toMatchObject({ columnId: "done" });
  });
});
