import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import {
  ACME,
  adsAnswers,
  buildAnswer,
  installAdsBrowser,
  planAnswer,
  reviewAnswer,
  ZETA,
} from "../../../test/bench/google-ads.js";
import {
  agentEvent,
  agentLog,
  answerTool,
  openSandbox,
  releaseAgent,
  type Sandbox,
  steerAgent,
} from "../../../test/bench/index.js";
import { resetClaudeBinCache } from "../../agents/agent/agent-binary.js";
import { BROWSER_DEVTOOLS_PACKAGE } from "../../agents/agent/browser-devtools.js";
import { npxCommand } from "../../agents/agent/mcp-entries.js";
import { createAppCaller } from "../../api/app-router.js";
import type { ServerContext } from "../../api/context.js";
import { createServerContext } from "../../boot/create-server-context.js";

let sandbox: Sandbox;
let ctx: ServerContext;
let ads: ReturnType<typeof createAppCaller>["ads"];
// Each test gets its own sandbox and server context, so cached lists and items don't carry over.
// The reset belongs here because the agent's program is in the sandbox too.
beforeEach(() => {
  sandbox = openSandbox({ apply: true, standIns: ["npx", "google-chrome"] });
  resetClaudeBinCache();
  ctx = createServerContext(defaultConfig());
  ads = createAppCaller(ctx).ads;
});

const starts = () => agentLog(sandbox.agentDir).filter(({ event }) => event === "start");
const itemOf = async (id: string) => (await ctx.getCoworkerStore()).get(id);
/**
 * Waits until the item is no longer "working", and returns it whether it is done or failed, so
 * callers must check the status themselves. An item that doesn't exist ends the wait at once, with
 * undefined.
 */
const ended = async (id: string) => {
  await expect.poll(async () => (await itemOf(id))?.status, { timeout: 30_000 }).not.toBe("working");
  return itemOf(id);
};

it("names the program that is missing on this machine, and starts no agent", async () => {
  vi.stubEnv("PLENARA_BROWSER", join(sandbox.home, "no-chrome"));
  const noChrome = "Google Ads needs Google Chrome on this computer.";
  // A list reports the failure inside its reply, because the cache turns errors into state.
  // Signing in has no list to fall back on and rejects.
  expect(await ads.accounts()).toMatchObject({ accounts: [], readAt: "", signedOut: false, error: noChrome });
  await expect(ads.signIn()).rejects.toThrow(noChrome);
  // Chrome must be found again, or the calls below couldn't get as far as npx.
  vi.unstubAllEnvs();

  answerTool(sandbox, { tool: "npx", stderr: "npm error\nnpm error network is down\n", exit: 1 });
  const { error } = await ads.identities();
  // The pattern leaves the version open. Without the `s` flag, it also requires npx's output to be
  // condensed to one line.
  expect(error).toMatch(
    /^Google Ads needs chrome-devtools-mcp@\S+, which npx could not start: .*network is down\.$/,
  );
  await expect(ads.auditConversions({ accountId: ACME.accountId })).rejects.toThrow("network is down");
  const items = await (await ctx.getCoworkerStore()).list();
  // The audit leaves a failed item even though its call rejects. Reading the lists and signing in
  // leave none.
  expect([starts(), items.map(({ status }) => status)]).toEqual([[], ["failed"]]);
});

