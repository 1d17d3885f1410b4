/*
 * Runs reviews in a sandbox, either with a steered agent whose starts are logged, or with a
 * function passed in its place. The tests follow a review from the choice of its source to the
 * finished or failed item, and check which tools and folders the agent is given. Items are
 * completed in the background after `runGscReview` returns, so their state is polled.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { agentLog, openSandbox, type Sandbox, steerAgent } from "../../../test/bench/index.js";
import { resetClaudeBinCache } from "../../agents/agent/agent-binary.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { repairItems } from "../items/repairs.js";
import { runGscReview } from "./run-review.js";
import { reviewSlug, runSearchConsoleReview } from "./search-review.js";

let sandbox: Sandbox;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  resetClaudeBinCache();
});

/**
 * Reads the log anew on each call. The last start is the review itself, because the probe for
 * tools runs before it.
 */
const starts = () => agentLog(sandbox.agentDir).filter(({ event }) => event === "start");
/**
 * The first entry matches words from the probe's prompt, so it has to change if that prompt is
 * reworded.
 */
const answers = (hasTools: boolean) => [
  { match: "listing the available sites", answer: { available: hasTools } },
  { match: "", answer: { body: "# All is well" } },
];

it("reviews the user's exports, and lets the agent read nothing else", async () => {
  const exportsDir = join(sandbox.home, "exports");
  mkdirSync(exportsDir);
  steerAgent(sandbox.agentDir, { printAnswers: answers(false) });
  const input = { url: "https://www.Shop.example/de", exportsDir: "~/exports" };
  // The folder is still empty, so nothing is copied and the review ends with null before its
  // prompt is built.
  expect(await runSearchConsoleReview(input)).toBeNull();
  writeFileSync(join(exportsDir, "Queries.csv"), "Top queries,Clicks\nlamp,3");
  writeFileSync(join(exportsDir, "key.pem"), "secret");

  const review = await runSearchConsoleReview(input);
  expect(review).toMatchObject({ source: "files", title: "Search Console Review for shop.example" });
  expect(existsSync(review?.localPath ?? "")).toBe(true);
  const args = JSON.stringify(starts().at(-1));
  expect(args).toContain('"--restricted"');
  expect(args).toContain('"--tools","Read,Glob,Grep,WebFetch,WebSearch"');
  expect(args).not.toContain(exportsDir);
  // Both runs must have removed their folders, including the one that ended early with null.
  expect(readdirSync(join(sandbox.dataDir, "chip-runs"))).toEqual([]);
});

it("passes the export from the form to the review, and keeps it for another try", async () => {
  const read: string[] = [];
  // Serves as both the probe and the review. The probe's prompt doesn't match the pattern, so
  // `file` is empty and the tools are reported as missing, which leads to the "files" source. The
  // export must be read in here, because its folder is deleted when the review ends.
  const run = async (_: string, prompt: string) => {
    const [, folder = "", file = ""] = /folder `(.+)`[^`]+`(.+)` there is "May.xlsx"/.exec(prompt) ?? [];
    if (file) read.push(readFileSync(join(folder, file), "utf8"));
    const answer = file ? { body: "All is well" } : { available: false };
    return { exitCode: 0, stdout: JSON.stringify(answer), stderr: "" };
  };
  const performance = { file: "May.xlsx", text: "Clicks: 210", tables: "lamp,60" };
  const input = { url: "shop.example", performance };
  expect(await runSearchConsoleReview(input, run)).toMatchObject({ source: "files" });
  expect(read).toEqual(["Clicks: 210\n\nlamp,60"]);

  const ctx = createServerContext(defaultConfig());
  const items = await ctx.getCoworkerStore();
  // A review that returns null fails the item. The request is only forgotten after a success, so
  // the spreadsheet's content is still there for another try.
  const { id } = await runGscReview(ctx, input, async () => null);
  await expect.poll(async () => (await items.get(id))?.status).toBe("failed");
  expect(await items.requestOf(id)).toEqual(input);
  // The item itself only records the URL, folder and focus, not the tables.
  expect(JSON.stringify(await items.get(id))).not.toContain("lamp,60");
});

it("reads Search Console directly if the account has the tools for it", async () => {
  steerAgent(sandbox.agentDir, { printAnswers: answers(true) });
  expect(await runSearchConsoleReview({ url: "shop.example" })).toMatchObject({ source: "mcp" });
  const args = JSON.stringify(starts().at(-1));
  expect(args).toContain('"--tools","WebFetch,WebSearch","--allowedTools"');
  expect(args).not.toContain("--strict-mcp-config");
});

it("explains why a review failed, even after a restart", async () => {
  const ctx = createServerContext(defaultConfig());
  const items = await ctx.getCoworkerStore();
  const { id } = await runGscReview(ctx, { url: "shop.example" }, async () => null);
  await expect.poll(async () => (await items.get(id))?.error).toMatch(/^Couldn't complete the review/);

  // This promise never settles, so the item stays unfinished, as if the server had stopped during
  // the review.
  const cut = await runGscReview(ctx, { url: "shop.example" }, () => new Promise(() => undefined));
  await repairItems(ctx, new Date(Date.now() + 1_000));
  expect(await items.get(cut.id)).toMatchObject({
    status: "failed",
    error: expect.stringContaining("restarted"),
  });
});

it.each([
  ["https://www.Shop.example/de", "gsc-review-shop.example"],
  ["???", "gsc-review-site"],
])("names the report for %s", (url, slug) => {
  expect(reviewSlug(url)).toBe(slug);
});
