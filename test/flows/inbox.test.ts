import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { makeRepo, openPage, openTeamCloud, serveOverSsh, startServer } from "../bench/index.js";
import { serveFrame } from "./frame-page.js";
import { openSite } from "./session-server.js";

const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
const project = (page: Page, name: string) => page.getByRole("region", { name, exact: true });

it("offers to add the first project", async () => {
  const { url } = await serveFrame({
    "project.list": () => [],
    "config.get": () => ({ getStartedDismissed: true, mintedTokens: { brain: true } }),
  });
  const page = await openPage(url);
  await button(page, "Add your first project").click();
  await page.getByRole("dialog").waitFor();
});

it("lists the cards of all projects, and joins a project of the team", async () => {
  const cloud = await openTeamCloud();
  const now = new Date().toISOString();
  const row = { column_id: "review", created_at: now, updated_at: now, position: 0 };
  const cards = [{ ...row, id: "c1", title: "Sell more", prompt: "" }];
  cloud.addProject("shop", { name: "Shop", repo_url: "git@host.test:shop.git", cards });
  cloud.addProject("old", { name: "Old" });
  cloud.addProject("vediza-dav", { name: "Vediza DAV" });
  cloud.documents.set("/api/whoami", { name: "Kim", role: "admin", isAdmin: true });
  cloud.handle("GET /api/global-inbox", () => ({
    json: {
      projects: [...cloud.projects.values()].map(({ slug, name }) => ({ slug, name })),
      cards: [...cloud.projects.values()].flatMap(({ slug, name, cards }) =>
        cards.map(({ id, title, prompt, column_id, updated_at }) => ({
          ...{ projectSlug: slug, projectName: name, id, title, prompt },
          ...{ columnId: column_id, updatedAt: updated_at, primaryAssigneeName: "Kim" },
        })),
      ),
    },
  }));
  const site = await openSite();
  serveOverSsh(site.sandbox, "host.test", "shop.git", await makeRepo({ sandbox: site.sandbox }));
  await site.addCard();
  await site.addCard({ title: "Long done", columnId: "done" });
  const config = join(site.sandbox.dataDir, "config.json");
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  writeFileSync(config, JSON.stringify({ ...JSON.parse(readFileSync(config, "utf8")), cloud: settings }));
  const server = await startServer(site.sandbox);
  const page = await openPage(server.url);

  // All projects are collapsed at first.
  await project(page, "Shop").waitFor();
  expect(await page.getByText("Sell more").count()).toBe(0);
  await button(page, "Expand all").click();
  const sale = project(page, "Shop").getByRole("button", { name: /Sell more/ });
  expect(await sale.isDisabled()).toBe(true);
  await project(page, "Old")
    .getByText(/^No active cards\./)
    .waitFor();
  expect(await page.getByText("Long done").count()).toBe(0);
  await page.getByRole("button", { name: /^Mine/ }).click();
  await project(page, "Site").waitFor({ state: "detached" });
  await page.getByRole("button", { name: /^All \d/ }).click();
  await page.getByRole("searchbox", { name: /^Search title/ }).fill("LOGIN");
  await project(page, "Shop").waitFor({ state: "detached" });
  await project(page, "Site").getByText("Fix the login").waitFor();
  await page.getByRole("searchbox", { name: /^Search title/ }).fill("");

  const refuse = cloud.replace("GET /api/projects", { status: 500, json: {} });
  await project(page, "Shop").getByRole("button", { name: "+ Join" }).click();
  await page.getByText("Failed to fetch projects from Voxbury: HTTP 500").waitFor();
  refuse();

  await project(page, "Old").getByRole("button", { name: "Delete Old" }).click();
  const question = page.getByRole("dialog");
  await question.getByText(/^Delete "Old" from Voxbury for the whole team\?/).waitFor();
  await question.getByRole("button", { name: "Delete" }).click();
  await page.getByText("Project removed from Voxbury.", { exact: true }).waitFor();
  await project(page, "Old").waitFor({ state: "detached" });

  // Joining the designs creates their repository, so that the user can work on them.
  await project(page, "Vediza DAV").getByRole("button", { name: "+ Join" }).click();
  await expect.poll(() => existsSync(join(site.sandbox.dataDir, "design-dna-repo/.git"))).toBe(true);

  await project(page, "Shop").getByRole("button", { name: "+ Join" }).click();
  await expect.poll(() => sale.isEnabled()).toBe(true);
  await sale.click();
  await page.getByRole("heading", { name: "Sell more", level: 2 }).waitFor();
  await button(page, "Fetch the files").click();
  await expect.poll(() => button(page, "Start Task").isEnabled()).toBe(true);
  expect(existsSync(join(site.sandbox.home, "shop/.git"))).toBe(true);
});
