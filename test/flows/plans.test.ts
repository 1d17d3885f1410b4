import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import {
  agentEvent,
  openFennick,
  openPage,
  type PageOptions,
  steerAgent,
  type TeamCloud,
} from "../bench/index.js";
import { openCowork } from "./cowork-page.js";
import { serveFrame } from "./frame-page.js";

const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 });
const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
const dialog = (page: Page, name: string) => page.getByRole("dialog", { name, exact: true });
const deck = (page: Page) => page.getByTitle("Presentation preview");
const portal = (page: Page) => page.frameLocator("[title='Portal preview']");
const htmlOf = async (page: Page) => (await deck(page).getAttribute("srcdoc")) ?? "";

/** Opens a machine whose organization has set up everything. */
async function openPlans() {
  const site = await openCowork();
  const { cloud } = site;
  const fennick = await openFennick();
  const config = { reviewBaseUrl: "https://review.test" };
  cloud.orgConnections = {
    upstream: "live",
    connections: { cloudflare: { configured: true, config, secrets: {} } },
  };
  fennick.serveThrough(cloud);
  addChip(cloud, "marketing-plan", "Marketing plan");
  addChip(cloud, "proposal-wizard", "Proposal wizard");
  return { ...site, fennick };
}

function addChip({ registry }: TeamCloud, id: string, label: string): void {
  const facts = { groupId: "strategy", version: 1, enabled: true, hasSkill: true, description: label };
  registry.chips.push({ id, label, family: "marketing", ...facts });
}

async function openApp(url: string, options?: PageOptions): Promise<Page> {
  // The typefaces of presentations are on the network, which tests can't reach.
  const page = await openPage(url, {
    reducedMotion: "reduce",
    expectErrors: ["ERR_NAME_NOT_RESOLVED"],
    ...options,
  });
  await page.evaluate(() => {
    localStorage.setItem("voxbury:appMode", "coworker");
    localStorage.setItem("voxbury:coworkChipsOpen", "open");
  });
  await page.reload();
  return page;
}

/**
 * Opens a tab in the preview of the client's page. Clicks again if the click is lost, because the frame has only just
 * appeared.
 */
async function openTab(page: Page, name: string): Promise<void> {
  const tab = portal(page).getByRole("link", { name, exact: true });
  await eventually(async () => {
    await tab.click();
    return tab.getAttribute("aria-current");
  }).toBe("page");
}

/** Presses Tab until the button has the focus. */
async function tabTo(page: Page, name: string): Promise<void> {
  for (let presses = 0; presses < 30; presses += 1) {
    await page.keyboard.press("Tab");
    const focused = await page.evaluate(() => document.activeElement?.textContent);
    if (focused === name) return;
  }
  throw new Error(`Tab never comes to "${name}".`);
}

const PLAN = {
  title: "A full calendar",
  executiveSummary: "Fill the quiet days first.",
  positioning: "The calm dentist.",
  channels: { seo: { strategy: "Answer what people ask.", imagePrompt: "A calm room" } },
  heroImagePrompt: "A bright practice",
};

