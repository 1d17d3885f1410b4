/*
 * Publishes designs from running servers to a shared repository and a public host, under
 * conditions that can go wrong: two machines at once, a refused clone, and a server killed midway.
 * Each test adds designs to a machine, serves it and then calls its API. The results are read back
 * from the host, from git or from the files on disk, not just from the API's answer.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, it } from "vitest";
import { answerTool, git } from "../bench/index.js";
import { openDesignTeam, slug } from "./design-machine.fixture.js";

/**
 * Polls for up to 30 seconds, for state that changes in the background without a call that could
 * be awaited.
 */
const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 });
/**
 * The page and its stylesheet both carry the name, so a test can tell whether the two files of a
 * version come from the same design.
 */
const designOf = (name: string) => ({
  "design-dna.yml": "dna_hash: abc\n",
  "index.html": `<link rel="stylesheet" href="site.css"><h1>${name}</h1>`,
  "site.css": `/* ${name} */`,
});

it("lets two machines publish for one client, and continue each other's designs", async () => {
  const { host, github, openMachine } = await openDesignTeam();
  const [one, two] = [await openMachine(), await openMachine()];
  const [first, second] = [
    await one.addDesign("One", designOf("One")),
    await two.addDesign("Two", designOf("Two")),
  ];
  const machines = await Promise.all([one.serve(), two.serve()]);
  const [here, there] = machines.map(({ api }) => api);
  if (!here || !there) throw new Error("no machine");
  const request = { slug, clientSlug: "acme", author: "Ann" };
  const published = await Promise.all([
    here.board.publishPreview.mutate({ ...request, cardId: first, reviewPassword: "sesame" }),
    there.board.publishPreview.mutate({ ...request, cardId: second }),
  ]);
  // The calls run at the same time, so either machine may get version 1. Sorting allows both
  // orders, but fails if both got the same number.
  expect(published.map(({ version }) => version).sort()).toEqual([1, 2]);
  for (const [index, name] of ["One", "Two"].entries()) {
    // The results keep the order of the calls, so index 0 is design One, whichever version number
    // it received.
    const { version = 0 } = published[index] ?? {};
    expect(await host.read(`acme/v${version}/`)).toContain(`<h1>${name}</h1>`);
    expect(await host.read(`acme/v${version}/site.css`)).toBe(`/* ${name} */`);
  }

  // The other machine continues the design, although it never had its worktree.
  const { dnaRepoPath } = (await here.board.getCard.query({ slug, cardId: first })) ?? {};
  // Each call makes a new card on the second machine that points at the first design's folder. It
  // returns a reader for the page in that card's own worktree.
  const start = async () => {
    const card = await two.addDesign("Go on", {}, { dnaRepoPath });
    await there.session.start.mutate({ slug, cardId: card });
    return () => readFileSync(join(two.sandbox.worktreeDir, card, "output/site/index.html"), "utf8");
  };
  expect((await start())()).toContain("<h1>One</h1>");
  // The second start has to manage without the remote repository, so the page must come from what
  // the machine already has.
  github.removeRepo(github.name);
  expect((await start())()).toContain("<h1>One</h1>");

  // An entry that one machine has removed stays removed when the other one publishes.
  await here.board.removeShowcaseEntries.mutate({ urls: [published[0]?.url ?? ""] });
  await there.board.regenerateShowcase.mutate();
  const page = await host.read("");
  expect(page).toContain(published[1]?.url);
  expect(page).not.toContain(published[0]?.url);
});

it("pushes a design by itself once it has access to the repository, and only then lets its card be closed", async () => {
  const { github, openMachine } = await openDesignTeam();
  const machine = await openMachine();
  const cardId = await machine.addDesign("One", designOf("One"));
  const refusal = "GraphQL: Could not resolve to a Repository with the name 'acme/designs'.";
  // Two clone calls are refused, and both publishes below report no-access.
  answerTool(machine.sandbox, { tool: "gh", args: ["repo", "clone"], exit: 1, stderr: refusal, times: 2 });
  const { api, server } = await machine.serve();
  const request = { slug, cardId, clientSlug: "acme" };
  await expect(api.board.publishPreview.mutate(request)).rejects.toMatchObject({
    data: { cause: { push: { code: "no-access" } } },
  });
  // With publishWithoutRepo, the same refusal no longer rejects the call. It comes back as an
  // alert beside the result.
  const { dnaSyncAlert } = await api.board.publishPreview.mutate({ ...request, publishWithoutRepo: true });
  expect(dnaSyncAlert?.code).toBe("no-access");
  const close = { slug, cardId, toColumnId: "done" };
  await expect(api.board.moveCard.mutate(close)).rejects.toThrow("It is not in the repo yet");

  await server.stop();
  const again = await machine.serve();
  // Nothing publishes again after the restart, so the failure can only become null through a push
  // that the server makes by itself.
  const sync = async () => (await again.api.board.getCard.query({ slug, cardId }))?.dnaSyncFailure;
  await eventually(sync).toBeNull();
  await again.api.board.moveCard.mutate(close);
  // The pattern has no m flag, so it must match the whole log: main holds exactly one commit, and
  // the design wasn't pushed twice.
  expect(await git(github.repo, "log", "--format=%s", "main")).toMatch(/^publish acme\/one-\w+ v1$/);
});

it("publishes after its server was killed in the middle, and keeps a page's uncommitted changes", async () => {
  const { host, github, openMachine } = await openDesignTeam();
  const machine = await openMachine();
  const cards = [
    await machine.addDesign("One", designOf("One")),
    await machine.addDesign("Two", { ...designOf("Two"), "film.mp4": "x".repeat(3_000_000) }),
  ];
  const [first = "", second = ""] = cards;
  let { api, server } = await machine.serve();
  // This reads api when it is called, so after each restart it talks to the new server.
  const publish = (cardId: string) => api.board.publishPreview.mutate({ slug, cardId, clientSlug: "acme" });
  await publish(first);
  const { dnaRepoPath = "" } = (await api.board.getCard.query({ slug, cardId: first })) ?? {};
  const page = join(machine.sandbox.dataDir, "dna-git", dnaRepoPath, "output/index.html");
  writeFileSync(page, "an open edit");
  for (const delay of [250, 450, 650]) {
    // The catch is attached at once, because the killed server makes this call fail while the test
    // still sleeps. Awaiting it before the restart keeps an old call from overlapping with the
    // next round.
    const interrupted = publish(second).catch(() => undefined);
    await sleep(delay);
    await server.kill();
    await interrupted;
    ({ api, server } = await machine.serve());
  }
  const { version } = await publish(second);
  expect(await host.read(`acme/v${version}/film.mp4`)).toHaveLength(3_000_000);
  expect(readFileSync(page, "utf8")).toBe("an open edit");
  // The open edit stays on this machine: the shared repository still has the page as it was
  // published.
  expect(await git(github.repo, "show", `main:${dnaRepoPath}/output/index.html`)).toContain("<h1>One</h1>");
});
