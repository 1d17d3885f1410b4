/*
 * Drives the Reviews tab in a browser and compares what the user sees with what the team cloud has
 * stored. openReviews connects a sandbox to the cloud and starts its server, openTab brings a page
 * to the tab, and write puts client requests into the cloud. Tests replace single cloud responses
 * to make a step fail, and some restore them to show that the user can go on. The final word is
 * often the cloud's own data, through statusOf, its comments or the requests that it received.
 */
import { createTRPCClient, httpLink } from "@trpc/client";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import type { AppRouter } from "../../server/api/app-router.js";
import {
  makeRepo,
  openPage,
  openSandbox,
  openTeamCloud,
  type PageOptions,
  runProgram,
  startServer,
  type TeamCloud,
} from "../bench/index.js";

/**
 * A string has to match the whole name, so "Close" doesn't find "Close 5", nor "Send" the button
 * "Send & close". Playwright ignores exact for a regular expression.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 });

/**
 * The cloud is opened in any case. Without hasCloud only the setting that points to it is left
 * out, and without hasLinks the cloud reports no connection for review links.
 */
async function openReviews({ hasLinks = true, hasCloud = true } = {}) {
  const sandbox = openSandbox();
  const cloud = await openTeamCloud();
  const cloudflare = { configured: true, config: { reviewBaseUrl: "https://review.test" }, secrets: {} };
  cloud.orgConnections = { upstream: "live", connections: hasLinks ? { cloudflare } : {} };
  if (hasCloud) {
    const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
    // The setting is stored before the server starts, so the server has it from the beginning.
    await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
  }
  const { url } = await startServer(sandbox);
  const api = createTRPCClient<AppRouter>({ links: [httpLink({ url: `${url}/trpc` })] });
  return { sandbox, cloud, url, api };
}

async function openTab(url: string, options: PageOptions = {}): Promise<Page> {
  // Some tests cause failed requests on purpose, so errors with a 4xx or 5xx status are expected.
  // Options come last and can replace this list.
  const page = await openPage(url, { expectErrors: [/4\d\d|5\d\d/], ...options });
  // Local storage belongs to the page's origin, so the page must be open before the mode can be
  // set. The reload lets the app start with it.
  await page.evaluate(() => localStorage.setItem("voxbury:appMode", "sites"));
  await page.reload();
  await button(page, /^Reviews/).click();
  return page;
}

const write = (cloud: TeamCloud, body: string, more = {}) =>
  cloud.reviews.write({
    project_slug: "shop",
    design_card_id: "d1",
    page_url: "https://acme.test/",
    body,
    ...more,
  });

/**
 * Gives undefined if the request no longer exists, which differs from any status.
 */
const statusOf = (cloud: TeamCloud, id: string) =>
  cloud.reviews.comments.find((row) => row.id === id)?.status;

it("creates only one card for a request, and closes both together", async () => {
  const { sandbox, cloud, url, api } = await openReviews();
  await runProgram(sandbox, ["add", await makeRepo({ sandbox }), "-n", "Shop"]);
  const id = write(cloud, "Use this logo", { loc_element_text: "Our bread" });
  const page = await openTab(url);
  await button(page, "Reviews 1").waitFor();
  await page.getByText('on "Our bread"').waitFor();
  const other = await openTab(url, { beside: page });
  // Two windows with a double click each make four clicks on the same request. One card must come
  // of them.
  await Promise.all([page, other].map((window) => button(window, "Convert to task").dblclick()));
  await page.getByText("Client feedback (acme v1): Use this logo").click();
  await button(page, "Mark resolved").click();
  await page.getByText("Resolved.", { exact: true }).waitFor();
  await eventually(() => statusOf(cloud, id)).toBe("resolved");
  const cards = await api.board.getCards.query({ slug: "shop" });
  expect(cards.map(({ title }) => title)).toEqual(["Client feedback (acme v1): Use this logo"]);
});