it("creates a plan, its presentation and the client's page by keyboard", async () => {
  const { sandbox, own, cloud, serve } = await openPlans();
  const first = await serve();
  await first.api.project.add.mutate({ repoPath: own, name: "Shop" });
  steerAgent(sandbox.agentDir, { printAnswers: [{ answer: "Here comes your plan!", delayMs: 1_000 }] });
  const page = await openApp(first.url);
  const { keyboard } = page;
  await button(page, "Marketing").press("Enter");
  await page
    .getByRole("button", { name: /^Marketing plan/ })
    .first()
    .press("Enter");
  await dialog(page, "Marketing plan").waitFor();
  await page.getByLabel("Client", { exact: true }).press("Tab");
  await keyboard.type("Brightside");
  await tabTo(page, "Next");
  // A held key moves on by only one step, and types nothing into that step.
  for (let beat = 0; beat < 5; beat += 1) await keyboard.down("Enter");
  await keyboard.up("Enter");
  await keyboard.type("Fill the quiet days");
  expect(await page.getByLabel("Goals", { exact: true }).inputValue()).toBe("Fill the quiet days");
  // After Escape, the form must still have the typed text.
  await keyboard.press("Escape");
  await button(page, "Marketing").press("Enter");
  await page
    .getByRole("button", { name: /^Marketing plan/ })
    .first()
    .press("Enter");
  for (let step = 0; step < 7; step += 1) {
    await tabTo(page, "Next");
    await keyboard.press("Enter");
  }
  await keyboard.press("Space");
  for (let step = 7; step < 9; step += 1) {
    await tabTo(page, "Next");
    await keyboard.press("Enter");
  }
  await tabTo(page, "Generate plan");
  await keyboard.press("Enter");
  await agentEvent(sandbox.agentDir, "print");
  const odd = { ...PLAN, personas: "Anxious Anna", kpis: ["90 bookings"], timeline: 3, budget: 12_000 };
  steerAgent(sandbox.agentDir, { printAnswers: [{ answer: odd }] });

  await page.getByRole("button", { name: /^A full calendar/ }).press("Enter");
  const plan = dialog(page, "A full calendar");
  await plan.getByRole("heading", { name: "Anxious Anna" }).waitFor();
  await plan.getByText("Total: 12000").waitFor();
  await tabTo(page, "Build presentation");
  await keyboard.press("Enter");
  await tabTo(page, "Build");
  await keyboard.press("Enter");
  await deck(page).waitFor();
  const before = await htmlOf(page);
  await button(page, "Rebuild").press("Enter");
  await eventually(() => htmlOf(page)).not.toBe(before);
  const built = await htmlOf(page);
  await keyboard.press("Escape");
  await plan.waitFor();
  await page.close();
  await first.stop();

  const second = await serve();
  const windows = [await openApp(second.url)];
  for (const beside of windows.slice(0, 1)) windows.push(await openApp(second.url, { beside }));
  for (const window of windows) {
    await window.getByRole("button", { name: /^A full calendar/ }).click();
    await button(window, "Build presentation").click();
    await eventually(() => htmlOf(window)).toBe(built);
  }
  await Promise.all(windows.map((window) => button(window, "Publish").dispatchEvent("click")));
  for (const window of windows) await window.getByText(/^Published: http/).waitFor();
  const published = () => cloud.requestsTo("POST /api/plans/publish").map(({ body }) => Object(body));
  const [one, other, ...more] = published().map(({ slug }) => slug);
  expect([one, more]).toEqual([other, []]);

  // Use the front window, because a browser draws only this one at full speed.
  const window = windows.at(-1);
  if (!window) throw new Error("There is a window.");
  const shareInSight = (line: Element) =>
    new Promise((answer) => {
      new IntersectionObserver(([entry]) => answer(entry?.intersectionRatio)).observe(line);
    });
  const address = dialog(window, "Build presentation").getByText("Published at");
  expect(await address.evaluate(shareInSight)).toBe(1);
  await window.getByLabel("Landing page address").fill("https://pages.test/offer");
  await button(window, "Build portal").click();
  await openTab(window, "Creative");
  await portal(window).getByText("In production.").filter({ visible: true }).waitFor();
  await openTab(window, "Landing Page");
  await portal(window).getByTitle("Landing page").waitFor();
  await window.getByLabel("Radio script").fill("Come in, sit down.");
  // The click that leaves the field also publishes, and the page must contain the field's latest text.
  await button(window, "Publish portal").click();
  await dialog(window, "Build presentation")
    .getByRole("link", { name: /\/plan\/portal-/ })
    .waitFor();
  const { html } = published().at(-1);
  expect(html).toContain("Come in, sit down.");
  expect(html).toContain("https://pages.test/offer");
  expect(html).not.toContain("about:srcdoc");
});

