import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { SessionManager } from "../../server/store/sessions/session-manager.js";
import {
  agentEvent,
  apiOf,
  git,
  openMarrowby,
  openMcpClient,
  openTeamCloud,
  releaseAgent,
  startServer,
} from "../bench/index.js";
import { cardOf, openBoard } from "./board-page.js";
import { openSite, type Site, waitForColumn } from "./session-server.js";

const REMOTE = "https://git.example.test/acme/shop.git";

async function writeConfig(site: Site, config: object): Promise<void> {
  const path = join(site.sandbox.dataDir, "config.json");
  const before = JSON.parse(await readFile(path, "utf8").catch(() => "{}"));
  await writeFile(path, JSON.stringify({ ...before, ...config }));
}

async function openTimeSettings(page: Page): Promise<void> {
  await page.keyboard.press("Control+Shift+S");
  const dialog = page.getByRole("dialog", { name: "Settings", exact: true });
  const sections = dialog.getByRole("navigation", { name: "Settings sections" });
  await sections.getByRole("button", { name: "Connections", exact: true }).click();
  await dialog.getByRole("button", { name: "Integrations", exact: true }).click();
  await dialog.getByRole("region", { name: "Time tracking" }).waitFor();
}

it("connects Marrowby and links a board by its git remote", async () => {
  const site = await openSite();
  const [marrowby, cloud] = await Promise.all([openMarrowby(), openTeamCloud()]);
  await writeConfig(site, {
    cloud: { enabled: true, workersUrl: cloud.url, apiToken: cloud.token, mcpTransport: "http" },
  });
  await git(site.repo, "remote", "set-url", "origin", REMOTE);
  marrowby.projects[0]?.remotes.push(REMOTE);
  cloud.documents.set("/api/projects/site/marrowby", { enabled: true });
  const server = await startServer(site.sandbox);
  const page = await openBoard(server.url);

  await openTimeSettings(page);
  const address = page.getByLabel("Marrowby address");
  const token = page.getByLabel("Integration token");
  await address.fill(marrowby.url);
  await token.fill("wrong");
  await token.press("Enter");
  await page.getByText("Unauthenticated.").waitFor();
  expect([await address.inputValue(), await token.inputValue()]).toEqual([marrowby.url, "wrong"]);
  await token.fill("ticket-token");
  await token.press("Enter");
  await page.getByText("Connected to Marrowby as Ada").waitFor();
  await page.getByText(`Connected to ${marrowby.url}. Your token is stored`).waitFor();
  await page.keyboard.press("Escape");

  // Above a board, there is only room for the most urgent notice, and this one is the least urgent.
  const offer = page.getByText("This project is not linked to a Marrowby project.");
  const more = page.getByRole("button", { name: /^\d more$/ });
  await more.waitFor();
  expect(await offer.count()).toBe(0);
  await more.click();
  await offer.waitFor();
  await page.getByRole("button", { name: "Choose Marrowby project" }).click();
  await page.getByRole("button", { name: "Resolve from git remote" }).click();
  await page.getByText("Linked to Shop (SHOP).").waitFor();
  await page.getByLabel("Session paused").waitFor();
  expect(cloud.documents.get("/api/projects/site/marrowby")).toMatchObject({ projectKey: "SHOP" });
});

const MINUTE = 60_000;

/** Opens a site whose tickets and time are in Marrowby, with its board in a browser. */
async function openTicketSite(settings: object = {}) {
  const site = await openSite();
  const [marrowby, cloud] = await Promise.all([openMarrowby(), openTeamCloud()]);
  await writeConfig(site, {
    marrowbyBaseUrl: marrowby.url,
    marrowbyApiToken: "ticket-token",
    cloud: { enabled: true, workersUrl: cloud.url, apiToken: cloud.token, mcpTransport: "http" },
    ...settings,
  });
  const link = { enabled: true, projectKey: "SHOP", projectName: "Shop" };
  cloud.documents.set("/api/projects/site/marrowby", link);
  const server = await startServer(site.sandbox);
  const api = apiOf(server);
  await api.project.updateMeta.mutate({ slug: "site", pushOnComplete: false });
  return { site, marrowby, server, api, page: await openBoard(server.url) };
}

/** Makes it look as if a card's agent had worked for 7 minutes in a session of 20 minutes. */
async function turnClockBack(site: Site, cardId: string): Promise<void> {
  await site.board.updateCard(cardId, { totalTimeMs: 7 * MINUTE, inProgressSince: null });
  const sessions = new SessionManager("site");
  const record = await sessions.get(cardId);
  if (!record) throw new Error("There is no session.");
  const startedAt = new Date(Date.now() - 20 * MINUTE).toISOString();
  await sessions.writeSessions({ [cardId]: { ...record, startedAt, cardTimeMsAtStart: 0 } });
}