it("gives the agent nothing but a browser of its own", async () => {
  installAdsBrowser(sandbox);
  steerAgent(sandbox.agentDir, { printAnswers: [adsAnswers.otherAccounts] });
  // Both calls use the same cache file, so they must share one read. That is why the replies are
  // equal, including `readAt`, and why the log has a single start.
  const [one, other] = await Promise.all([
    ads.accounts({ authUser: 1 }),
    ads.accounts({ authUser: 1, refresh: true }),
  ]);
  expect(one).toMatchObject({ accounts: [{ id: ZETA.accountId, name: "Zeta" }], cached: false, authUser: 1 });
  expect(other).toEqual(one);
  // The third call is answered from the file that the shared read wrote, so only `cached` differs.
  expect(await ads.accounts({ authUser: 1 })).toEqual({ ...one, cached: true });
  const [start, ...more] = starts();
  expect(more).toEqual([]);

  const args = Array.isArray(start?.args) ? start.args.map(String) : [];
  const after = (flag: string) => args[args.indexOf(flag) + 1];
  // With `--strict-mcp-config`, the agent uses only the servers from the file in `--mcp-config`
  // and ignores those in the user's own settings.
  expect([after("--tools"), args.includes("--strict-mcp-config")]).toEqual(["", true]);
  // The exact count makes this fail when a tool is allowed or removed, so such a change has to be
  // made here too.
  expect(after("--allowedTools")?.split(",")).toHaveLength(18);
  expect(start?.cwd).toBe(join(sandbox.dataDir, "reading-room"));
  const config: unknown = JSON.parse(readFileSync(after("--mcp-config") ?? "", "utf8"));
  // Compares the whole configuration, so an additional server or argument fails the test.
  expect(config).toEqual({
    mcpServers: {
      "chrome-devtools": {
        ...npxCommand([
          BROWSER_DEVTOOLS_PACKAGE,
          `--userDataDir=${sandbox.home}/.cache/chrome-devtools-mcp/google-ads`,
          `--executablePath=${sandbox.binDir}/google-chrome`,
          "--no-file-navigations",
        ]),
        alwaysLoad: true,
      },
    },
  });
  // The file name carries the position of the Google account, so that accounts of different users
  // don't overwrite each other. Position 0 uses "accounts.json".
  expect(readFileSync(join(sandbox.dataDir, "ads/accounts-1.json"), "utf8")).toContain(ZETA.accountId);
  await expect(ads.accounts({ authUser: 10 })).rejects.toMatchObject({ code: "BAD_REQUEST" });
});

it("keeps the last good list, and explains why it couldn't be updated", async () => {
  steerAgent(sandbox.agentDir, { printAnswers: [adsAnswers.identities] });
  const { identities, readAt } = await ads.identities();
  expect(identities.map(({ email }) => email)).toEqual(["ana@agency.example", "bo@agency.example"]);
  steerAgent(sandbox.agentDir, { printAnswers: [{ answer: { lines: [], signedOut: true } }] });
  const reply = await ads.identities({ refresh: true });
  // The failed refresh returns the entries and the `readAt` of the first read. `signedOut` is
  // derived from the text of the error.
  expect(reply).toMatchObject({ identities, readAt, cached: true, signedOut: true });
  expect(reply.error).toMatch(/^No Google account is signed in/);
});

it.each([
  ["the browser's own, without a connection", ["This site can't be reached", "ERR_CONNECTION_REFUSED"]],
  ["the sign-in page of a network", ["Airport Wi-Fi", "Sign in to go on"]],
])("doesn't mistake another page for an empty list: %s", async (_, lines) => {
  steerAgent(sandbox.agentDir, { printAnswers: [{ answer: { lines } }] });
  // "Sign in to go on" must not set `signedOut`, because it is the network that asks, not Google.
  const expected = { signedOut: false, error: expect.stringMatching(/^Could not read the Google /) };
  expect(await ads.identities({ refresh: true })).toMatchObject(expected);
  expect(await ads.accounts({ authUser: 3, refresh: true })).toMatchObject({ accounts: [], ...expected });
});

it("audits an account of the second Google account, and keeps the findings", async () => {
  steerAgent(sandbox.agentDir, { printAnswers: [adsAnswers.conversions] });
  const { itemId, findings, summary } = await ads.auditConversions({
    accountId: ZETA.accountId,
    authUser: 1,
  });
  // Compares the complete list, so it also proves that the other checks stay silent and that the
  // high finding comes before the medium one.
  expect(findings.map(({ rule }) => rule)).toEqual(["double-counted-outcome", "step-dominates-reporting"]);
  expect(await itemOf(itemId)).toMatchObject({
    type: "ads-plan",
    title: `${ZETA.accountId} · Conversion audit`,
    status: "done",
    output: { dateRange: "Last 30 days", summary },
  });
  // The log includes the prompt, and so the address that the agent was told to open. Positions
  // count from 0, so `authuser=1` is the second Google account.
  expect(JSON.stringify(agentLog(sandbox.agentDir))).toContain("__c=2345678901&authuser=1");
});