it("keeps a proposal after Escape and a reload, and polishes the latest text", async () => {
  const { sandbox, own, serve } = await openPlans();
  const server = await serve();
  await server.api.project.add.mutate({ repoPath: own, name: "Shop" });
  const page = await openApp(server.url);
  await button(page, "Marketing").click();
  await page
    .getByRole("button", { name: /^Proposal wizard/ })
    .first()
    .click();
  await page.getByLabel("Promotion", { exact: true }).fill("Whitening for two");
  await page.keyboard.press("Escape");
  const item = page.getByRole("button", { name: /^Untitled proposal/ });
  await item.click();
  expect(await page.getByLabel("Promotion", { exact: true }).inputValue()).toBe("Whitening for two");
  await button(page, "+ Add package").press("Enter");
  await page.keyboard.type("Growth");
  await page.getByLabel("Includes (comma-separated)").fill("$2,500 ad spend, 4 posts,");
  await page.reload();
  await item.click();
  const includes = page.getByLabel("Includes (comma-separated)");
  await eventually(() => includes.inputValue()).toBe("$2,500 ad spend, 4 posts");

  const answer = { overviewNarrative: "Two smiles, one visit.", marketNarrative: "Nobody else does this." };
  steerAgent(sandbox.agentDir, { printAnswers: [{ match: "smile together", answer }] });
  await page.getByLabel("Narrative (rough notes; AI will polish)").fill("smile together");
  await button(page, "Professionalize with AI").click();
  await button(page, "Open portal").click();
  expect(await button(page, "Build").count()).toBe(0);
  await button(page, "Build portal").click();
  const shown = portal(page).locator("[data-portal-view=proposal]");
  await shown.getByText("Two smiles, one visit.").waitFor();
  const words = await shown.innerText();
  expect(words).toContain("$2,500 ad spend, 4 posts");
  const blanks = words.split("[to confirm]").length - 1;
  await page.getByText(`Your client reads “[to confirm]” in ${blanks} places.`).waitFor();
  expect(words).not.toContain("Nobody else does this.");
  // Escape closes one layer at a time.
  await page.keyboard.press("Escape");
  await dialog(page, "Build presentation").waitFor({ state: "hidden" });
  await dialog(page, "Proposal intake").waitFor();
  await page.getByLabel("Narrative (rough notes; AI will polish)").fill("smile alone");
  await page.getByText("The portal still has the earlier text.").waitFor();
  expect(await item.count()).toBe(1);

  // The client must get the price that this page shows, although another window has stored a different one.
  const stored = page.getByText("All changes saved");
  await stored.waitFor();
  const [{ id: itemId = "" } = {}] = await server.api.coworker.listItems.query();
  const { content } = await server.api.coworker.getProposalDraft.query({ itemId });
  if (!content) throw new Error("The draft is stored.");
  const packages = content.packages.map((offer) => ({ ...offer, price: "$1,200" }));
  await server.api.coworker.saveProposalDraft.mutate({ itemId, content: { ...content, packages } });
  await page.getByLabel("Price").fill("$1,400");
  await button(page, "Open portal").click();
  await button(page, "Keep mine").click();
  await button(page, "Open portal").click();
  await button(page, "Build portal").click();
  await shown.getByText("$1,400").waitFor();
});

it("reports changes that the client can't see yet, and asks before replacing another client's page", async () => {
  const { sandbox, own, cloud, serve } = await openPlans();
  const { api, url } = await serve();
  await api.project.add.mutate({ repoPath: own, name: "Shop" });
  const content = { client: "Acme", packages: [{ name: "Growth", price: "$1,400" }] };
  const { itemId } = await api.coworker.saveProposalDraft.mutate({ content });
  steerAgent(sandbox.agentDir, { printAnswers: [{ answer: {} }] });
  await api.coworker.professionalizeProposal.mutate({ itemId });
  const page = await openApp(url);
  await page.getByRole("button", { name: /^Acme/ }).click();
  const openPortal = async () => {
    await button(page, "Open portal").click();
    await button(page, "Build portal").click();
  };
  await openPortal();
  await button(page, "Publish portal").click();
  await page.getByText(/^Published at/).waitFor();
  await page.keyboard.press("Escape");

  const behind = page.getByText("The published page lacks your last changes.");
  const price = page.getByLabel("Price");
  expect(await behind.count()).toBe(0);
  await price.fill("$1,600");
  await behind.waitFor();
  await price.fill("$1,400");
  await behind.waitFor({ state: "hidden" });
  await page.getByLabel("Client", { exact: true }).fill("Bistro");
  await openPortal();
  await button(page, "Replace the page for Acme").waitFor();
  await page.getByText(/^The page for Acme is at/).waitFor();
  await button(page, "Publish at a new address").click();
  await button(page, "Publish portal").waitFor();
  const titles = [...cloud.plans.pages.values()].map((html) => /<title>(.*?)</.exec(html)?.[1]);
  expect(titles).toEqual(["Proposal for Acme", "Proposal for Bistro"]);
});

