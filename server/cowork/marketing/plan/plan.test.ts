/*
 * Tests plan generation from the API call to the stored item, using an agent whose answers are
 * scripted in a sandbox. Runs started through the API return while the item is still "working", so
 * these tests wait with `settled` before they read the result. Where timing matters, the script
 * holds the agent at a named point until the test releases it. The last two tests call the prompt
 * and portal functions directly. Each test gets its own sandbox and server context.
 */
import { beforeEach, expect, it } from "vitest";
import { readPlan } from "../../../../common/cowork/plans/read-plan.js";
import type { MarketingIntake } from "../../../../common/cowork/plans/schemas.js";
import { clientBrandSchema } from "../../../../common/records/brand.js";
import { defaultConfig } from "../../../../common/records/default-config.js";
import {
  agentEvent,
  agentLog,
  openSandbox,
  releaseAgent,
  type Sandbox,
  steerAgent,
} from "../../../../test/bench/index.js";
import { resetClaudeBinCache } from "../../../agents/agent/agent-binary.js";
import { createAppCaller } from "../../../api/app-router.js";
import type { ServerContext } from "../../../api/context.js";
import { createServerContext } from "../../../boot/create-server-context.js";
import { setCurrentBrand } from "../../../store/brand/current-brand.js";
import { repairItems } from "../../items/repairs.js";
import { generateMarketingPlan } from "./generate-plan.js";
import { planUserPrompt } from "./plan-prompt.js";
import { portalRecord } from "./portal-record.js";

/**
 * Has no audience, notes or brief, so the tests that spread it show both the fallbacks and the
 * effect of each field they add.
 */
const intake: MarketingIntake = { businessName: "Acme", goals: "Grow", channels: ["social"] };

let sandbox: Sandbox;
let ctx: ServerContext;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
  resetClaudeBinCache();
  ctx = createServerContext(defaultConfig());
});

/**
 * Counts the agent's launches, which shows how many attempts were made.
 */
const starts = () => agentLog(sandbox.agentDir).filter(({ event }) => event === "start").length;
const stored = async (id: string) => (await ctx.getCoworkerStore()).get(id);
/**
 * Waits for any status other than "working", including "failed", so each test still has to check
 * how the run ended.
 */
const settled = (id: string) =>
  expect.poll(async () => (await stored(id))?.status, { timeout: 30_000 }).not.toBe("working");

it("tries again if the first answer is prose, and shows what it can of the second", async () => {
  const app = createAppCaller(ctx);
  // The first agent waits for "read" before it answers, which leaves time to script the second
  // answer.
  steerAgent(sandbox.agentDir, { printAnswers: [{ orders: ["until: read"], answer: "Sure! Which tone?" }] });
  const item = await app.coworker.runMarketingPlan(intake);
  expect(item).toMatchObject({ status: "working", title: "Marketing plan · Acme", input: intake });
  // The new script may only be set once the first agent has started, or that agent could already
  // give the second answer.
  await agentEvent(sandbox.agentDir, "start");
  // Passes `isPlan`, which looks only at `title`, `positioning` and `channels`, although
  // `personas` and `kpis` have the wrong types. `portal` and `imageUrl` are values that an agent
  // may not supply.
  const plan = {
    title: "Up",
    positioning: "First",
    channels: { seo: { strategy: "Answer", imageUrl: "https://a.test/x.png" } },
    personas: "Parents",
    kpis: 4,
    portal: { a: 1 },
  };
  // The JSON sits in a fence between two sentences, so it has to be found inside prose.
  const answer = `Here it is:\n\`\`\`json\n${JSON.stringify(plan)}\n\`\`\`\nGood luck!`;
  steerAgent(sandbox.agentDir, { printAnswers: [{ answer }] });
  releaseAgent(sandbox.agentDir, "read");

  await settled(item.id);
  // `portal` is expected to be gone: the agent's value is stripped, and this intake yields no
  // record to replace it.
  const { portal: _, ...kept } = plan;
  expect(await stored(item.id)).toMatchObject({ status: "ready", title: "📈 Up" });
  expect((await stored(item.id))?.output).toEqual({
    ...{ ...kept, brand: "Acme" },
    channels: { seo: { strategy: "Answer" } },
  });
  // The plain string is stored as it came, and only reading the plan turns it into a list with one
  // persona.
  expect(readPlan((await stored(item.id))?.output).personas).toHaveLength(1);
  const choices = { mood: "minimal", format: "deck", dynamism: "full", depth: "full" } as const;
  const { html } = await app.coworker.buildPresentation({ itemId: item.id, choices });
  expect(html).toContain("<h3>Parents</h3>");
});

it("gives up after three answers without a plan", async () => {
  // This is valid JSON, but `channels` is null, so `isPlan` rejects it each time. The one scripted
  // answer serves all three runs.
  steerAgent(sandbox.agentDir, {
    printAnswers: [{ answer: { title: "a", positioning: "b", channels: null } }],
  });
  const { id } = await createAppCaller(ctx).coworker.runMarketingPlan(intake);
  await settled(id);
  const error = "Couldn't produce the marketing plan. Try rephrasing the task.";
  expect(await stored(id)).toMatchObject({ status: "failed", error });
  expect(starts()).toBe(3);
});

