/*
 * Tests the list of client sites and the ways to register, update, publish and deploy them, mostly
 * through the browser and partly through the API as a second user would. The design team's host
 * holds the sites in an array that the tests both change, to act as a colleague, and read, to see
 * what was saved. Results are checked where they end up: in that array, in the git origin or in
 * the sandbox's files.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { git, makeRepo, openPage, openSandbox, startServer } from "../bench/index.js";
import { openDesignTeam } from "./design-page.js";
import { serveFrame } from "./frame-page.js";

/**
 * Exact only matters for a name given as a string. It has no effect on a pattern.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
const urlOf = (page: Page, name: string) => page.getByRole("textbox", { name: `Live URL of ${name}` });
/**
 * Agents, pushes and polls take a while, so these checks may wait much longer than usual.
 */
const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 });
const focusedText = (page: Page) => page.evaluate(() => document.activeElement?.textContent);

async function openSites(url: string): Promise<Page> {
  const page = await openPage(url, { expectErrors: [/400/] });
  // Storage belongs to the site's origin, so the page must be open before the mode can be set, and
  // only a reload applies it.
  await page.evaluate(() => localStorage.setItem("voxbury:appMode", "sites"));
  await page.reload();
  await page.getByText("Status decides whether").waitFor();
  return page;
}

async function publishFromCard(url: string, cardId: string): Promise<Page> {
  // The address opens the card directly. A publish that meets a newer version is refused with 412,
  // which one of the tests provokes.
  const page = await openPage(`${url}/?openCard=vediza-dav/${cardId}`, { expectErrors: [/412/] });
  await button(page, "Publish Preview").click();
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("combobox", { name: "Client" }).selectOption("joes");
  await dialog.getByRole("button", { name: /^Publish/ }).click();
  return page;
}

async function openWordpressSettings(page: Page): Promise<void> {
  // The shortcut only works once the page is drawn, so the heading comes first.
  await page.getByRole("heading", { name: "All Projects" }).waitFor();
  await page.keyboard.press("Control+Shift+S");
  await button(page, "Connections").click();
  await button(page, "WordPress").click();
}

it("renders a long list of sites only as far as the user scrolls", async () => {
  const { host, url } = await openDesignTeam();
  const site = (name: string) => ({ id: name, name, status: "deployed", liveUrl: `https://${name}.example` });
  host.sites.push(...Array.from({ length: 150 }, (_, at) => site(`site-${at}`)));
  const page = await openSites(url);
  // This includes the row with the headings.
  const rows = page.getByRole("row");
  // The first 100 of the 150 sites and the headings make 101 rows. Scrolling to the last one adds
  // the other 50, which makes 151.
  await eventually(() => rows.count()).toBe(101);
  await rows.last().scrollIntoViewIfNeeded();
  await eventually(() => rows.count()).toBe(151);
  await urlOf(page, "site-149").waitFor();
});

it("checks who may deploy a site even if there are more than 500", async () => {
  const sites = Array.from({ length: 501 }, (_, at) => ({
    id: `${at}`,
    name: `site-${at}`,
    status: "deployed",
  }));
  const { url } = await serveFrame({
    "coworker.listDeployedSites": () => sites,
    "deploy.mayDeploy": () => ({ canDeploySites: true }),
    "deploy.activeRuns": () => [],
    "deploy.targets": () => ({ targets: [] }),
    "deploy.rowAccess": (input) => {
      const ids: string[] = Object(input).siteIds;
      // A request for more than 500 sites fails here, so the page has to split its 501 ids over
      // several requests.
      if (ids.length > 500) throw new Error("Too many sites");
      return Object.fromEntries(ids.map((id) => [id, []]));
    },
  });
  const page = await openSites(url);
  const rows = page.getByRole("row");
  // Each step draws 100 more sites, plus the one row of headings. The last scroll, at 501 rows,
  // adds the final site.
  for (const drawn of [101, 201, 301, 401, 501]) {
    await eventually(() => rows.count()).toBe(drawn);
    await rows.last().scrollIntoViewIfNeeded();
  }
  await rows.filter({ hasText: "site-500" }).getByText("You can deploy").waitFor();
  // Every site must have its answer, not just those in the last request.
  expect(await page.getByText("You can deploy").count()).toBe(501);
});

