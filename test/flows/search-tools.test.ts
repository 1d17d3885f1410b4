/*
 * Tests the redirect tools: deciding conflicts in the page, reading a map through the API, and
 * checking whether destinations are live. openCowork() supplies the sandbox and the function that
 * starts a server, while openClientSite() plays the website whose addresses are checked. The first
 * test carries one map through decisions, export, check and reload, so each step needs the state
 * that the previous one left. The other two call the server's procedures directly.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { openClientSite, openPage } from "../bench/index.js";
import { openCowork } from "./cowork-page.js";

/**
 * Three sources occur twice with different destinations: "two", "blue-lamp-2000" and "three".
 * These are the three conflicts that the page counts. The first two rows form a chain instead,
 * from /a/ over /mid/ to /new/.
 */
const EXPORT = [
  "id,source,matching,destination,type,category,status,ignore",
  "1,a/,exact,/mid/,301,,active,",
  "2,mid,exact,/new/,301,,active,",
  "3,two,exact,/x,301,,active,",
  "4,two,exact,/y,301,,active,",
  "5,blue-lamp-2000,exact,/shop/blue-lamp,301,,active,",
  "6,blue-lamp-2000,exact,/shop/red-lamp,301,,active,",
  "7,three,exact,/p,301,,active,",
  "8,three,exact,/q,301,,active,",
].join("\n");

const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });

/**
 * With `null` as the category, the chip is looked for directly after "Marketing" is opened.
 */
async function openChip(page: Page, category: string | null, name: RegExp): Promise<void> {
  await button(page, "Marketing").first().click();
  if (category) await page.getByRole("button", { name: category }).last().click();
  await page.getByRole("button", { name }).last().click();
}

it("repairs a map of redirects by keyboard, keeps it after Escape, and continues after a reload", async () => {
  const { sandbox, own, cloud, serve } = await openCowork();
  // There is no page for destinations such as /typed, so the check below has something to report
  // as not returning 200.
  const site = await openClientSite({
    "/": "Home",
    "/new/": "Page",
    "/new": "Page",
    "/shop/blue-lamp": "Lamp",
  });
  const chip = (id: string, label: string) => ({
    ...{ id, label, family: "marketing", groupId: "seo", version: 1, enabled: true, hasSkill: false },
    description: `What ${label} does`,
  });
  // The chips have to be in the registry before the page looks for them in its menu.
  cloud.registry.chips.push(chip("redirects", "Redirects"), chip("classify-pages", "Rewrite or reindex"));
  const server = await serve();
  await server.api.project.add.mutate({ repoPath: own, name: "Shop" });
  const file = join(sandbox.home, "export.csv");
  writeFileSync(file, EXPORT);

  const page = await openPage(server.url);
  // Local storage belongs to the page's origin, so the page must be open before the mode can be
  // set. The reload then makes the app start with it.
  await page.evaluate(() => localStorage.setItem("voxbury:appMode", "coworker"));
  await page.reload();
  await openChip(page, "SEO & Content", /^Redirects/);
  await page.getByText("Which project are these redirects for?").click();
  await page.getByRole("option", { name: "Shop" }).click();
  await page.getByLabel("Site URL").fill(site.url);
  await page.locator("input[type=file][multiple]").setInputFiles(file);
  // The second pasted line sends /two to /x. Once the user decides on /typed for that source, this
  // line disagrees with the decision, and the export reports one line to be changed.
  await page.getByLabel("Or paste one").fill("Redirect 301 /z /new/\nRedirect 301 /two /x");
  await button(page, "Read the map").click();
  await page.getByText("3 of 3 still need a decision").waitFor();

  // The three conflicts are decided in three different ways: by a suggested destination, by a
  // typed one, and by marking the source as gone. Each press of Enter lowers the count by one.
  await page.getByRole("button", { name: "Use this: /shop/blue-lamp" }).press("Enter");
  await page.getByText("2 of 3 still need a decision").waitFor();
  // A locator searches anew each time it is used, so this one still works after the decision has
  // been changed and the field is shown again.
  const typed = page.getByRole("article", { name: "/two" }).getByLabel("Another destination");
  await typed.fill("/typed");
  await typed.press("Enter");
  await page.getByText("1 of 3 still need a decision").waitFor();
  await page
    .getByRole("article", { name: "/three" })
    .getByRole("button", { name: "Mark as gone (410)" })
    .press("Enter");
  await page.getByText("Every conflict is decided.").waitFor();

  await page.keyboard.press("Escape");
  await openChip(page, "SEO & Content", /^Redirects/);
  // The wait begins before the click, because a download that starts earlier than the wait would
  // be missed.
  const download = page.waitForEvent("download");
  await button(page, "Export the corrected map").click();
  expect((await download).suggestedFilename()).toMatch(/^redirects-corrected-.*\.csv$/);
  await page.getByText(/3 decided/).waitFor();
  // This line belongs to the exported decisions, so it disappears when the user changes one of them.
  const left = page.getByText("1 line to be changed in the other files");
  await left.waitFor();
  const changeMind = page
    .getByRole("article", { name: "/two" })
    .getByRole("button", { name: "Change my mind" });
  await changeMind.click();
  await left.waitFor({ state: "hidden" });
  const decideAgain = async () => {
    await typed.fill("/typed");
    await typed.press("Enter");
    await page.getByText("Every conflict is decided.").waitFor();
  };
  await decideAgain();
  // The line also disappears if the user changes a decision during the export.
  await page.routeWebSocket(/trpc/, (socket) => {
    const onward = socket.connectToServer();
    // Holds back the message that names the exported file until the decision has been changed, so
    // the page learns of the export too late. A handler on this side ends Playwright's automatic
    // forwarding from the server, so all other messages must be passed on here as well.
    onward.onMessage(async (message) => {
      if (String(message).includes("redirects-corrected")) {
        await changeMind.click();
        await page.getByText("1 of 3 still need a decision").waitFor();
      }
      socket.send(message);
    });
  });
  const late = page.waitForEvent("download");
  await button(page, "Export the corrected map").click();
  await late;
  // The button gets its usual name back when the export is over. This wait is needed because
  // count() reads the page at once and doesn't retry.
  await button(page, "Export the corrected map").waitFor();
  expect(await left.count()).toBe(0);
  await decideAgain();

  await button(page, "Check destinations are live").click();
  await page.getByText("Checking destinations.").waitFor();
  await page
    .getByRole("button", { name: /^Destinations · / })
    .first()
    .click();
  await page.getByText("destinations not returning 200").waitFor();

  await page.reload();
  await openChip(page, "SEO & Content", /^Redirects/);
  // The form has what the user chose and typed.
  expect(await page.getByLabel("Site URL").inputValue()).toBe(site.url);
  await page.getByText(/^Pick up where you left off — 8 rules from/).waitFor();
  await button(page, "Use it").click();
  await page.getByText("Every conflict is decided.").waitFor();

  // Without the site's address, Plenara can't know where "/new/" is. The user can still add it.
  await button(page, "Read another map").click();
  await page.getByLabel("Site URL").fill("");
  await page.getByLabel("Or paste one").fill("Redirect 301 /z /new/");
  await button(page, "Read the map").click();
  await button(page, "Check destinations are live").click();
  await page.getByText("The redirects name no host").waitFor();
  // The map isn't read again. The address alone is enough for the second attempt, because it says
  // where "/new/" is.
  await page.getByLabel("Site URL").fill(site.url);
  await button(page, "Check destinations are live").click();
  await page.getByText("Checking destinations.").waitFor();
});

