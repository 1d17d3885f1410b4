/*
 * Runs two browser tests against a team cloud whose state sits in the test process. The tests set
 * and read that state directly while pages act on it, so what a user sees can be compared with
 * what the cloud holds. The first follows an organization's brand into a file in the home folder
 * and into a chip run's folder, then has two edits of one client's profile collide. The second
 * opens two servers with different tokens on one cloud, and checks that an admin's switch reaches
 * the other member.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import {
  agentEvent,
  makeRepo,
  newCloudFeature,
  openPage,
  openSandbox,
  openTeamCloud,
  runProgram,
  startServer,
  type TeamCloud,
} from "../bench/index.js";
import { openCowork } from "./cowork-page.js";

/**
 * The function is called anew on each try, and a read that throws counts as a failed try, so it
 * may name a file that doesn't exist yet.
 */
const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 });
const dialog = (page: Page, name: string | RegExp = "Settings") => page.getByRole("dialog", { name });
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

/**
 * Works only from the list of all projects. The wait for its heading comes first, because a
 * shortcut pressed before the page is ready would be lost.
 */
async function openSettings(page: Page, section: string, tab: string): Promise<void> {
  await page.getByRole("heading", { name: "All Projects" }).waitFor();
  await page.keyboard.press("Control+Shift+S");
  const sections = dialog(page).getByRole("navigation", { name: "Settings sections" });
  await sections.getByRole("button", { name: section, exact: true }).click();
  await dialog(page).getByRole("button", { name: tab, exact: true }).click();
}

it("writes the organization's brand to a file for agents, and lets the team edit its clients' brands", async () => {
  const { sandbox, cloud, serve } = await openCowork();
  // The voice is given twice on purpose: "Warm" in its own field and "Old" inside `guide_yaml`.
  // The file must keep the guide's font but take the tone from the field.
  cloud.brand.row = {
    company_name: "Acme Tools Ltd",
    short_name: "Acme",
    primary_color: "#0a3d62",
    primary_color_name: "Ocean",
    founded_year: 2010,
    voice: { tone: "Warm", bannedWords: ["synergy"], bannedPhrases: [], rules: ["Say it in one sentence"] },
    guide_yaml: "# Ours\nvoice:\n  tone: Old\nfont: Inter\n",
    has_logo: true,
  };
  // The row promises a logo but its download fails, and the brand's files must be written all the
  // same.
  cloud.replace("GET /api/org-brand/files/logo", { status: 500 });
  const folder = join(sandbox.home, ".claude");
  const guide = join(folder, "branding.yml");
  mkdirSync(folder, { recursive: true });
  // Has to exist before the server starts, so that there is a user's file to set aside as a
  // backup.
  writeFileSync(guide, "tone: mine\n");

  const { api, url } = await serve();
  await eventually(() => readFileSync(guide, "utf8")).toMatch(
    /^# Written by Plenara from the Acme Tools Ltd brand/,
  );
  expect(readFileSync(guide, "utf8")).toContain(
    'font: Inter\nemail:\n  sendPolicy: draft_only\n\nvoice:\n  tone: "Warm"',
  );
  expect(readFileSync(`${guide}.before-voxbury`, "utf8")).toBe("tone: mine\n");

  const page = await openPage(url);
  await openSettings(page, "Brand", "Your brand");
  await page.getByText("#0a3d62 (Ocean)").waitFor();
  await page.getByText("Drafts only. Sessions write drafts and never send.").waitFor();
  await page
    .getByText(/^Written to .* Your previous file was saved as branding\.yml\.before-voxbury\.$/)
    .waitFor();

  // The next chip run gets files with the brand and its voice.
  cloud.registry.chips = [{ id: "plan", family: "marketing", label: "Plan", version: 1, hasSkill: true }];
  // The key joins the chip's id and version from the list above: "plan" and 1 give "plan@1".
  cloud.registry.versions.set("plan@1", [{ path: "SKILL.md", content: "How to plan." }]);
  await api.coworker.runChip.mutate({ chipId: "plan", request: "A plan" });
  const { args } = await agentEvent(sandbox.agentDir, "start", ({ terminal }) => terminal === true);
  const words = Array.isArray(args) ? args.map(String) : [];
  const runDir = words[words.indexOf("--add-dir") + 1] ?? "";
  expect(readFileSync(join(runDir, "brand/voice.md"), "utf8")).toContain(
    "- Never use these words: synergy.\n",
  );
  expect(existsSync(join(runDir, "brand/branding.yml"))).toBe(true);

  // Two people edit the same client.
  await button(page, "Client brands").click();
  await page.getByText("No brand profiles yet.").waitFor();
  await button(page, "+ New client").click();
  // No field is clicked first, so this also checks that the new client's field has the focus. The
  // address drops the apostrophe and turns the space into a hyphen.
  await page.keyboard.type("Bo's Bakery");
  await page.getByText("In addresses: bos-bakery").waitFor();
  await page.keyboard.press("Enter");
  const profile = dialog(page, "Brand profile: bos-bakery");
  await profile.getByLabel("Vision").fill("Bread for the whole town");
  // Plays the colleague's save. It comes after the profile was opened and before this page saves,
  // so the page's copy is out of date.
  cloud.brand.profiles.set("bos-bakery", { client_slug: "bos-bakery", name: "Bo's Bakery", vision: "Bread" });
  // Escape with unsaved text must ask first, and "Stay" must keep that text for the save below.
  await page.keyboard.press("Escape");
  await button(page, "Stay").click();
  await button(page, "Save").click();
  const clash = profile.getByRole("region", { name: "Vision, changed elsewhere" });
  // Without `exact`, "Bread" would also match the user's own "Bread for the whole town".
  await clash.getByText("Bread", { exact: true }).waitFor();
  expect(cloud.brand.profiles.get("bos-bakery")).toMatchObject({ vision: "Bread" });
  await clash.getByRole("button", { name: "Keep mine" }).click();
  // Fails one request only. The next save has to succeed without asking about the clash again, so
  // the choice to keep the user's text must outlast the error.
  cloud.replace("PUT /api/brand-profiles/*", { status: 500, json: { error: "Out of order." }, times: 1 });
  await button(page, "Save").click();
  await page.getByText("Save failed: Out of order.").waitFor();
  await button(page, "Save").click();
  await page.getByText("Brand profile saved").waitFor();
  await button(page, "Edit Bo's Bakery").waitFor();
  expect(cloud.brand.profiles.get("bos-bakery")).toMatchObject({
    name: "Bo's Bakery",
    vision: "Bread for the whole town",
  });
});