it("edits the list of sites while a colleague does, and loses nobody's changes", async () => {
  const { host, url } = await openDesignTeam();
  const joes = { id: "1", name: "Joe's", clientSlug: "joes", status: "deployed", repoPath: "clients/joes/a" };
  const acme = {
    id: "2",
    name: "Acme",
    status: "deployed",
    liveUrl: "https://acme.example",
    repo: "acme/site",
  };
  // Joe's is copied with an address of its own. The third site is a candidate, which the list
  // doesn't show at first: the headings and two sites make three rows.
  host.sites.push({ ...joes, liveUrl: "https://old.example" }, acme, {
    id: "3",
    name: "New",
    status: "candidate",
  });
  const page = await openSites(url);
  // This includes the row with the headings.
  expect(await page.getByRole("row").count()).toBe(3);

  // A colleague changes the address while the page still shows the old one. Entering and leaving
  // the field without typing must not send the old address back.
  Object.assign(host.sites[0] ?? {}, { liveUrl: "https://new.example" });
  await urlOf(page, "Joe's").click();
  await urlOf(page, "Acme").fill("no address");
  await page.keyboard.press("Tab");
  await page.getByRole("alert").first().waitFor();
  expect(host.sites[0]).toMatchObject({ liveUrl: "https://new.example" });

  // Neither a filter nor a colleague's changes remove a text that was refused.
  await page.getByLabel("Search sites").fill("joes");
  await page.getByRole("row", { name: "Acme" }).waitFor({ state: "detached" });
  await page.getByLabel("Search sites").fill("");
  // The refused text is still there although its row was removed and drawn again.
  expect(await urlOf(page, "Acme").inputValue()).toBe("no address");
  await urlOf(page, "Acme").focus();
  // The first Tab only reaches the link to the site.
  for (let stop = 0; stop < 2; stop += 1) await page.keyboard.press("Tab");
  expect(await focusedText(page)).toBe("edit");
  await urlOf(page, "Acme").fill(" acme.test ");
  await page.keyboard.press("Enter");
  // The spaces are removed and the missing scheme is added before the address is saved.
  await eventually(() => host.sites[1]?.liveUrl).toBe("https://acme.test");
  // The field that the user didn't change takes over the colleague's address.
  await eventually(() => urlOf(page, "Joe's").inputValue()).toBe("https://new.example");

  // The user only uses the keyboard. The row must stay until the list is filtered again, otherwise the next key would
  // go to another row.
  const status = page.getByRole("combobox", { name: "Status of Joe's" });
  await status.focus();
  // In a focused select, the arrow key chooses the next status without opening the list, which
  // saves it at once.
  await page.keyboard.press("ArrowDown");
  await page.getByText("Updated", { exact: true }).waitFor();
  expect(host.sites[0]).toMatchObject({ status: "retired" });
  await eventually(() => status.evaluate((element) => element === document.activeElement)).toBe(true);
  await page.getByText("1 retired, 1 deployed, 1 candidate.").waitFor();
  // Three Tabs lead from the status to the button that edits the repository. Enter opens its
  // field, and a second Enter saves the text.
  for (let stop = 0; stop < 3; stop += 1) await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await page.keyboard.type("acme/joes");
  await page.keyboard.press("Enter");
  await page.getByText("acme/joes · clients/joes/a").waitFor();
  // Setting the repository must not remove the path that was there before.
  expect(host.sites[0]).toMatchObject({ repo: "acme/joes", repoPath: "clients/joes/a" });
  await eventually(() => focusedText(page)).toBe("edit");
  // Choosing a filter is what finally removes the retired row.
  await page.getByRole("combobox", { name: "Status", exact: true }).selectOption("candidate");
  await page.getByRole("row", { name: "Joe's" }).waitFor({ state: "detached" });
});

