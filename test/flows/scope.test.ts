/*
 * Runs two browser tests of a project's scope: one turns a PDF contract into a saved scope, the
 * other edits a scope that a teammate changes meanwhile. Both begin with open(), which returns the
 * page together with the `scope` object that the test's cloud holds for the project. The tests act
 * through the page, then read `scope` and the recorded requests to see what was saved. They also
 * write to `scope` directly to play the teammate. Edits, undo history and saved versions carry
 * over from step to step, so the order within a test matters.
 */
import { readFileSync, writeFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import type { ScopeDocument } from "../../common/records/scope.js";
import {
  type CloudScope,
  expectPageError,
  makePdf,
  makeRepo,
  newCloudScope,
  openPage,
  openSandbox,
  openTeamCloud,
  runProgram,
  type Sandbox,
  savedScope,
  startServer,
  steerAgent,
  type TeamCloud,
} from "../bench/index.js";

const files = { "CLAUDE.md": "Be brief." };
/**
 * Serves as the agent's answer in the first test and as the base of the saved document in the
 * second. The index supplies both the id and the section number: "Basket" has index 1, so it
 * becomes S1 with the source "§2.1 Basket".
 */
const found = {
  milestones: [
    { id: "M1", name: "Build", startWeek: 1, endWeek: 2, start: null, due: null, sourceRef: "§1 Build" },
  ],
  items: ["Shop", "Basket", "Blog"].map((title, index) => ({
    ...{
      id: `S${index}`,
      title,
      description: `A ${title}.`,
      milestoneId: "M1",
      sourceRef: `§2.${index} ${title}`,
    },
  })),
  exclusions: [{ id: "X1", text: "Hosting", sourceRef: "§3" }],
  dateNote: "In weeks.",
};
/**
 * The headings repeat the sourceRef values above, such as "2.1 Basket" for "§2.1 Basket". The
 * first test expects a verified source, so change both together.
 */
const contract = makePdf(["1 Build", "", "2.0 Shop\n2.1 Basket\n2.2 Blog"]);

async function open(): Promise<{ sandbox: Sandbox; page: Page; scope: CloudScope; cloud: TeamCloud }> {
  const sandbox = openSandbox();
  const cloud = await openTeamCloud();
  const repo = await makeRepo({ sandbox, at: `${sandbox.home}/shop`, files });
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
  await runProgram(sandbox, ["add", repo]);
  const metaPath = `${sandbox.dataDir}/projects/shop/meta.json`;
  // Marks the project as synced by editing its file directly. That has to happen after `add` has
  // created the file and before the server starts. The spread keeps the other fields.
  writeFileSync(
    metaPath,
    JSON.stringify({ ...JSON.parse(readFileSync(metaPath, "utf8")), cloudSynced: true }),
  );
  cloud.addProject("shop");
  const scope = newCloudScope();
  // The cloud gets the same object that is returned below, so a test sees each save in
  // `scope.scope` and can change it behind the page's back.
  cloud.scopes.set("shop", scope);
  const { url } = await startServer(sandbox);
  const page = await openPage(url);
  await openShop(page);
  return { sandbox, page, scope, cloud };
}

async function openShop(page: Page): Promise<void> {
  await page.getByText("shop", { exact: true }).first().click();
  // The heading shows that the board is open, so callers can click its buttons right away.
  await page.getByRole("heading", { name: "Backlog" }).waitFor();
}

/** Reloads the page, and opens the scope where the user left it. */
async function reload(page: Page): Promise<void> {
  await page.reload();
  await openShop(page);
  await openScope(page);
}

/**
 * Without `exact`, Playwright matches parts of names and ignores case, so "Scope" would also find
 * "Save scope" and "Extract scope".
 */
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const openScope = (page: Page) => button(page, "Scope").click();
/**
 * The label contains the item's current title. Once "Basket" is renamed, its field is found only
 * under the new name.
 */
const title = (page: Page, name: string) => page.getByRole("textbox", { name: `Title of ${name}` });

it("turns a contract into the scope while the user does something else", async () => {
  const { sandbox, page, scope, cloud } = await open();
  // The delay keeps the extraction running long enough to see its progress on the button and to
  // leave the page meanwhile.
  steerAgent(sandbox.agentDir, { printAnswers: [{ delayMs: 1_000, answer: JSON.stringify(found) }] });
  await openScope(page);
  await page.locator("input[type=file]").setInputFiles({ name: "sow.pdf", mimeType: "", buffer: contract });
  await page.getByLabel("Project start").fill("2026-03-02");
  await button(page, "Extract scope").click();
  await button(page, "Claude is reading the document…").waitFor();
  await button(page, "Back to Board").click();
  await page.getByRole("heading", { name: "Backlog" }).waitFor();
  await openScope(page);

  // Filling waits for the field to appear, so this step also waits for the agent's answer.
  await title(page, "Basket").fill("Basket and checkout");
  // Merges the second item into the first, which keeps its title and gets both descriptions: "A
  // Shop. A Basket."
  const merge = async () => {
    for (const name of ["Shop", "Basket and checkout"]) await page.getByLabel(`Select ${name}`).check();
    await button(page, "Merge (2)").click();
  };
  await merge();
  // Takes back the merge, discards all edits, and then takes back the discarding. The second merge
  // finds "Basket and checkout" again, which proves that the renaming survived.
  await button(page, "Undo").click();
  await button(page, "Discard").click();
  await button(page, "Undo").click();
  await merge();
  // Undoing the merge now would also remove this newer text, so the page no longer offers it.
  await title(page, "Blog").fill("Weblog");
  await button(page, "Undo").waitFor({ state: "detached" });
  await button(page, "Back to Board").click();
  await openScope(page);
  expect(await title(page, "Shop").inputValue()).toBe("Shop");

  // After a reload, the user only has to choose the document's file again.
  await reload(page);
  await page.getByRole("region", { name: "Text of the document" }).getByText("2.1 Basket").waitFor();
  await button(page, "Save scope").click();
  await page
    .getByLabel("Choose sow.pdf")
    .first()
    .setInputFiles({ name: "sow.pdf", mimeType: "", buffer: contract });
  // Three items were found and two of them merged, which leaves two.
  await page.getByText("0 of 2 items complete").waitFor();
  expect(cloud.requestsTo("PUT /api/projects/*/sow")).toMatchObject([
    { body: { contentType: "application/pdf", fileBase64: contract.toString("base64") } },
  ]);
  // The dates follow from the project start: weeks 1 to 2 begin on 2026-03-02 and last 14 days, so
  // the last day is 2026-03-15.
  expect(scope.scope?.doc).toMatchObject({
    items: [{ title: "Shop", description: "A Shop. A Basket.", sourceVerified: true }, { title: "Weblog" }],
    milestones: [{ start: "2026-03-02", due: "2026-03-15" }],
  });

  // A date that is only half typed isn't saved.
  const start = page.getByLabel("Project start").first();
  await start.focus();
  // The date field takes its digits as month, day and year, so these become 2026-04-06. Before
  // Enter, the saved version must still be 1.
  await page.keyboard.type("04062026");
  expect(scope.scope?.version).toBe(1);
  await page.keyboard.press("Enter");
  await expect.poll(() => scope.scope?.doc.milestones[0]?.start).toBe("2026-04-06");

  // The date stays saved, even if the cloud stops responding right afterwards.
  await start.and(page.locator(":enabled")).waitFor();
  expectPageError(page, /500/);
  // Replaces only the reading of the scope. Saves still reach the cloud, which is why the new date
  // and later "Web shop" can arrive there.
  cloud.replace("GET /api/projects/shop/sow", { status: 502, text: "<html>" });
  await start.focus();
  await page.keyboard.type("05042026");
  await page.keyboard.press("Enter");
  await page.getByText("Voxbury could not be reached. Try again in a minute.").waitFor();
  expect(await start.inputValue()).toBe("2026-05-04");
  await button(page, "Upload / Review").click();
  await title(page, "Shop").fill("Web shop");
  await button(page, "Save scope").click();
  await expect.poll(() => scope.scope?.doc.items[0]?.title).toBe("Web shop");
  // With nothing left to discard, the button is disabled, so the save has ended before the next
  // edit begins.
  await button(page, "Discard edits").and(page.locator("[aria-disabled]")).waitFor();
  // The click that leaves the date field also saves its new date.
  await page.getByLabel("Project end").last().focus();
  await page.keyboard.type("05302026");
  // With `force`, Playwright clicks without waiting for the button to be enabled. The typed date
  // is still uncommitted until this click takes the focus away.
  await button(page, "Save scope").click({ force: true });
  await expect.poll(() => scope.scope?.doc.projectEnd).toBe("2026-05-30");
  expect(await title(page, "Web shop").inputValue()).toBe("Web shop");
});

it("never overwrites what a teammate saved, and can restore removed links", async () => {
  const { page, scope, cloud } = await open();
  // Renames the milestone's id in both places, because each item refers to its milestone by id.
  const doc: ScopeDocument = {
    ...found,
    milestones: found.milestones.map((phase) => ({ ...phase, id: "m" })),
    items: found.items.map((item) => ({ ...item, milestoneId: "m", sourceVerified: true })),
    ...{ projectStart: null, projectEnd: null },
  };
  scope.scope = savedScope("shop", doc);
  const link = { id: "l", scopeId: "s", itemId: "S1", kind: "card" as const, ref: "1a2b3c", title: "Pay" };
  const byAda = { prState: null, source: "manual" as const, createdBy: "ada", createdAt: "2026-03-04" };
  // Both links belong to item S1, "Basket". The second differs in id, card and title, so the page
  // counts two cards for one item.
  scope.links.push({ ...link, ...byAda }, { ...link, ...byAda, id: "k", ref: "4d5e6f", title: "Refund" });
  const resolved = { resolvedItemId: null, resolvedBy: null, resolvedAt: null };
  const reason = { reason: "Close to it.", exclusionId: null, partialItemId: "S2", state: "open" as const };
  const work = { kind: "card" as const, ref: "7a8b9c", title: "Write posts", builtAt: "2026-03-04" };
  scope.flags.push({ id: "f", scopeId: "s", createdAt: "2026-03-04", ...work, ...reason, ...resolved });
  await openScope(page);
  await button(page, "Out of Scope (1)").click();
  await button(page, "Link to item…").click();
  // Typing narrows the choice to "Blog", whose id S2 the request must then contain.
  await page.keyboard.type("blog");
  await page.keyboard.press("Enter");
  await button(page, "Out of Scope (0)").waitFor();
  expect(cloud.requestsTo("POST /api/projects/*/sow/flags/*/resolve")).toMatchObject([
    { body: { action: "in_scope", itemId: "S2" } },
  ]);

  await button(page, "Checklist").click();
  await page.getByText("2 cards", { exact: true }).click();
  // `left` is the number of links that remain. Polling after each click matters, because `first()`
  // could otherwise hit the button of the link that is just being removed.
  for (const left of [1, 0]) {
    await button(page, "Unlink").first().click();
    await expect.poll(() => scope.links).toHaveLength(left);
  }
  // Here the number counts the remaining Undo buttons: one after the first link is restored, none
  // after the second.
  for (const open of [1, 0]) {
    await button(page, "Undo").first().click();
    await expect.poll(() => button(page, "Undo").count()).toBe(open);
  }
  await page.getByText("2 cards", { exact: true }).waitFor();
  // Drops the other link, so that the refusal below names a single card, "Pay".
  scope.links = scope.links.filter(({ title }) => title === "Pay");
  expect(scope.links).toMatchObject([{ itemId: "S1", kind: "card", ref: "1a2b3c" }]);

  await button(page, "Upload / Review").click();
  expectPageError(page, /409/);
  await page.getByLabel("Select Basket").check();
  await button(page, "Delete (1)").click();
  // "Basket" is still linked to that card, so the cloud must not lose it: the save is refused with
  // a message instead.
  await button(page, "Save scope").click();
  await page.getByText("Linked to card Pay. Merge it into another item or keep it.").waitFor();

  await title(page, "Shop").fill("My shop");
  await button(page, "Discard edits").click();
  await button(page, "Undo").click();
  await reload(page);
  await page.getByText("Save or discard your review edits first.").waitFor();
  // Plays a teammate's save: a newer version with another note. The page still builds on the older
  // version, so its own save must be refused and leave this note alone.
  Object.assign(scope.scope, { version: 2, doc: { ...doc, dateNote: "Theirs." } });
  await button(page, "Back to Board").click();
  await openScope(page);
  await button(page, "Upload / Review").click();
  expect(await title(page, "My shop").inputValue()).toBe("My shop");
  await button(page, "Save scope").click();
  await page.getByText("The scope moved on.").waitFor();
  expect(scope.scope.doc.dateNote).toBe("Theirs.");
  expectPageError(page, /500/);
  // Keeps the returned function, which makes the cloud answer normally again when it is called
  // below.
  const answerAgain = cloud.replace("GET /api/projects/shop/sow", { status: 502, text: "<html>" });
  await button(page, "Reload").click();
  await page.getByText("Voxbury could not be reached. Try again in a minute.").waitFor();
  // A reload that fails must not cost the user their edits.
  expect(await title(page, "My shop").inputValue()).toBe("My shop");
  // Creates a step that could be undone, so that the count of zero below really shows that a
  // successful reload clears the history.
  await page.getByLabel("Select Blog").check();
  await button(page, "Delete (1)").click();
  await button(page, "Undo").waitFor();
  answerAgain();
  await button(page, "Reload").click();
  await page.getByText("Theirs.").waitFor();
  expect(await button(page, "Undo").count(), "what would take theirs back").toBe(0);
  expect(await title(page, "Shop").inputValue()).toBe("Shop");
});