it("closes several requests by keyboard, and keeps the one that can't be closed", async () => {
  const { cloud, url } = await openReviews();
  const ids = ["A", "B", "C", "D", "E"].map((body) => write(cloud, `Words ${body}`));
  const page = await openTab(url);
  await page.getByText("Words E").waitFor();
  // Only the third request, "Words C", can't be closed; the other four keep their normal
  // responses.
  cloud.replace(`PATCH /api/review-comments/${ids[2] ?? ""}`, { status: 500, json: { error: "Busy" } });
  // A colleague has removed this request, but the page doesn't know that yet.
  cloud.reviews.comments.pop();
  await page.getByLabel(/^Select all on/).focus();
  await page.keyboard.press("Space");
  await page.getByText("5 comments selected").waitFor();
  await button(page, "Close 5").focus();
  await page.keyboard.press("Enter");
  await page.getByText("Close 5 comments without replying?").waitFor();
  await button(page, "Close comments").press("Enter");
  // A, B and D are closed, and E counts as closed too because it no longer exists. That makes
  // four, with C left.
  await page.getByText(`Closed 4, but 1 could not be closed (${ids[2]}). They are still open.`).waitFor();
  // The selection shrinks to the request that failed, so the user can try that one again.
  await page.getByText("1 comment selected").waitFor();
  expect(ids.map((id) => statusOf(cloud, id))).toEqual([
    "resolved",
    "resolved",
    "active",
    "resolved",
    undefined,
  ]);
});

it("sends a reply only once, even if the request can't be closed afterwards", async () => {
  const { cloud, url } = await openReviews();
  const id = write(cloud, "Blue");
  const page = await openTab(url);
  await button(page, "Reply").click();
  await page.keyboard.type("We will");
  // The typed text is kept while the user visits another tab.
  await button(page, "Site").click();
  await button(page, /^Reviews/).click();
  const field = page.getByPlaceholder("Reply to Anna…");
  expect(await field.inputValue()).toBe("We will");
  // Only the closing fails. The reply goes out as a POST, which still works.
  const restore = cloud.replace("PATCH /api/review-comments/*", { status: 500, json: { error: "Busy" } });
  await button(page, "Send & close").click();
  await page.getByText("Reply sent, but not closed: Busy").waitFor();
  // The field disappears although the request is open, so the same reply can't be sent again from
  // it.
  await field.waitFor({ state: "detached" });
  restore();
  await button(page, "Close").click();
  await eventually(() => statusOf(cloud, id)).toBe("resolved");
  // The later close must not have sent the text a second time.
  expect(cloud.requestsTo("POST /api/review-comments")).toHaveLength(1);
});

it("creates a review link with its project, and never copies an invalid link", async () => {
  const { cloud, url, api } = await openReviews();
  const page = await openTab(url, { permissions: ["clipboard-read", "clipboard-write"] });
  await page.getByLabel("Site address").fill("shop.example");
  await button(page, "New project").click();
  // The name is derived from the address: "shop.example" gives "shop".
  expect(await page.getByLabel("Project name").inputValue()).toBe("shop");
  await page.getByLabel("Project name").press("Enter");
  await page.getByText("Review link and project shop created.").waitFor();
  expect(await api.project.list.query()).toMatchObject([{ slug: "shop", cloudSynced: true }]);
  const copied = async () => {
    // The button's name changes after a click, so the pattern accepts both names.
    await button(page, /^Copy link|Copied$/).click();
    return page.evaluate(() => navigator.clipboard.readText());
  };
  // The token is read at each call, so the result follows the cloud when the link is replaced.
  const linkOf = () => `https://review.test/site/${cloud.reviews.sites?.[0]?.token}`;
  expect(await copied()).toBe(linkOf());

  // The keyboard leads to the requests and back to the same row.
  await button(page, "View requests").press("Enter");
  await button(page, "Reviews").last().press("Enter");
  await eventually(() => page.evaluate(() => document.activeElement?.textContent)).toBe("View requests");

  // The link is replaced, but neither the response nor the new list arrives.
  const old = linkOf();
  // The cloud stores the new token but drops its response, so the page can't tell whether the link
  // was replaced. The failing list below keeps it from finding out.
  cloud.handle("POST /api/review-sites/*/rotate", () => {
    Object.assign(cloud.reviews.sites?.[0] ?? {}, { token: "new" });
    return { drop: true };
  });
  const restore = cloud.replace("GET /api/review-sites", { status: 500, json: { error: "Busy" } });
  await button(page, "Rotate link").click();
  await button(page, "Rotate").click();
  await page.getByText("Could not load live sites. Busy").waitFor();
  // The link that the page still knows may no longer be valid, so it must not be copied until the
  // list has loaded again.
  expect(await button(page, /^Copy link|Copied$/).isDisabled()).toBe(true);
  restore();
  await button(page, "Try again").click();
  await eventually(() => button(page, /^Copy link|Copied$/).isEnabled()).toBe(true);
  expect(await copied()).toBe(linkOf());
  // Without this, the check above would also pass if the token had never changed.
  expect(linkOf()).not.toBe(old);
});

