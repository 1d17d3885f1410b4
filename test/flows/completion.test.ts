import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { describe, expect, it, onTestFinished } from "vitest";
import { taskMcpConfigPath } from "../../server/agents/agent/task-mcp-config.js";
import { approveCard, completionProgressOf } from "../../server/agents/completion/approve-card.js";
import { tmuxHasSession, tmuxSocket } from "../../server/agents/terminal/tmux.js";
import { git } from "../bench/index.js";
import { colleagueOf, isThere, openCardPlace, promptsOf, turnsOver } from "./card-work.fixture.js";

const remoteFile = (repo: string, path: string) => git(repo, "--git-dir", "x", "show", path);

describe("completing a card", () => {
  it("brings all of its work to the base and the remote, and leaves nothing on this machine", async () => {
    const { place, ctx, folder, slug, work } = await openCardPlace();
    const card = await work(["append: a.txt two", "commit: Say two", "append: a.txt three"]);
    const colleague = await colleagueOf(place, folder);
    await writeFile(join(colleague, "b.txt"), "theirs\n");
    await git(colleague, "commit", "--quiet", "-am", "Theirs");
    await git(colleague, "push", "--quiet");
    await ctx.terminalManager.saveBufferToDisk(card.id);
    await writeFile(taskMcpConfigPath(card.id), "{}").catch(() => undefined);

    expect(await approveCard(ctx, slug, card.id)).toEqual({
      ok: true,
      push: { state: "pushed", branch: "main" },
    });
    expect(completionProgressOf(card.id)).toMatchObject({ step: "Done.", done: true });
    await git(colleague, "pull", "--quiet");
    for (const folderOfMain of [folder, colleague]) {
      expect(await readFile(join(folderOfMain, "a.txt"), "utf8")).toBe("one\ntwo\nthree\n");
      expect(await readFile(join(folderOfMain, "b.txt"), "utf8")).toBe("theirs\n");
    }
    expect(await git(folder, "branch", "--format=%(refname:short)")).toBe("main");
    expect(await isThere(card.workspace)).toBe(false);
    expect(await tmuxHasSession(tmuxSocket(card.id))).toBe(false);
    expect(await isThere(ctx.terminalManager.getBufferPath(card.id))).toBe(false);
    expect(await isThere(taskMcpConfigPath(card.id))).toBe(false);
    expect((await (await ctx.getBoardManager(slug)).getCard(card.id))?.columnId).toBe("done");
    expect((await (await ctx.getSessionManager(slug)).get(card.id))?.state).toBe("completed");
  });
});