/**
 * Each member gets a sandbox and server of their own. Only the token tells the shared cloud who is
 * asking.
 */
async function openMember(cloud: TeamCloud, token: string): Promise<Page> {
  const sandbox = openSandbox();
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: token };
  await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
  // Without a project, the page would open the first steps.
  await runProgram(sandbox, ["add", await makeRepo({ sandbox })]);
  const { url } = await startServer(sandbox);
  return openPage(url);
}

it("turns a feature off for everyone, and no member can undo that", async () => {
  const cloud = await openTeamCloud();
  cloud.tokens.add("colleague");
  cloud.handle("GET /api/whoami", ({ token }) => ({
    json: { name: token === cloud.token ? "Ada" : "Bo", isAdmin: token === cloud.token },
  }));
  cloud.features.push(
    newCloudFeature("page-lab", "Lab", { description: "Maps of your systems." }),
    newCloudFeature("rail-inbox", "Inbox", { groupId: "rail" }),
  );
  const [admin, colleague] = await Promise.all([
    openMember(cloud, cloud.token),
    openMember(cloud, "colleague"),
  ]);
  // Closes the menu again, so that polling can call it repeatedly. The wait for "Settings" is
  // needed because `allTextContents` doesn't wait and could return an empty list.
  const entries = async (page: Page) => {
    await button(page, "More").click();
    await page.getByRole("menuitem", { name: "Settings" }).waitFor();
    const names = await page.getByRole("menuitem").allTextContents();
    await page.keyboard.press("Escape");
    return names;
  };
  for (const page of [admin, colleague]) await eventually(() => entries(page)).toContain("Lab");

  await button(admin, "More").click();
  await admin.getByRole("menuitem", { name: "Admin" }).click();
  await button(admin, "Features").click();
  await button(admin, "Turn off for everyone: Lab").focus();
  await admin.keyboard.press("Enter");
  await admin.getByText("Off for the organization").waitFor();
  // The button that was pressed keeps the focus, and now undoes the change.
  expect(await admin.evaluate(() => document.activeElement?.textContent)).toBe("Turn on for everyone");
  expect(await entries(admin)).not.toContain("Lab");

  // The colleague's page was loaded before the switch, so it is reloaded to fetch the new state.
  await colleague.reload();
  await button(colleague, "Inbox").waitFor();
  await openSettings(colleague, "You", "Features");
  await colleague
    .getByText("Switched off for the whole organization, so this is not yours to turn on.")
    .waitFor();
  expect(await button(colleague, "Turn on for me: Lab").isDisabled()).toBe(true);
  await button(colleague, "Turn off for me: Inbox").click();
  await colleague.getByText("Hidden for you").waitFor();
  await colleague.keyboard.press("Escape");
  await button(colleague, "Inbox").waitFor({ state: "detached" });
  expect(await entries(colleague)).not.toContain("Lab");
  // A member's own choice doesn't change the organization's.
  expect(cloud.features.map(({ orgEnabled }) => orgEnabled)).toEqual([false, true]);
});