it("shows requests without review links, and explains what is missing without a team cloud", async () => {
  const { cloud, url } = await openReviews({ hasLinks: false });
  write(cloud, "Blue");
  // This text has 143 characters and the next one 600. Only the longer one is meant to be cut off.
  write(cloud, "Two lines. ".repeat(13));
  write(cloud, "Many lines. ".repeat(50));
  const page = await openTab(url);
  await page.getByText("Blue").waitFor();
  expect(await page.getByText("Review links").count()).toBe(0);
  // Only a text that is cut off can be unfolded.
  await button(page, "Show all of it").click();
  await button(page, "Show less").waitFor();

  const alone = await openReviews({ hasCloud: false });
  const other = await openTab(alone.url);
  // The message may appear more than once on this tab. On the other tab, the wait without first()
  // allows only one.
  await other.getByText("Cloud sync is not configured.").first().waitFor();
  await button(other, "Site").click();
  await other.getByText("Cloud sync is not configured.").waitFor();
  expect(await button(other, "Register a site").count()).toBe(0);
});

it("keeps showing a request while the user replies, even if a colleague closes it", async () => {
  const { cloud, url } = await openReviews();
  const closed = ["Blue", "Red"].map((body) => write(cloud, body));
  write(cloud, "Green");
  const page = await openTab(url);
  // The clock is installed before the reload, so that the timers which the page sets while loading
  // obey it.
  await page.clock.install();
  await page.reload();
  await button(page, /^Reviews/).click();
  const row = page.getByRole("listitem").filter({ hasText: "Red" });
  // The second row is the request "Red", which is one of the two closed later.
  await button(page, "Reply").nth(1).click();
  const field = row.getByPlaceholder("Reply to Anna…");
  await field.pressSequentially("We do ");
  for (const comment of cloud.reviews.comments) {
    if (closed.includes(String(comment.id))) comment.status = "resolved";
  }
  // Moves the page's clock on by just over a minute, so that it loads the requests again without a
  // real wait.
  await page.clock.fastForward(61_000);
  // Once "Blue" is gone, the page has the new list. "Red" is closed there too, but stays because a
  // reply is being written.
  await page.getByText("Blue", { exact: true }).waitFor({ state: "detached" });
  // The field isn't focused again first, so the text arrives only if the refresh has left both the
  // field and its focus in place.
  await page.keyboard.type("that today");
  expect(await field.inputValue()).toBe("We do that today");
  await button(page, "Send").click();
  await row.waitFor({ state: "detached" });
  // The reply must be the newest comment and belong to "Red", the second ID in closed.
  expect(cloud.reviews.comments.at(-1)).toMatchObject({
    thread_root_id: closed[1],
    body: "We do that today",
  });
});