it("continues paid work after the dialog is closed, and offers to retry what failed", async () => {
  const { sandbox, own, fennick, serve } = await openPlans();
  const { api, url } = await serve();
  await api.project.add.mutate({ repoPath: own, name: "Shop" });
  steerAgent(sandbox.agentDir, { printAnswers: [{ answer: PLAN }] });
  await api.coworker.runMarketingPlan.mutate({ businessName: "B", goals: "G", channels: ["seo"] });
  const page = await openApp(url);
  const open = () => page.getByRole("button", { name: /^A full calendar/ }).click();
  await open();
  await button(page, "Generate images").click();
  await page.getByRole("img", { name: "SEO concept" }).waitFor();
  expect(await button(page, /images$/).count()).toBe(0);
  const [{ id: itemId = "" } = {}] = await api.coworker.listItems.query();
  fennick.next = { looksLeft: 0, error: "No credits" };
  await api.coworker.generatePlanImages.mutate({ itemId });
  await button(page, "Retry images").waitFor();
  expect(await page.getByRole("img", { name: "SEO concept" }).count()).toBe(1);

  await button(page, "Build presentation").click();
  await button(page, "Build").click();
  await deck(page).waitFor();
  const styleOf = async () => (await htmlOf(page)).split("</style>")[0];
  const before = await styleOf();
  const scene = page.getByPlaceholder(/^Describe the scene/);
  await scene.fill("A skyline");
  await button(page, "Generate scene").click();
  await page.getByText("Scene generation failed.", { exact: true }).waitFor();
  const jobs = fennick.jobs.size;
  fennick.next = { looksLeft: 1_000 };
  await button(page, "Generate scene").click();
  const isMaking = button(page, "Generating scene (~1-2 min)...");
  await isMaking.waitFor();
  await eventually(() => fennick.jobs.size).toBe(jobs + 1);
  await page.reload();
  await open();
  await button(page, "Build presentation").click();
  await isMaking.waitFor();
  expect([await isMaking.isDisabled(), await scene.inputValue()]).toEqual([true, "A skyline"]);
  expect(await htmlOf(page)).not.toContain("<video");

  fennick.next = { looksLeft: 0 };
  for (const job of fennick.jobs.values()) job.looksLeft = 0;
  await eventually(() => htmlOf(page)).toContain("<video");
  expect(await styleOf()).toBe(before);
  expect(fennick.jobs.size).toBe(jobs + 2);
  await button(page, "Generate scene").waitFor();

  fennick.redirects = 1;
  await api.coworker.generatePlanImages.mutate({ itemId });
  await eventually(() => htmlOf(page)).toContain("/assets/1");
});

