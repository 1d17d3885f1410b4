/*
 * Starts a server for a site and checks what becomes of its processes when the board file is
 * damaged or a project run is stopped. Both tests act through the served API and then look at the
 * result from outside it: process ids, the board file on disk, requests to the started project and
 * git itself. What the agents do is set by the card prompts and, in the second test, by answers
 * that are prepared before the server starts.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import type { Board } from "../../common/records/board.js";
import { agentEvent, apiOf, git, isAlive, startServer, steerAgent } from "../bench/index.js";
import { openSite, type Site } from "./session-server.js";

async function serve(site: Site) {
  const server = await startServer(site.sandbox);
  return apiOf(server);
}

/** Long enough for the maintenance to run twice. */
const MAINTENANCE_MS = 11_000;

it("keeps agents running while their board is damaged, and ends the one whose card is gone afterwards", async () => {
  const site = await openSite();
  const api = await serve(site);
  // Both agents report their start to the same directory, so the event is matched by the workspace
  // path in the card's record.
  const start = async () => {
    const cardId = await site.addCard({ prompt: "until: go" });
    await api.session.start.mutate({ slug: "site", cardId });
    const { workspacePath } = (await site.record(cardId)) ?? {};
    const { pid } = await agentEvent(site.sandbox.agentDir, "start", ({ cwd }) => cwd === workspacePath);
    return { cardId, pid };
  };
  const [kept, gone] = [await start(), await start()];
  const path = join(site.sandbox.dataDir, "projects/site/board.json");
  const board: Board = JSON.parse(readFileSync(path, "utf8"));
  // A lone brace is not valid JSON, so while it stands the file can't show which cards exist.
  // Agents must not be ended on that evidence.
  writeFileSync(path, "{");
  await new Promise((resolve) => setTimeout(resolve, MAINTENANCE_MS));
  expect([isAlive(kept.pid), isAlive(gone.pid)]).toEqual([true, true]);

  const cards = board.cards.filter(({ id }) => id !== gone.cardId);
  writeFileSync(path, JSON.stringify({ ...board, cards }));
  // Checking the kept agent after this poll matters: by then a pass that does end agents has run.
  await expect.poll(() => isAlive(gone.pid), { timeout: 30_000 }).toBe(false);
  expect(isAlive(kept.pid)).toBe(true);
  expect(await site.card(kept.cardId)).toMatchObject({ columnId: "in-progress" });
});

/**
 * It ignores SIGTERM, so a polite request to stop is not enough. It also prints its address in two
 * pieces, 100 ms apart, so a reader that takes the first piece gets a URL without its port.
 */
const DEV_SERVER = `import { createServer } from "node:http";
process.on("SIGTERM", () => {});
const server = createServer((_, response) => response.end("Hello")).listen(0, "127.0.0.1", () => {
  process.stdout.write("Ready on http://127.0.0.1:");
  setTimeout(() => console.log(server.address().port + "/app"), 100);
});
`;

it("runs a project on a card's branch, and then ends its processes and frees the branch", async () => {
  const site = await openSite();
  const { sandbox, repo } = site;
  const cardId = await site.addCard({ prompt: "until: go" });
  writeFileSync(join(repo, "serve.mjs"), DEV_SERVER);
  await git(repo, "add", "serve.mjs");
  await git(repo, "commit", "--quiet", "-m", "Add a server");
  // The shell puts the server in the background, so ending just the shell would leave the server
  // running.
  const command = "node serve.mjs & wait";
  steerAgent(sandbox.agentDir, {
    printAnswers: [{ match: "development server", answer: { command, install: "echo Installed" } }],
  });
  const api = await serve(site);
  await api.session.start.mutate({ slug: "site", cardId });
  const branch = `plenara/${cardId}`;

  expect(await api.project.runStart.mutate({ slug: "site", branch })).toMatchObject({ status: "running" });
  const status = () => api.project.runStatus.query({ slug: "site" });
  await expect
    .poll(async () => (await status())?.url, { timeout: 30_000 })
    .toMatch(/^http:\/\/(127\.0\.0\.1|localhost):\d+/);
  const { url, log } = (await status()) ?? {};
  expect(log).toEqual(expect.arrayContaining(["$ echo Installed", "Installed"]));
  expect(await (await fetch(url ?? "")).text()).toBe("Hello");
  expect(await api.project.runStop.mutate({ slug: "site" })).toMatchObject({ status: "stopped" });
  await expect(fetch(url ?? "")).rejects.toThrow();
  await api.session.stop.mutate({ slug: "site", taskId: cardId });
  // Git refuses to check out a branch that another worktree holds, so the card's worktree has to
  // go first.
  await git(repo, "worktree", "remove", "--force", join(sandbox.worktreeDir, cardId));
  await api.project.checkoutBranch.mutate({ slug: "site", branch });
});