const range = { start: "2026-05-01", end: "2026-05-14" };

it("reviews only the account that was asked for", async () => {
  steerAgent(sandbox.agentDir, { printAnswers: [adsAnswers.review] });
  // Start and end are swapped here, so the range runs backwards and is refused before there is a
  // job.
  await expect(ads.startReview({ ...ACME, start: range.end, end: range.start })).rejects.toThrow(
    "is not a date range.",
  );
  const { itemId, jobId } = await ads.startReview({ ...ACME, ...range });
  // This must come before the wait below, while the review is still running.
  await expect(ads.draftEmail({ itemId, to: "a@b.example" })).rejects.toThrow(
    "That review has not finished.",
  );
  // The campaign's name contains "|", which has to be escaped or it would split the table's cells.
  // The ratio is $4,938.00 / $1,234.50 = 4.00.
  expect(await ended(itemId)).toMatchObject({
    title: "Google Ads · Acme Beds · 2026-05-01 to 2026-05-14",
    status: "done",
    output: { body: expect.stringContaining("| Search \\| Brand \\| US | $1,234.50 | $4,938.00 | 4.00x |") },
  });
  expect(await ads.review({ jobId })).toMatchObject({ status: "done" });
  const saved: unknown[] = [];
  // Captures the draft instead of saving it to Gmail.
  ctx.mailDrafts.saveGmailDraft = async (draft) => {
    saved.push(draft);
    return { ok: true, id: "d1" };
  };
  ctx.config.email = { provider: "gmail", signOff: "Ana" };
  expect(await ads.draftEmail({ itemId, to: "a@b.example" })).toEqual({ draftId: "d1" });
  // The `s` flag lets the pattern run across lines, from the figure in the text to the sign-off at
  // the very end.
  expect(saved).toMatchObject([{ to: "a@b.example", body: expect.stringMatching(/2\.66x.*\n\nAna$/s) }]);

  // The agent reports evidence from another account than the one requested. The error must name
  // both, and the review's output must not be kept.
  const evidence = { ...reviewAnswer.evidence, accountId: "999-999-9999" };
  steerAgent(sandbox.agentDir, { printAnswers: [{ answer: { ...reviewAnswer, evidence } }] });
  const wrong = await ended((await ads.startReview({ ...ACME, ...range })).itemId);
  expect(wrong).toMatchObject({
    status: "failed",
    error: expect.stringMatching(/999-999-9999.*123-456-7890/),
  });
  expect(wrong?.output).toBeUndefined();
});

/** Creates a finished plan for Zeta. */
async function makePlan(): Promise<string> {
  // This sets the agent's answers, so tests must set their own after calling `makePlan`.
  steerAgent(sandbox.agentDir, { printAnswers: [adsAnswers.plan] });
  const { itemId } = await ads.startSetup({ ...ZETA, authUser: 1, brief: "Adjustable beds" });
  expect(await ended(itemId)).toMatchObject({ status: "done", output: { ...ZETA, existing: [] } });
  return itemId;
}

