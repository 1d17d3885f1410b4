import { join } from "node:path";
import { expect, it } from "vitest";
import {
  apiOf,
  makeRepo,
  openSandbox,
  openTeamCloud,
  releaseAgent,
  runProgram,
  serveOverSsh,
  startServer,
  type TeamCloud,
} from "../bench/index.js";

/** Without a CLAUDE.md, an agent would be asked to write one. */
const files = { "CLAUDE.md": "Be brief." };
const slug = "shop";
const task = { slug, columnId: "backlog", baseRef: "main", isolation: "worktree", autoReview: true } as const;

/** Opens a team member's machine. Their name is also the token by which the cloud recognises them. */
async function openMachine(cloud: TeamCloud, person: string) {
  cloud.tokens.add(person);
  const sandbox = openSandbox();
  const settings = { enabled: true, workersUrl: cloud.url, mcpTransport: "http" };
  await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify({ ...settings, apiToken: person })]);
  const { url } = await startServer(sandbox);
  const api = apiOf({ url });
  const switchCloud = (enabled: boolean) =>
    api.config.set.mutate({ key: "cloud", value: { ...settings, enabled } });
  return { sandbox, api, switchCloud };
}

it("lets two machines share a board, and loses the work of neither", async () => {
  const cloud = await openTeamCloud();
  cloud.handle("GET /api/whoami", ({ token }) => ({ json: { name: token } }));
  const [ann, ben] = await Promise.all([openMachine(cloud, "Ann"), openMachine(cloud, "Ben")]);
  const origin = await makeRepo({ sandbox: ann.sandbox, files });
  for (const { sandbox } of [ann, ben]) serveOverSsh(sandbox, "host.test", "shop.git", origin);
  const run = ["remote add origin git@host.test:shop.git"];
  const repoPath = await makeRepo({ sandbox: ann.sandbox, at: join(ann.sandbox.home, slug), files, run });
  await ann.api.project.add.mutate({ repoPath });
  await ben.api.project.joinProject.mutate({ slug, localPath: join(ben.sandbox.home, slug), clone: true });

  const columnOf = (id: string) => cloud.projects.get(slug)?.cards.find((card) => card.id === id)?.column_id;
  const { id } = await ann.api.board.createCard.mutate({ ...task, title: "Login", prompt: "reply: Done." });
  await ann.api.session.start.mutate({ slug, cardId: id });
  await expect.poll(() => columnOf(id), { timeout: 30_000 }).toBe("review");

  // Ben's machine doesn't have Ann's work.
  await expect(ben.api.session.approve.mutate({ slug, taskId: id })).rejects.toThrow(
    "This machine has no work of this card, so there is nothing to merge here.",
  );
  expect(columnOf(id)).toBe("review");

  // While Ben continues the card, Ann's server must not move it.
  await ben.api.board.updateCard.mutate({ slug, cardId: id, updates: { prompt: "until: go" } });
  const start = () => ben.api.session.start.mutate({ slug, cardId: id });
  await expect(start()).rejects.toThrow("Ann has begun this card on another machine.");
  await ben.api.session.allowSecondAgent.mutate({ taskId: id, owner: "Ann" });
  await start();
  const before = cloud.requests.length;

  // Without the cloud, Ben has his own board. Its changes reach the team later.
  await ben.switchCloud(false);
  const late = await ben.api.board.createCard.mutate({ ...task, title: "Late", prompt: "Sell" });
  await ben.api.board.updateCard.mutate({ slug, cardId: late.id, updates: { notes: "Soon" } });
  expect(columnOf(late.id)).toBeUndefined();
  await ben.switchCloud(true);
  await expect.poll(() => columnOf(late.id)).toBe("backlog");
  await expect
    .poll(() => ann.api.board.getCard.query({ slug, cardId: late.id }))
    .toMatchObject({ title: "Late", notes: "Soon" });
  // A change is sent only once, so a card that the team has deleted doesn't come back.
  await new Promise((resolve) => setTimeout(resolve, 6_000));
  await ann.api.board.deleteCard.mutate({ slug, cardId: late.id });
  await ben.switchCloud(false);
  await ben.switchCloud(true);
  const moves = cloud.requests
    .slice(before)
    .filter(({ token, method }) => token === "Ann" && method === "PUT");
  expect(moves).toEqual([]);
  releaseAgent(ben.sandbox.agentDir, "go");
  await expect.poll(() => columnOf(id), { timeout: 30_000 }).toBe("review");
  expect(columnOf(late.id)).toBeUndefined();
});