it("explains why something isn't available, and offers to retry a failed plan", async () => {
  const reason = "Your organization hasn't set this up yet.";
  const off = { on: false, reason };
  const at = "2026-11-30T10:00:00.000Z";
  const item = (id: string, title: string, more: object) => ({
    ...{ id, title, type: "marketing-plan", createdAt: at, updatedAt: at, ...more },
  });
  const input = { businessName: "Brightside", goals: "Grow", channels: ["seo"], locations: ["A", "B"] };
  const { url, calls, procedures } = await serveFrame({
    "connections.gates": () => ({ gates: { reviewLinks: off, fennick: { on: true } } }),
    "capabilities.catalog": () => ({ groups: [], available: false }),
    "coworker.listProjects": () => [],
    "coworker.presentationHtml": () => ({ html: "<!doctype html><head></head>Deck" }),
    "coworker.buildPortal": () => ({ html: "<!doctype html><head></head>Portal" }),
    "coworker.listItems": () => [
      item("a", "A plan", {
        status: "ready",
        output: { ...PLAN, publishedUrl: "https://plans.test/plan/a" },
      }),
      item("b", "Another plan", { status: "failed", error: "The server restarted.", input }),
    ],
  });
  const page = await openApp(url);
  await page.getByRole("button", { name: /^A plan/ }).click();
  await button(page, "Presentation").click();
  await page.getByPlaceholder(/^Describe the scene/).fill("A skyline");
  await page.getByPlaceholder(/^Describe the ad concept/).fill("A lamp");
  await button(page, "Build portal").click();
  const names = ["Publish", "Publish portal", "Generate scene", "Generate creative kit"];
  for (const name of names) expect(await button(page, name).isDisabled()).toBe(true);
  expect(await page.getByText(reason).count()).toBe(names.length);
  await page.keyboard.press("Escape");
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: /^Another plan/ }).click();
  await page.getByText("The server restarted.").waitFor();
  procedures.set("coworker.runMarketingPlan", () => ({}));
  await button(page, "Try again").click();
  await dialog(page, "Another plan").waitFor({ state: "hidden" });
  const sent = () => calls.filter(({ procedure }) => procedure === "coworker.runMarketingPlan").at(-1)?.input;
  expect(sent()).toEqual(input);
  await page.getByRole("button", { name: /^Another plan/ }).click();
  await button(page, "Change the inputs").click();
  await page.getByLabel("Business name").fill("Brightside Dental");
  for (let step = 0; step < 9; step += 1) await button(page, "Next").click();
  await button(page, "Generate plan").click();
  await dialog(page, "Marketing plan").waitFor({ state: "hidden" });
  expect(sent()).toEqual({ ...input, businessName: "Brightside Dental" });
});

it("fills in the details of the chosen client, and keeps typed text after a reload", async () => {
  const at = "2026-11-30T10:00:00.000Z";
  const input = { businessName: "", goals: "Grow", channels: ["seo"] };
  const names: Record<string, string> = { acme: "Acme", bell: "Bell & Co" };
  const { url } = await serveFrame({
    "capabilities.catalog": () => ({ groups: [], available: false }),
    "coworker.listProjects": () => [],
    "coworker.listItems": () => [
      {
        ...{ id: "a", title: "A plan", type: "marketing-plan", createdAt: at, updatedAt: at, input },
        ...{ status: "failed", error: "No." },
      },
    ],
    "board.listShowcaseSlugs": () => [],
    "brand.list": () => Object.entries(names).map(([client_slug, name]) => ({ client_slug, name })),
    "brand.get": (asked) => {
      const slug = String(Object(asked).clientSlug);
      return { client_slug: slug, name: names[slug], target_audience: `Friends of ${slug}`, competitors: [] };
    },
  });
  const page = await openApp(url);
  const open = async () => {
    await page.getByRole("button", { name: /^A plan/ }).click();
    await button(page, "Change the inputs").click();
  };
  const shown = async () => [
    await page.getByLabel("Client", { exact: true }).inputValue(),
    await page.getByLabel("Business name").inputValue(),
  ];
  await open();
  await page.getByLabel("Client", { exact: true }).selectOption("acme");
  await eventually(shown).toEqual(["acme", "Acme"]);
  await button(page, "Next").click();
  await page.getByLabel("Audience (optional)").fill("Bakers");
  await page.reload();
  await open();
  await eventually(shown).toEqual(["acme", "Acme"]);
  await page.getByLabel("Client", { exact: true }).selectOption("bell");
  await eventually(shown).toEqual(["bell", "Bell & Co"]);
  await button(page, "Next").click();
  expect(await page.getByLabel("Audience (optional)").inputValue()).toBe("Bakers");
});