it("registers a design's site, and updates it with two agents at the same time", async () => {
  const { sandbox, origin, cloud, host, url, api } = await openDesignTeam();
  const folder = "clients/joes/site";
  const record = { client: "joes", title: "Joe's", design: "site", version: 4, sourceCardId: "c4" };
  // The design already has a record with its version and card. Registering must add to it and not
  // start a new one.
  const files = { [`${folder}/output/index.html`]: "Team\n", [`${folder}/dna.json`]: JSON.stringify(record) };
  await git(await makeRepo({ sandbox, files }), "push", "--quiet", origin, "main");

  const page = await openSites(url);
  await page.getByText("Nothing registered yet.").waitFor();
  // The second click of a double click lands on whatever the first one opened, and must not close
  // it or start anything.
  await button(page, "Register a site").first().dblclick();
  // The focus doesn't move to the search field, where the user would type a client's name.
  expect(await focusedText(page)).toBe("Cancel");
  const register = button(page, "Write dna.json, push, register");
  await page.getByLabel("Client", { exact: true }).fill("joes");
  await page.getByLabel("Title").fill("Joe's Café");
  // The form can't be sent while no design is chosen.
  expect(await register.isDisabled()).toBe(true);
  await page.getByLabel("Design", { exact: true }).fill("site");
  await page.getByRole("textbox", { name: "Live URL", exact: true }).fill("https://joes.example");
  await register.click();
  await page.getByText(`Registered in acme/designs at ${folder}`).waitFor();
  // This reads the file from the origin, so it proves that the change was pushed. The title is the
  // new one, while version and card come from the old record.
  expect(JSON.parse(await git(origin, "show", `main:${folder}/dna.json`))).toMatchObject({
    ...{ title: "Joe's Café", version: 4, sourceCardId: "c4" },
  });

  await button(page, "Update Joe's Café").click();
  const form = page.getByRole("dialog", { name: "Update a live site" });
  await form.getByText("https://joes.example").waitFor();
  await form
    .locator("input[type=file]")
    .setInputFiles({ name: "Team.pdf", mimeType: "", buffer: Buffer.from("1") });
  await form.getByText("Team.pdf").waitFor();
  // The request names a file and its new text. That text is what the last check expects to find in
  // the published site.
  await form.getByLabel("What should change?").fill("write: output/joes/index.html New team");
  // The request must survive a pressed Escape and a reload.
  await page.keyboard.press("Escape");
  await page.reload();
  // The form is opened from another button after the reload, and still has the file that was
  // attached before.
  await button(page, "Update a Site").click();
  await form.getByText("Team.pdf").waitFor();
  await button(page, "Start update").click();
  await page.getByText("Site update started. Open it in Recent Work to watch.").waitFor();
  await form.waitFor({ state: "detached" });

  // The second update starts before the first is published, so both agents work from the same
  // state of the site.
  const other = await api.coworker.startSiteUpdate.mutate({
    siteId: String(host.sites[0]?.id),
    instructions: "write: output/joes-2/index.html Better team",
  });
  // The later update comes first in the list, so the second item is the one that was started in
  // the page.
  const [, item] = await api.coworker.listItems.query();
  const cards = [String(item?.links?.boardCardId), String(other.cardId)];
  for (const taskId of cards) {
    const task = { slug: "vediza-dav", taskId };
    // A card can only be published once its agent is done, and both must be.
    await eventually(async () => (await api.session.get.query(task))?.state).toBe("review");
  }
  const [cardId = ""] = cards;
  expect((await api.board.getCard.query({ slug: "vediza-dav", cardId }))?.prompt).toContain("Team.pdf");
  // One single request fails, so the files are published but the site's entry isn't updated. The
  // page must say so instead of reporting a full success.
  cloud.replace("PATCH /api/deployed-sites/*", { status: 500, json: { error: "Busy" }, times: 1 });
  const first = await publishFromCard(url, cardId);
  await first.getByText("Published, but something is missing.").waitFor();
  // Publishing the same card again completes what was missing, as the failure applied only once.
  await api.board.publishPreview.mutate({ slug: "vediza-dav", cardId, clientSlug: "joes" });
  const second = await publishFromCard(url, String(other.cardId));
  // The second card doesn't know the first one's version. Instead of overwriting it, its agent
  // gets the task to merge them.
  await second.getByText("The card's agent has been asked to merge both versions").waitFor();
  // The origin still has the first text, so the refused publish changed nothing.
  expect(await git(origin, "show", `main:${host.sites[0]?.repoPath}/output/index.html`)).toBe("New team");
});

