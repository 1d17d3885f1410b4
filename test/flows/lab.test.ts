/*
 * Follows Labs from the server to the agents that work in the repository, and back. A scripted
 * agent carries out the orders in its card's prompt, and the tests read its log to learn what its
 * commands printed. The same Lab is then changed by a queued proposal, by an undo and by direct
 * writes, so each step builds on the state that the one before it left. The server is crashed
 * last, since everything before needs it.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { agentLog, git, runProgram, type Sandbox } from "../bench/index.js";
import { openSite, promptsOf, type SessionServer, type Site } from "./session-server.js";

/** Starts a new card, and waits until its agent has carried out the orders. */
async function workOn(site: Site, { api }: SessionServer, orders: string[]): Promise<string> {
  // The log keeps the turns of earlier cards too, so the count is compared with the one from
  // before the card existed. For the second card of a test, that means waiting for 2, not 1.
  const turnsOver = () => agentLog(site.sandbox.agentDir).filter(({ event }) => event === "turn-end").length;
  const before = turnsOver();
  const cardId = await site.addCard({ prompt: orders.join("\n") });
  await api.session.start.mutate({ slug: "site", cardId });
  await expect.poll(turnsOver, { timeout: 30_000 }).toBe(before + 1);
  return cardId;
}

/**
 * Returns the output of the newest command in the log, or undefined if no command has run. Call it
 * after `workOn`, which waits for the turn to end.
 */
function lastOutput({ agentDir }: Sandbox): unknown {
  return agentLog(agentDir).findLast(({ event }) => event === "command")?.output;
}

describe("Labs", () => {
  it("are synced to the repository for its agents, who can propose changes", async () => {
    const site = await openSite();
    const { sandbox, repo } = site;
    const server = await site.serve();
    const { blueprint } = server.api;
    const { id: blueprintId } = await blueprint.create.mutate({ name: "Shop", dir: repo });
    const { id: other } = await blueprint.create.mutate({ name: "Shop", dir: repo });
    await blueprint.sync.mutate({ blueprintId });
    await blueprint.sync.mutate({ blueprintId: other });
    await blueprint.rename.mutate({ blueprintId, name: "Store" });
    await blueprint.sync.mutate({ blueprintId });
    const files = ["shop-2.json", "shop-2.md", "shop.json", "shop.md"];
    // The second Lab of the same name gets the suffix `-2`, and renaming the first to "Store"
    // leaves its files under the old name.
    expect(await readdir(join(repo, ".voxbury/blueprints"))).toEqual(files);

    // The repository's files don't contain this change yet, but the agent must get it.
    await blueprint.setStack.mutate({ blueprintId, stack: "Node 20" });
    const taskId = await workOn(site, server, [
      "write: new.txt new",
      "run: git add --all && git commit -qm Mine && grep -c 'Node 20' .voxbury/blueprints/*.md",
    ]);
    expect(promptsOf(sandbox)[0]).toMatch(
      /^This repository has Labs \(architecture maps\)\. .*\nLab "Store": \.voxbury\/blueprints\/shop\.md .*\nLab "Shop": .*shop-2\.md /s,
    );
    // Only the first Lab got a stack, so its file has one matching line and the other none. The
    // match shows that the agent's copy was written anew, since no sync followed `setStack`.
    expect(lastOutput(sandbox)).toBe(".voxbury/blueprints/shop-2.md:0\n.voxbury/blueprints/shop.md:1\n");
    expect(await server.api.session.approve.mutate({ slug: "site", taskId })).toMatchObject({ ok: true });
    // The agent staged everything with `git add --all`, and still the Lab files must not be part
    // of what is merged.
    expect(await git(repo, "diff", "--name-only", "HEAD~")).toBe("new.txt");
    expect(await readdir(join(repo, ".voxbury/blueprints"))).toEqual(files);

    // `r1` and `r2` in the link stand for the two nodes added in the same call, which have no ids
    // yet that the caller could know.
    const changes = '--add "service:Billing" --add "queue:Jobs" --link "r1->r2:enqueues"';
    await workOn(site, server, [`run: plenara blueprint propose --blueprint store ${changes}`]);
    const { proposals } = await blueprint.get.query({ blueprintId });
    const proposalId = proposals[0]?.id ?? "";
    expect(lastOutput(sandbox)).toBe(
      `Queued proposal ${proposalId} on blueprint ${blueprintId} — it waits in the Lab until the user accepts it.\n`,
    );
    const accepted = await blueprint.acceptProposal.mutate({ blueprintId, proposalId });
    expect(accepted.blueprint.boards.root).toMatchObject({ nodes: [{}, {}], edges: [{ label: "enqueues" }] });
    // One undo must take back the whole proposal, both nodes and the edge, and not just its last
    // part.
    const { blueprint: undone } = await blueprint.undo.mutate({ blueprintId, boardKey: "root" });
    expect(undone.boards.root).toEqual({ nodes: [], edges: [] });

    await blueprint.setWriteMode.mutate({ blueprintId, writeMode: "direct" });
    const propose = (...words: string[]) =>
      runProgram(sandbox, ["blueprint", "propose", "--blueprint", ...words], { cwd: repo });
    // A change that can't be made is skipped and reported on stderr, while the rest is applied and
    // the exit code stays 0.
    expect(await propose("store", "--add", "api:Shop", "--remove", "gone")).toMatchObject({
      ...{ code: 0, stderr: "Skipped:\n  - Cannot remove gone: not on this board\n" },
      stdout:
        `Applied to blueprint ${blueprintId} (this blueprint is set to direct writes).\n` +
        'Applied:\n  - Added api "Shop"\n',
    });
    await server.crash();
    expect(await propose(blueprintId, "--remove", "gone")).toMatchObject({
      ...{ code: 1, stdout: "" },
      stderr: expect.stringMatching(
        /^Could not reach plenara at 127\.0\.0\.1:\d+\. Start it and re-run\. \(.+\)\n$/,
      ),
    });
  });
});