it("reads a map although one of its patterns would run forever, and checks everything else", async () => {
  const { serve } = await openCowork();
  const { api } = await serve();
  // In the replacement, "$&" stands for the matched text, so the new row 9 is inserted before row
  // 5 and nothing is lost. Its source is 60 times "a" followed by "-b".
  const exported = EXPORT.replace("5,blue-lamp-2000", `9,${"a".repeat(60)}-b,exact,/b,301,,active,\n$&`);
  // The nested repetition can split n letters in 2^(n-1) ways. For 60 letters followed by a
  // character that doesn't match, a backtracking engine would try about 2^59 of them.
  const text = "RewriteRule ^(a+)+$ /x [R=301]\nRedirect gone /a";
  const files = [
    { name: "export", text: exported },
    { name: ".htaccess", text },
  ];
  const read = await api.seo.analyse.mutate({ files, siteUrl: "shop.example" });
  // The lines are reported as not judged, yet the rest of the result is there: /a leads over /mid
  // to /new, so the line that declares it gone is still found.
  expect(read.areLinesJudged).toBe(false);
  expect(read.byHand.otherFiles).toContain(".htaccess: /a → 410, should be /new");
});

it("continues a check that was interrupted when the server was killed", async () => {
  const site = await openClientSite({ "/": "Home" });
  const paths = Array.from({ length: 18 }, (_, at) => `/new/${at}`);
  // Six addresses are checked at once. The last six get no response, so the check can't go on.
  for (const path of paths.slice(0, 12)) site.pages[path] = "Page";
  for (const path of paths.slice(12)) site.pages[path] = () => undefined;
  const { serve } = await openCowork();
  const server = await serve();
  // Each row sends a short source to one of the paths, for example "/3,/new/3".
  const map = {
    redirectsCsv: ["source,destination", ...paths.map((path, at) => `/${at},${path}`)].join("\n"),
    siteUrl: site.url,
  };
  const { itemId } = await server.api.seo.startDestinationCheck.mutate(map);
  // Once all 18 addresses have been requested, twelve have their answers and six are still
  // waiting. The kill then interrupts exactly those six.
  await expect.poll(() => site.asked.length, { timeout: 30_000 }).toBe(paths.length);
  await server.kill();

  const { api } = await serve();
  const itemOf = async (wanted: string) =>
    (await api.coworker.listItems.query()).find(({ id }) => id === wanted);
  await expect.poll(async () => (await itemOf(itemId))?.error, { timeout: 30_000 }).toMatch(/restarted/);
  // Forgets the earlier requests, so that the list shows only what the continued check asks for.
  site.asked.length = 0;
  for (const path of paths.slice(12)) site.pages[path] = "Page";
  const next = await api.seo.startDestinationCheck.mutate(map);
  await expect.poll(async () => (await itemOf(next.itemId))?.status, { timeout: 30_000 }).toBe("done");
  // Only the six unanswered addresses are requested again, so the twelve earlier results were
  // kept. Sorting is needed because requests that run at once can arrive in any order.
  expect(site.asked.toSorted()).toEqual(paths.slice(12));
});