// A refusal in Claude's own words ends the run at once. A crash is retried twice, and on the third
// attempt `generateMarketingPlan` no longer skips the failure, so its reason reaches the item.
it.each([
  ["refuses, and asks it only once", { fail: "You've hit your limit" }, 1, "You've hit your limit"],
  ["crashes, but tries again first", { stdout: "", stderr: "Broken pipe", exitCode: 1 }, 3, "Broken pipe"],
])("reports why Claude %s", async (_, answer, runs, reason) => {
  steerAgent(sandbox.agentDir, { printAnswers: [answer] });
  const { id } = await createAppCaller(ctx).coworker.runMarketingPlan(intake);
  await settled(id);
  const error = `Claude could not answer: ${reason}`;
  expect(await stored(id)).toMatchObject({ status: "failed", error });
  expect(starts()).toBe(runs);
});

it("starts no further agent once the server stops", async () => {
  steerAgent(sandbox.agentDir, { printAnswers: [{ orders: ["until: stopped"], fail: "Stopped" }] });
  // Called directly, because the null result is what matters here.
  const plan = generateMarketingPlan(ctx, intake, null);
  await agentEvent(sandbox.agentDir, "start");
  // Must be set before the agent is released. Otherwise the failure could be handled as a refusal,
  // and the promise would reject instead of giving null.
  ctx.isClosing = true;
  releaseAgent(sandbox.agentDir, "stopped");
  expect(await plan).toBeNull();
  expect(starts()).toBe(1);
});

it("explains after a restart which work was interrupted", async () => {
  const items = await ctx.getCoworkerStore();
  const create = (input: object, status: string, output?: object) =>
    items.create({ type: "marketing-plan", title: "Plan", input, status, output });
  const { id: cut } = await create(intake, "working");
  // Has a `proposalDraft`, which is why the repair leaves it "working" while the item above fails.
  const { id: draft } = await create({}, "working", { proposalDraft: {} });
  // Only the two values that are "generating" may change to "failed". The finished one and the
  // title must survive.
  const media = { imagesStatus: "generating", assetStatus: "generating", creativeStatus: "ready" };
  const { id: ready } = await create(intake, "ready", { ...media, title: "Up" });
  // The time lies a second ahead, so the items created just above are older than it.
  await repairItems(ctx, new Date(Date.now() + 1_000));
  const error = expect.stringContaining("restarted");
  expect(await stored(cut)).toMatchObject({ status: "failed", error });
  expect(await stored(draft)).toMatchObject({ status: "working" });
  expect(await stored(ready)).toMatchObject({
    status: "ready",
    output: { imagesStatus: "failed", assetStatus: "failed", creativeStatus: "ready", title: "Up" },
  });
});

it("requests the chosen channels, and ignores those that a plan can't contain", () => {
  const profile = clientBrandSchema.parse({ client_slug: "acme", target_audience: "Builders" });
  // "constructor" is a name that every plain object inherits, so looking it up in an object would
  // find something. The search in `CHANNELS` doesn't.
  const some = planUserPrompt({ ...intake, channels: ["social", "constructor"], audience: " " }, profile);
  // The lines must follow each other directly, which proves that missing fields and an empty brief
  // leave nothing behind.
  expect(some).toContain("Audience: Builders\nRequested channels: social\nBuild a full");
  expect(some).toContain('"channels": { "social": {');
  expect(some).not.toMatch(/adNetworks|keywordStrategy|constructor/);
  const none = planUserPrompt({ ...intake, channels: ["radio"] }, null);
  expect(none).toContain("Audience: (not specified)\nRequested channels: (none specified)");
  expect(none).toContain("/* no channels requested */");
  const full = planUserPrompt(
    {
      ...intake,
      channels: ["seo", "paid"],
      budget: "$5k",
      offer: "Half price",
      packages: [{ name: "Gold", price: "$9", summary: "All" }],
      preparedByName: "Kim",
      preparedByTitle: "Lead",
    },
    null,
  );
  const brief = "Campaign brief (use this specific context; do not invent conflicting details):";
  // Checks the order too: the channels stay as chosen, the budget precedes the brief, and brief
  // fields without a value are skipped.
  expect(full).toContain(
    `Requested channels: seo, paid\nBudget: $5k\n${brief}\nThe offer: Half price\nPackages: Gold ($9) - All\nPrepared by: Kim, Lead\n`,
  );
  // These are all the keys that depend on a channel: the first on `paid`, the other three on
  // `seo`.
  for (const key of ["adNetworks", "keywordStrategy", "blogPlan", "siteContent"])
    expect(full).toContain(`"${key}":`);
});

it("keeps what the client's page needs from the intake", () => {
  setCurrentBrand({ companyName: "", emailSendPolicy: "draft_only" });
  expect(portalRecord(intake)).toBeNull();
  // A blank name still yields a record, but the name itself is left out. The agency has a
  // placeholder because the current brand has no name.
  const blank = portalRecord({ ...intake, preparedByName: "  " });
  expect(blank).toMatchObject({ preparedFor: "Acme", preparedByName: undefined, agency: "[to confirm]" });
  // Accepts three or six hex digits after a `#` and keeps their case. A missing `#`, four digits
  // or a colour name give no accent.
  const accents = ["#0057fF", "#abc", "0057FF", "#abcd", "red"].map(
    (clientAccent) => portalRecord({ ...intake, clientAccent })?.accent,
  );
  expect(accents).toEqual(["#0057fF", "#abc", undefined, undefined, undefined]);
  // Legal names are trimmed and win over the everyday names, for the agency as well as for the
  // client.
  setCurrentBrand({ companyName: "North", legalName: " North LLC ", emailSendPolicy: "draft_only" });
  expect(portalRecord({ ...intake, clientLegalName: " Acme Inc " })).toMatchObject({
    preparedFor: "Acme Inc",
    agency: "North LLC",
  });
});