it("builds a plan only once if asked twice, and meanwhile lets other jobs wait and returns cached lists", async () => {
  // Fills the cache, which the calls during the build depend on.
  steerAgent(sandbox.agentDir, { printAnswers: [adsAnswers.accounts] });
  const { accounts } = await ads.accounts();
  const plan = await makePlan();
  // Must be read before the build starts, because it takes the latest prompt in the log.
  const prompt = String(agentLog(sandbox.agentDir).findLast(({ event }) => event === "print")?.prompt);
  expect(prompt).toContain("<references/house-method.md>\n# House method for Google Ads");

  // The order holds the build's agent until `releaseAgent` is called with "built". The second
  // answer is for the review that waits behind it.
  const answers = [{ ...adsAnswers.build, orders: ["until: built"] }, adsAnswers.review];
  steerAgent(sandbox.agentDir, { printAnswers: answers });
  const [first, second] = await Promise.all([
    ads.startBuild({ itemId: plan }),
    ads.startBuild({ itemId: plan }),
  ]);
  expect(second).toEqual(first);
  // From here on the agent is known to be holding, so everything up to the release happens during
  // the build.
  await agentEvent(sandbox.agentDir, "order", ({ verb }) => verb === "until");
  expect(await ads.startBuild({ itemId: plan })).toEqual(first);
  const { links } = (await (await ctx.getCoworkerStore()).get(plan)) ?? {};
  expect(links?.buildStartedAt).toEqual(expect.any(String));

  // A review is accepted during the build and waits for its turn, whereas signing in is refused.
  const review = await ads.startReview({ ...ACME, ...range });
  const progress = async () => (await ads.review({ jobId: review.jobId })).progress;
  await expect.poll(progress).toEqual([expect.stringContaining("busy with the build in Zeta")]);
  expect(await ads.accounts()).toMatchObject({ accounts, cached: true });
  // A refresh needs the browser, so it gives up and returns the cached accounts with the reason.
  const asked = await ads.accounts({ refresh: true });
  expect(asked).toMatchObject({
    accounts,
    signedOut: false,
    error: expect.stringContaining("busy with the build"),
  });
  await expect(ads.signIn()).rejects.toThrow("Google Ads is busy with the build in Zeta.");

  releaseAgent(sandbox.agentDir, "built");
  expect(await ended(first.itemId)).toMatchObject({
    title: "Zeta · Google Ads built (paused)",
    status: "done",
    input: { fromPlan: plan, authUser: 1 },
    output: { built: [{ campaignId: "20100000001" }, { campaignId: "20100000002" }] },
  });
  expect(await ended(review.itemId)).toMatchObject({ status: "done" });
  const log = agentLog(sandbox.agentDir).filter(({ event }) => event === "start" || event === "exit");
  // Proves that no two agents overlapped. One after the other, they log the pids 1, 1, 2, 2, which
  // is what doubling each start gives. If they overlapped, the log would be 1, 2, 1, 2.
  expect(log.map(({ pid }) => pid)).toEqual(
    log.flatMap(({ event, pid }) => (event === "start" ? [pid, pid] : [])),
  );
});

it("keeps the campaigns that an agent created in the wrong account", async () => {
  const plan = await makePlan();
  const evidence = { ...buildAnswer.evidence, accountId: ACME.accountId };
  steerAgent(sandbox.agentDir, { printAnswers: [{ answer: { ...buildAnswer, evidence } }] });
  // Unlike a review of the wrong account, a failed build keeps its output, because the campaigns
  // exist and somebody has to find them.
  expect(await ended((await ads.startBuild({ itemId: plan })).itemId)).toMatchObject({
    status: "failed",
    error: expect.stringContaining(`Look for new paused ones in account ${ACME.accountId} before`),
    output: { built: [{ name: "Shopping | Beds" }, { name: "Search | Adjustable" }] },
  });
});

it("reports that nothing was created if no agent could start", async () => {
  const plan = await makePlan();
  // The plan needs a working agent, so the program is removed only after it. The reset makes the
  // server look for the program again.
  rmSync(join(sandbox.binDir, "claude"));
  resetClaudeBinCache();
  expect(await ended((await ads.startBuild({ itemId: plan })).itemId)).toMatchObject({
    status: "failed",
    error: expect.stringMatching(
      /^Claude could not answer: It could not be started: .*\. Nothing was created\.$/,
    ),
  });
});

it("refuses to build an unfinished or incomplete plan", async () => {
  const items = await ctx.getCoworkerStore();
  const { id } = await items.create({ type: "ads", title: "Plan", input: {} });
  // A function, so that each expectation makes a new call after the item has changed.
  const refusal = () => ads.startBuild({ itemId: id });
  await expect(refusal()).rejects.toThrow("That plan has not finished.");
  // Each update gets past the previous refusal and runs into the next: first there is no output,
  // then no account, then an account without campaigns.
  await items.update(id, { output: { campaigns: planAnswer.campaigns } });
  await expect(refusal()).rejects.toThrow("does not record which account");
  await items.update(id, { output: { ...ZETA, campaigns: [] } });
  await expect(refusal()).rejects.toThrow("proposes no campaigns");
});