it("never shows the logins of a WordPress site, and deploys a design only to that site", async () => {
  const sandbox = openSandbox();
  const design = { projectSlug: "joes", projectName: "Joe's", type: "dna", version: 4 };
  const published = { ...design, url: "https://designs.example/joes/v4/", publishedAt: "2026-01-01" };
  writeFileSync(join(sandbox.dataDir, "publish-history.json"), JSON.stringify({ publishes: [published] }));
  const { url } = await startServer(sandbox);
  const page = await openPage(url);
  const heard: string[] = [];
  // The listener only hears sockets that open after it was added, so the page is reloaded to open
  // them again.
  page.on("websocket", (socket) => socket.on("framereceived", ({ payload }) => heard.push(String(payload))));
  await page.reload();
  await openWordpressSettings(page);
  // The test only needs a file that exists.
  await page.getByLabel("riroraz server").fill(join(sandbox.dataDir, "publish-history.json"));
  await page.keyboard.press("Enter");
  // The two names differ only in case and punctuation. That is enough for the app to refuse a
  // deploy, as it can't tell which site is meant.
  for (const [name, host] of [
    ["Acme (prod)", "acme.example"],
    ["Acme Prod", "other.example"],
  ] as const) {
    await button(page, "Add site").click();
    const fields = {
      ...{ Name: name, "Site URL": `https://${host}`, Host: `ssh.${host}`, Username: "deploy" },
      ...{ Password: "ssh-s3cret", "WP Username": "ann", "WP Application Password": "wp-s3cret" },
    };
    // The keys are the labels of the fields. They must match exactly, because "Username" is also a
    // part of "WP Username".
    for (const [label, text] of Object.entries(fields))
      await page.getByLabel(label, { exact: true }).fill(text);
    await button(page, "Save").click();
    await page.getByText(`deploy@ssh.${host}`).waitFor();
  }
  await button(page, "Edit Acme (prod)").click();
  await page.getByLabel("Description (optional)").fill("Live");
  await page.keyboard.press("Enter");
  await page.getByText("deploy@ssh.acme.example · Live").waitFor();
  const stored = JSON.parse(readFileSync(join(sandbox.dataDir, "sites.json"), "utf8"));
  // Only the description was typed. The passwords must survive the edit although the page doesn't
  // receive them.
  expect(stored).toContainEqual(
    expect.objectContaining({ description: "Live", password: "ssh-s3cret", wpAppPassword: "wp-s3cret" }),
  );
  await page.keyboard.press("Escape");

  await button(page, "Cowork").click();
  await button(page, "Deploy to WordPress").click();
  await page.getByLabel("Vediza DAV").selectOption("Joe's (v4)");
  await page.getByLabel("WordPress site").selectOption("Acme (prod) (https://acme.example)");
  await button(page, "Start deploy").click();
  // The refusal names both addresses, so that the user sees which sites are confused. It can
  // appear more than once, hence the first match.
  await page
    .getByText(/acme.example.+ and "Acme Prod" .other.example/)
    .first()
    .waitFor();
  await page.keyboard.press("Escape");
  // The same deploy is tried from the design's own button, which must refuse it too.
  await button(page, /^Deploy Joe's/).click();
  await page
    .getByRole("alert")
    .getByText(/acme.example.+ and "Acme Prod" .other.example/)
    .waitFor();
  await page.keyboard.press("Escape");

  await button(page, /^Voxbury/).click();
  await openWordpressSettings(page);
  // With one of the two sites gone, the remaining name is unambiguous and the same deploy can
  // start.
  await button(page, "Remove Acme Prod").click();
  await page.getByRole("dialog", { name: "Remove site" }).getByRole("button", { name: "Remove" }).click();
  await page.getByText("https://other.example").waitFor({ state: "detached" });
  await page.keyboard.press("Escape");
  await button(page, /^Cowork/).click();
  await button(page, /^Deploy Joe's/).click();
  await button(page, "Start deploy").click();
  await page.getByText("WordPress deploy started. Open it in Recent Work to watch.").waitFor();
  // The host's presence proves that the recorded frames did contain the site, so the missing
  // passwords below mean something.
  expect(heard.join()).toContain("ssh.acme.example");
  // Both passwords end with this text, so one check covers them.
  expect(heard.join()).not.toContain("s3cret");
});
