import { chmod, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { taskMcpConfigPath } from "../../server/agents/agent/task-mcp-config.js";
import {
  type ApproveOptions,
  approveCard,
  completionProgressOf,
} from "../../server/agents/completion/approve-card.js";
import { pushAgain } from "../../server/agents/completion/push-again.js";
import { retryPush } from "../../server/agents/session/terminal-procedures.js";
import { tmuxHasSession, tmuxSocket } from "../../server/agents/terminal/tmux.js";
import { git } from "../bench/index.js";
import {
  type CardPlaceOptions,
  colleagueOf,
  isThere,
  openCardPlace,
  promptsOf,
} from "./card-work.fixture.js";

const read = (...path: string[]) => readFile(join(...path), "utf8");
const originOf = (repo: string) => git(repo, "remote", "get-url", "origin");
const heads = (repo: string) => git(repo, "ls-remote", "--heads", "origin");

/** Lets a repository's remote refuse every push, until the returned function is called. */
async function refusePushes(repo: string): Promise<() => Promise<void>> {
  const hook = join(await originOf(repo), "hooks/pre-receive");
  await writeFile(hook, "#!/bin/sh\necho not today >&2\nexit 1\n");
  await chmod(hook, 0o755);
  return () => rm(hook);
}

/** Somebody commits in a checkout of their own. */
async function commitIn(folder: string, file: string, text: string): Promise<void> {
  await writeFile(join(folder, file), text);
  await git(folder, "commit", "--quiet", "--message", `Change ${file}`, "--", file);
}

describe("completing a card", () => {
  it("brings all of its work to the base and the remote, and leaves nothing on this machine", async () => {
    const { place, ctx, folder, slug, work } = await openCardPlace();
    // With a server of its own the agent gets a file that names it.
    const servers = { "chrome-devtools": { command: "npx" } };
    await writeFile(join(place.home, ".claude.json"), JSON.stringify({ mcpServers: servers }));
    const card = await work(["append: a.txt two", "commit: Say two", "append: a.txt three"]);
    const colleague = await colleagueOf(place, folder);
    await commitIn(colleague, "b.txt", "theirs\n");
    await git(colleague, "push", "--quiet");
    await ctx.terminalManager.saveBufferToDisk(card.id);
    const files = [ctx.terminalManager.getBufferPath(card.id), taskMcpConfigPath(card.id)];
    expect(await Promise.all(files.map(isThere))).toEqual([true, true]);

    expect(await approveCard(ctx, slug, card.id)).toEqual({
      ok: true,
      push: { state: "pushed", branch: "main" },
    });
    expect(completionProgressOf(card.id)).toMatchObject({ step: "Done.", done: true });
    await git(colleague, "pull", "--quiet");
    for (const checkout of [folder, colleague]) {
      expect(await read(checkout, "a.txt")).toBe("one\ntwo\nthree\n");
      expect(await read(checkout, "b.txt")).toBe("theirs\n");
    }
    expect(await git(folder, "branch", "--format=%(refname:short)")).toBe("main");
    expect(await Promise.all([card.workspace, ...files].map(isThere))).toEqual([false, false, false]);
    expect(await tmuxHasSession(tmuxSocket(card.id))).toBe(false);
    expect((await (await ctx.getBoardManager(slug)).getCard(card.id))?.columnId).toBe("done");
    expect((await (await ctx.getSessionManager(slug)).get(card.id))?.state).toBe("completed");
  });

  it.each<[string, CardPlaceOptions]>([
    ["as usual", {}],
    ["under the C locale", { place: { env: { LC_ALL: "C", LANG: undefined } } }],
    ["in German", { place: { env: { LANGUAGE: "de", LC_ALL: "C.UTF-8" } } }],
    ["without tmux", { tmux: false }],
  ])(
    "asks about new files, lets the agent solve conflicts, keeps open edits and tells of a refused push, %s",
    async (_, options) => {
      const lines = "1\n2\n3\n4\n5\n";
      const { place, ctx, folder, slug, work } = await openCardPlace({
        ...options,
        files: { "a.txt": "one\n", "b.txt": lines },
      });
      const card = await work([
        "append: a.txt mine",
        "append: b.txt 6",
        "commit: Mine",
        "write: new.txt new",
      ]);
      expect(await approveCard(ctx, slug, card.id)).toMatchObject({
        blocked: "untrackedFiles",
        files: ["new.txt"],
      });

      await commitIn(folder, "a.txt", "one\ntheirs\n");
      await expect(approveCard(ctx, slug, card.id, { untracked: "include" })).rejects.toMatchObject({
        code: "CONFLICT",
        message: expect.stringMatching(/^Could not merge: 1 file\(s\) .* has been asked to resolve it\./),
      });
      await expect.poll(() => promptsOf(place).at(-1), { timeout: 20_000 }).toContain("\n  - a.txt\n");

      await git(card.workspace, "merge", "--quiet", "-X", "ours", "main");
      const edited = `mine\n${lines}`;
      await writeFile(join(folder, "b.txt"), edited);
      expect(await approveCard(ctx, slug, card.id)).toMatchObject({
        blocked: "checkoutDirty",
        base: "main",
        checkout: folder,
        files: ["b.txt"],
        clashing: [],
      });
      expect(await read(folder, "b.txt")).toBe(edited);

      const allowPushes = await refusePushes(folder);
      expect(await approveCard(ctx, slug, card.id, { dirtyBase: "carry" })).toEqual({
        ok: true,
        push: { state: "denied", branch: "main", error: expect.stringContaining("not today") },
      });
      expect(await read(folder, "b.txt")).toBe(`${edited}6\n`);
      expect(await read(folder, "new.txt")).toBe("new\n");
      expect(await git(folder, "status", "--porcelain")).toBe(" M b.txt");

      await allowPushes();
      expect(await retryPush(ctx, { slug, branch: "main" })).toMatchObject({ state: "pushed" });
      expect(await heads(folder)).toBe(`${await git(folder, "rev-parse", "main")}\trefs/heads/main`);
    },
    120_000,
  );

  it("brings the work in two repositories to both of their bases", async () => {
    const { place, ctx, folder, slug, work } = await openCardPlace({ repos: ["api", "web"] });
    const [api, web] = [join(folder, "api"), join(folder, "web")];
    const orders = ["append: api/a.txt mine", "append: web/a.txt mine", "append: api/b.txt mine"];
    const card = await work([...orders, "write: web/new.txt new"]);
    const approve = (options?: ApproveOptions) => approveCard(ctx, slug, card.id, options);
    expect(await approve()).toMatchObject({ blocked: "untrackedFiles", files: ["web/new.txt"] });

    await commitIn(api, "a.txt", "one\ntheirs\n");
    const allowPushes = await refusePushes(web);
    await expect(approve({ untracked: "include" })).rejects.toMatchObject({
      code: "CONFLICT",
      message: expect.stringMatching(/^Not every repository landed: web merged; api conflicted\./),
    });
    await expect.poll(() => promptsOf(place).at(-1), { timeout: 20_000 }).toMatch(/^\[api\]\n.*- a\.txt\n/s);
    await git(join(card.workspace, "api"), "merge", "--quiet", "-X", "ours", "main");

    await writeFile(join(api, "b.txt"), "open edit\n");
    await expect(approve()).rejects.toMatchObject({
      message: expect.stringContaining("there (b.txt). Commit or stash them"),
    });
    expect(await read(api, "b.txt")).toBe("open edit\n");
    await git(api, "checkout", "--quiet", "b.txt");

    // Pushed, and refused, at the first try already.
    expect(await approve()).toMatchObject({ ok: true, push: { state: "denied", branch: "main" } });
    expect(await isThere(card.workspace)).toBe(false);
    await allowPushes();
    expect(await pushAgain(folder, "main")).toEqual({ state: "pushed", branch: "main" });
    for (const repo of [api, web]) {
      expect(await git(repo, "branch", "--format=%(refname:short)")).toBe("main");
      expect(await heads(repo)).toBe(`${await git(repo, "rev-parse", "main")}\trefs/heads/main`);
      expect(await read(repo, "a.txt")).toContain("mine");
    }
    expect(await read(web, "new.txt")).toBe("new\n");
  }, 120_000);
});
