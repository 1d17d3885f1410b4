/*
 * Handles the requests of the ads feature: signing in, auditing, reviewing, planning and building,
 * and turning a finished review into a team plan or an email draft. Long work goes through tracked
 * runs: the audit waits for its result, while review, setup and build return the ids of a started
 * run. Later steps take an item id and read the stored output of the earlier run, so a build
 * depends on a finished plan. `builds` is the one piece of shared state, and it keeps a plan from
 * being built twice at once.
 */
import { dayText, isValidRange } from "../../../common/ads/ranges.js";
import { readReview } from "../../../common/ads/review.js";
import { readSetupPlan } from "../../../common/ads/setup-plan.js";
import { isObject } from "../../../common/json.js";
import { errorMessage, logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { CoworkContext } from "../context.js";
import { awaitTrackedRun, startTrackedRun } from "../items/tracked-run.js";
import { extendLinks } from "../items/went-out.js";
import { auditConversions, describeAudit } from "./accounts/audit.js";
import { fetchConversionActions } from "./accounts/conversions.js";
import { runAdsBuild } from "./build/run-build.js";
import { runAdsSetup } from "./build/run-setup.js";
import type { AdsSetupInput } from "./build/setup-prompt.js";
import { signInUrl } from "./pages.js";
import { buildAdsTeamPlan, buildReport, buildReviewEmail } from "./review/review-texts.js";
import { noRange, runAdsReview } from "./review/run-review.js";
import { openSignInWindow } from "./sign-in-window.js";

type Context = Pick<CoworkContext, "getCoworkerStore" | "isClosing">;

interface Account {
  accountId: string;
  accountName: string;
  authUser: number;
}

export interface Started {
  jobId: string;
  itemId: string;
}

/**
 * Reports that the window was opened, not that the user has signed in.
 */
export async function signIn(): Promise<{ opened: true }> {
  try {
    await openSignInWindow(signInUrl());
  } catch (error) {
    throw failure(error, "Could not open the Google sign-in page.");
  }
  return { opened: true };
}

/**
 * The fallback text is used when the error yields an empty message.
 */
const failure = (error: unknown, otherwise: string) =>
  new RpcError("INTERNAL_SERVER_ERROR", errorMessage(error) || otherwise);

/**
 * Audits an account's conversion actions and returns the findings. This takes minutes, so the result is also stored on
 * an item.
 */
export async function auditAccount(ctx: Context, request: Account) {
  const { accountId, accountName, authUser } = request;
  const { itemId, result } = await awaitTrackedRun(ctx, {
    type: "ads-plan",
    title: `${accountName.trim() || accountId} · Conversion audit`,
    input: { accountId, authUser },
    request,
    work: () => findFalseFigures(accountId, authUser),
  });
  return { ...result, itemId };
}

/**
 * Reading can fail in two ways, by throwing or by returning an `error`. Both end as a thrown
 * error, so the audit never runs on a table that couldn't be read.
 */
async function findFalseFigures(accountId: string, authUser: number) {
  const read = await fetchConversionActions(accountId, authUser).catch((error: unknown) => {
    throw failure(error, "Could not read the conversion actions table.");
  });
  const { actions, dateRange, error } = read;
  if (error !== undefined) throw new Error(error);
  const findings = auditConversions(actions);
  return { dateRange, actions, findings, summary: describeAudit(findings) };
}

type ReviewRequest = Account & { start: string; end: string; focus?: string | undefined };

export function startReview(ctx: Context, request: ReviewRequest): Promise<Started> {
  const { accountId, accountName, authUser, start, end, focus } = request;
  const range = { start, end };
  // Checked before the run starts, so an invalid range is refused at once and no run is started
  // for it.
  if (!isValidRange(range)) throw new RpcError("BAD_REQUEST", noRange(range));
  const name = accountName.trim() || accountId;
  return startTrackedRun(ctx, {
    type: "ads",
    title: `Google Ads · ${name} · ${start} to ${end}`,
    input: { kind: "ads-review", accountId, authUser, start, end },
    request,
    async work(report) {
      // Taken when the work begins, not when it was requested, in case the run had to wait past
      // midnight.
      const today = dayText(new Date());
      const review = await runAdsReview({ accountId, authUser, range, focus }, today, report, name);
      // Fields of the report replace fields of the review that have the same name.
      return { ...review, ...buildReport(review) };
    },
  });
}

export function startSetup(ctx: Context, request: AdsSetupInput & Account): Promise<Started> {
  // The name is display text for the title and progress lines, so it is kept out of the input from
  // which the prompt is built.
  const { accountName, ...input } = request;
  const { accountId, authUser } = input;
  const name = accountName.trim() || accountId;
  return startTrackedRun(ctx, {
    type: "ads",
    title: `Google Ads build · ${name}`,
    input: { kind: "ads-setup", accountId, authUser },
    request,
    work: (report) => runAdsSetup(input, report, name),
  });
}

/**
 * The waiting and running builds, by plan. A second request for the same plan, even from another window, gets the same
 * build.
 */
const builds = new Map<string, Promise<Started>>();

/**
 * The promise is stored before anything is awaited, so two requests in quick succession can't both
 * find the map empty. The entry is removed when the start fails, or else when the work ends; after
 * that, the same plan can be built again.
 */
export async function startBuild(ctx: Context, { itemId }: { itemId: string }): Promise<Started> {
  const underWay = builds.get(itemId);
  if (underWay) return underWay;
  const starting = beginBuild(ctx, itemId);
  builds.set(itemId, starting);
  // Lets the user retry after a refused or failed start. This handler is separate from the
  // returned promise, so the caller still sees the rejection.
  starting.catch(() => builds.delete(itemId));
  return starting;
}

/**
 * Checks everything that can be checked without a browser first: a finished plan, an account and
 * at least one campaign. The stored plan is parsed again with `readSetupPlan` rather than used as
 * it was saved.
 */
async function beginBuild(ctx: Context, fromPlan: string): Promise<Started> {
  const item = await finishedItem(ctx, fromPlan, "That plan has not finished.");
  const plan = readSetupPlan(item.output);
  const { accountId, campaigns } = plan;
  if (!accountId) {
    throw new RpcError(
      "BAD_REQUEST",
      "That plan does not record which account it was made for, so it cannot be built.",
    );
  }
  if (campaigns.length === 0) {
    throw new RpcError("BAD_REQUEST", "That plan proposes no campaigns to build.");
  }
  const accountName = plan.accountName.trim();
  // Reuses the Google account with which the plan was made. Other kinds of items fall back to the
  // first account.
  const { authUser = 0 } = item.kind === "tracked-run" ? item.input : {};
  const started = await startTrackedRun(ctx, {
    type: "ads",
    title: `${accountName || accountId} · Google Ads built (paused)`,
    input: { kind: "ads-build", accountId, authUser, fromPlan },
    // Don't let the user repeat a failed build directly, because its campaigns might then exist twice. They can start
    // it again from its plan.
    request: null,
    // The entry in `builds` has to last until the work ends, not just until it starts, and
    // `finally` removes it after success and failure alike.
    work: (report) =>
      runAdsBuild({ accountId, authUser, plan: { accountName, campaigns } }, report).finally(() =>
        builds.delete(fromPlan),
      ),
    // A build that went wrong can return normally with a `problem`, because its list of campaigns
    // must not be lost. This reports such a result as an error all the same.
    errorOf: ({ problem }) => problem,
  });
  // Record on the plan that its build was started, because the build's own item may be archived. If that fails, let the
  // build continue, otherwise the user would start it again.
  await extendLinks(ctx, fromPlan, () => ({ buildStartedAt: new Date().toISOString() })).catch((error) =>
    logFailure("ads", `could not note the build on plan ${fromPlan}`, error),
  );
  return started;
}

/**
 * Returns an item whose output can be used. An unknown id, an output that isn't an object and a
 * failed run all get the caller's `refusal` as a bad request.
 */
async function finishedItem(ctx: Context, itemId: string, refusal: string) {
  const item = await (await ctx.getCoworkerStore()).get(itemId);
  // Refuse a failed run even if it has output, because that may be incomplete.
  if (!item || !isObject(item.output) || item.status === "failed") throw new RpcError("BAD_REQUEST", refusal);
  return item;
}

const REVIEW_UNFINISHED = "That review has not finished.";

export async function adsTeamPlan(ctx: Context, { itemId }: { itemId: string }) {
  return buildAdsTeamPlan(readReview((await finishedItem(ctx, itemId, REVIEW_UNFINISHED)).output));
}

type MailContext = Context & Pick<CoworkContext, "mailDrafts" | "config">;

export async function draftEmail(
  ctx: MailContext,
  { itemId, to }: { itemId: string; to: string },
): Promise<{ draftId: string }> {
  const review = readReview((await finishedItem(ctx, itemId, REVIEW_UNFINISHED)).output);
  // Without a configured sign-off, the email gets an empty one.
  const mail = buildReviewEmail(review, ctx.config.email?.signOff ?? "");
  const saved = await ctx.mailDrafts.saveGmailDraft({ to, ...mail });
  // A failed save comes back as a value, not as an exception, so it has to be checked before the
  // id is used.
  if (!saved.ok) throw new RpcError("INTERNAL_SERVER_ERROR", saved.error || "Couldn't save the draft.");
  return { draftId: saved.id };
}