it("updates a ticket from the new card to the logged time", async () => {
  const { site, marrowby, api, page } = await openTicketSite();
  const status = () => marrowby.tickets.get("SHOP-7")?.status;
  const becomes = (name: string) => expect.poll(status, { timeout: 30_000 }).toBe(name);

  await page.getByRole("button", { name: "Add Card" }).click();
  await page.getByLabel("Title").fill("Homepage");
  await page.getByLabel("Prompt", { exact: true }).fill("until: told");
  await page.getByLabel("Marrowby ticket", { exact: true }).selectOption("new");
  await page.getByRole("button", { name: "Create", exact: true }).click();
  const card = cardOf(page, "Homepage");
  await card.waitFor();
  const [{ id = "" } = {}] = await site.board.getCards();
  await becomes("To Do");

  await api.session.start.mutate({ slug: "site", cardId: id });
  await becomes("In Progress");
  await agentEvent(site.sandbox.agentDir, "order", ({ verb }) => verb === "until");
  await api.session.stop.mutate({ slug: "site", taskId: id });
  await becomes("Planned");
  await api.session.resume.mutate({
    slug: "site",
    taskId: id,
    feedback: "until: go\nwrite: a.txt one\ncommit: A",
  });
  await becomes("In Progress");
  releaseAgent(site.sandbox.agentDir, "go");
  await becomes("Under Review");

  const agent = await openMcpClient(site.sandbox, ["marrowby-card-mcp", "--slug", "site", "--task-id", id]);
  const draft = { description: "Built the homepage\n- Tested it", tag_ids: [1] };
  expect(await agent.callTool("set_time_log_draft", draft)).toMatchObject({ isError: false });
  await agent.callTool("set_ticket_comment_draft", { comment: "The homepage is there." });
  await agent.end();
  await turnClockBack(site, id);

  await card.getByRole("button", { name: "Complete" }).click();
  const dialog = page.getByRole("dialog", { name: "Log time · Marrowby" });
  await expect.poll(() => dialog.getByLabel("Minutes").inputValue()).toBe("10");
  expect(await dialog.getByLabel("Description").inputValue()).toBe(draft.description);
  expect(await dialog.getByLabel("Development").isChecked()).toBe(true);

  marrowby.replace("POST /api/v1/integration/time-entries", { drop: true, isDone: true, times: 1 });
  const log = dialog.getByRole("button", { name: "Log time" });
  await log.press("Enter");
  await dialog.getByText(/Try again: Marrowby takes it only once\.$/).waitFor();
  await log.press("Enter");
  await page.getByText("This time was already in Marrowby").waitFor();
  await becomes("Done");
  expect(marrowby.entries).toMatchObject([{ duration_seconds: 600, tag_ids: [1] }]);
  expect(marrowby.comments).toEqual([{ key: "SHOP-7", body: "The homepage is there." }]);
  await expect.poll(async () => (await site.card(id))?.columnId).toBe("done");
});

it("logs time by itself, even if the app quits right afterwards, and reports what is missing", async () => {
  const { site, marrowby, server, api, page } = await openTicketSite({ timeAutoLog: { site: true } });
  marrowby.tickets.set("SHOP-7", { key: "SHOP-7", summary: "Homepage", status: "To Do" });
  const add = async (title: string) => {
    const id = await site.addCard({
      title,
      prompt: "write: a.txt one\ncommit: Add a",
      isolation: "worktree",
    });
    await site.board.updateCard(id, { marrowbyIssueKey: "SHOP-7" });
    await api.session.start.mutate({ slug: "site", cardId: id });
    await waitForColumn(site, id, "review");
    await turnClockBack(site, id);
    return id;
  };
  const first = await add("Homepage");
  const message = "Time was not logged to SHOP-7: the session left no tags. Log it from the card.";
  await cardOf(page, "Homepage").getByRole("button", { name: "Complete" }).click();
  await waitForColumn(site, first, "done");
  await expect
    .poll(async () => (await api.marrowby.ticketSyncNotices.query({ slug: "site" }))[first]?.message)
    .toBe(message);
  await expect.poll(async () => (await site.card(first))?.notes).toContain(message);
  const second = await openBoard(server.url, "Site", page);
  await cardOf(second, "Homepage").getByTitle(message).waitFor();
  expect(await page.getByRole("dialog").count()).toBe(0);

  const quick = await add("Basket");
  await new SessionManager("site").setTimeLogDraft(quick, {
    description: "Built",
    tagIds: [1],
    updatedAt: "",
  });
  const stored = { data: { id: 1, time_spent: { seconds: 600 } } };
  marrowby.replace("POST /api/v1/integration/time-entries", { isDone: true, delayMs: 700, json: stored });
  await api.session.approve.mutate({ slug: "site", taskId: quick });
  // Open pages would report that the server is gone.
  await page.context().close();
  await server.stop();
  expect(marrowby.entries).toMatchObject([{ source: { card_id: quick } }]);
  expect((await site.record(quick))?.timeLogged).toMatchObject({ destination: "marrowby" });
});
