import { chmodSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { docxText } from "../../server/lib/documents/document-text.js";
import { agentEvent, openPage, releaseAgent, steerAgent } from "../bench/index.js";
import { type CoworkSite, openCowork } from "./cowork-page.js";

const LIMIT = { timeout: 30_000 };
const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
const work = (page: Page, title: string) =>
  page.getByRole("complementary", { name: "Recent work" }).getByTitle(title, { exact: true });

/**
 * The mode is kept in `localStorage`, which belongs to the page's origin. The page must therefore
 * be open before the mode can be set, and is reloaded so that the app starts with it.
 */
async function openWindow(url: string, beside?: Page): Promise<Page> {
  const page = await openPage(url, { beside, acceptDownloads: true });
  await page.evaluate(() => localStorage.setItem("voxbury:appMode", "coworker"));
  await page.reload();
  return page;
}

/** Publishes a chip that asks for dates and files, and can show a preview. */
function publish({ registry }: CoworkSite["cloud"]): void {
  registry.chips = [
    {
      ...{ id: "report", family: "marketing", groupId: "seo", label: "Report", version: 1, hasSkill: true },
      inputs: [
        { id: "when", label: "When", type: "daterange", required: true },
        { id: "brief", label: "Brief", type: "file", required: true },
        { id: "logo", label: "Logo", type: "file" },
      ],
      result: { formats: ["pdf", "google-doc"], destinations: ["app", "google-drive"] },
    },
  ];
  registry.versions.set("report@1", [{ path: "SKILL.md", content: "How to report." }]);
  // The summary holds orders for the agent. It waits for `looked`, so the preview stays unfinished
  // while the form is used, and then writes the heading that the test looks for later.
  registry.samples.set("report", { summary: "until: looked\nwrite: output/result.md # Bakery", input: {} });
}

it("runs a chip from its form while its preview is being made, and saves the result as a PDF or document", async () => {
  const site = await openCowork();
  const { sandbox, cloud } = site;
  publish(cloud);
  const chrome = join(sandbox.binDir, "google-chrome");
  // The wrapper passes all its arguments on to Chromium and adds `--no-sandbox`, without which
  // Chromium refuses to start as root. The script can run only with the executable mode set below.
  writeFileSync(chrome, '#!/bin/sh\nexec /usr/bin/chromium --no-sandbox "$@"\n');
  chmodSync(chrome, 0o755);
  const page = await openWindow((await site.serve()).url);
  const openForm = async () => {
    await button(page, "Marketing").first().click();
    await button(page, /^SEO/).click();
  };
  const fill = async (...[from, to]: string[]) => {
    await page.getByRole("combobox", { name: "When" }).click();
    await page.getByRole("option", { name: "Custom" }).click();
    await page.getByLabel("From", { exact: true }).fill(from ?? "");
    const run = button(page, "Run");
    // `first()` finds a different input each time: once the brief has its file, the input of the
    // logo comes first. The second name has umlauts, spaces and an ampersand, which must survive
    // the way to the disk.
    for (const name of ["brief.txt", "Größe & Logo.png"]) {
      const file = { name, mimeType: "text/plain", buffer: Buffer.from(`Of ${name}`) };
      await page.getByLabel("Choose a file").first().setInputFiles(file);
    }
    // Both files are there, but the required date range still lacks its end, so the form can't be
    // sent yet.
    expect(await run.isDisabled()).toBe(true);
    await page.getByLabel("To", { exact: true }).fill(to ?? "");
    // The free text reaches the agent with the prompt and makes it write the result.
    await page.getByLabel("Anything else?").fill("write: output/result.html <h1>Report</h1><p>All good.</p>");
  };

  await openForm();
  await button(page, "Make a preview in your brand").click();
  await page.getByText("Making your preview").waitFor(LIMIT);
  await fill("2026-11-30", "2026-12-04");
  await button(page, "Run").click();
  await button(page, "Make the PDF").click(LIMIT);
  // The preview is a run as well, but its sample has no input. Only the prompt of the form's run
  // has a `When: ` line.
  const prompt = await agentEvent(sandbox.agentDir, "turn", ({ prompt }) => /When: /.test(String(prompt)));
  expect(String(prompt.prompt)).toContain("When: 2026-11-30 to 2026-12-04\nBrief: /");
  // With the `m` flag, the pattern matches one line of the prompt, which ends in the path of the
  // uploaded file. Without a match the path would be empty and the read below would throw.
  const logo = /^Logo: (.+)$/m.exec(String(prompt.prompt))?.[1] ?? "";
  expect(readFileSync(logo, "utf8")).toBe("Of Größe & Logo.png");
  await button(page, "Open the PDF").click(LIMIT);
  await page.getByRole("dialog", { name: "The PDF" }).locator("iframe").waitFor(LIMIT);
  // After a reload, the run must still be reachable through the recent work, and its PDF can be
  // made a second time.
  await page.reload();
  await work(page, "Report").click();
  await button(page, "Make the PDF again").click(LIMIT);
  await button(page, "Open the PDF").waitFor(LIMIT);
  await button(page, "Back").click();

  releaseAgent(sandbox.agentDir, "looked");
  // The form is opened again only once the registry has the preview, because the next steps expect
  // it there.
  await expect.poll(() => cloud.registry.previews.has("report"), LIMIT).toBe(true);
  await openForm();
  await page.getByText("What you'll get · your brand").waitFor(LIMIT);
  await page.getByRole("heading", { name: "Bakery" }).waitFor(LIMIT);
  await fill("2026-12-07", "2026-12-11");
  await page.getByLabel("Format").selectOption("Google Doc");
  // The agent fails the request for a Google Doc, so the delivery has to fall back to a Word file.
  steerAgent(sandbox.agentDir, { printAnswers: [{ match: "Google Doc", fail: "no Drive" }] });
  await button(page, "Run").click();
  await button(page, "Save to your Google Drive").click(LIMIT);
  const saved = page.getByText("so a Word file was saved:").getByRole("button", { name: "report.docx" });
  // The wait for the download begins together with the click. If it began after the click, a quick
  // download could be missed.
  const [download] = await Promise.all([page.waitForEvent("download", LIMIT), saved.click(LIMIT)]);
  expect(await docxText(readFileSync(await download.path()))).toContain("All good.");
});

it("exports a finished result to Word and Google Docs without changing it", async () => {
  const { sandbox, serve } = await openCowork();
  const at = "2026-11-30T10:00:00.000Z";
  const body = "One\n\n- two\n- three";
  const item = {
    ...{ id: "0000000a", type: "marketing", title: "Plan", status: "ready", createdAt: at, updatedAt: at },
    output: { title: "The plan", body, findings: [{ page: "/prices" }] },
  };
  // The item must be on disk before the server starts, so that both windows find it as finished
  // work.
  mkdirSync(join(sandbox.dataDir, "coworker"));
  writeFileSync(join(sandbox.dataDir, "coworker/items.json"), JSON.stringify([item]));
  const { api, url } = await serve();
  const first = await openWindow(url);
  const second = await openWindow(url, first);
  for (const page of [first, second]) {
    // The list of active work hides a result once it is exported.
    await button(page, "All 1").click();
    await work(page, "Plan").click();
  }

  const [download] = await Promise.all([
    first.waitForEvent("download"),
    button(first, "Download .docx").click(),
  ]);
  // The title and each paragraph or list item become a line of their own, without the list marks:
  // `- two` turns into `two`. The findings don't appear in the document.
  expect(await docxText(readFileSync(await download.path()))).toBe("The plan\nOne\ntwo\nthree");
  await first.keyboard.press("Escape");
  await work(first, "Plan").click();
  await first.getByRole("listitem").filter({ hasText: "three" }).waitFor(LIMIT);
  // The export may change the status, but the stored title, body and findings must still be there.
  expect(await api.coworker.listItems.query()).toMatchObject([{ status: "exported", output: item.output }]);

  const docUrl = "https://docs.google.com/document/d/1";
  const answer = { docUrl, ok: true };
  // The `until:` order keeps the export pending. That gives both windows time to show it,
  // including the second one, which didn't start it.
  steerAgent(sandbox.agentDir, { printAnswers: [{ match: "Google Doc", orders: ["until: made"], answer }] });
  await button(first, "Export to Google Doc").click();
  for (const page of [first, second]) await button(page, "Exporting...").waitFor(LIMIT);
  // A pending export must not be mistaken for a failed one.
  expect(await first.getByText("no Google Doc was created").count()).toBe(0);
  releaseAgent(sandbox.agentDir, "made");
  for (const page of [first, second]) await button(page, "Open Google Doc").waitFor(LIMIT);
});
