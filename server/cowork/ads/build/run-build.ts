import {
  type AdsBuildResult,
  type BuiltCampaign,
  isPaused,
  mayHaveCreated,
  readBuildResult,
} from "../../../../common/ads/build-result.js";
import { isTypedCustomerId } from "../../../../common/ads/customer-id.js";
import { checkAccount } from "../../../../common/ads/evidence.js";
import { stripLeadingOrdinal } from "../../../../common/ads/steps.js";
import { withPeriod } from "../../../../common/with-period.js";
import { errorMessage } from "../../../lib/log.js";
import { browserJob } from "../browser-lock.js";
import { type AdsAnswer, workInBrowser } from "../browser-run.js";
import { CHECK_AND_REPEAT } from "../review/run-review.js";
import { type AdsBuildInput, buildBuildRun } from "./build-prompt.js";

const LONGEST_WORDS = 2_000;
const NOTHING_CREATED = "Nothing was created.";

/**
 * Creates the campaigns of a plan. If something went wrong, `problem` describes it, and the result still lists the
 * campaigns that the agent reported, because there may be no other trace of them. Throws if the plan is empty or the
 * browser can't be used.
 */
export async function runAdsBuild(
  input: AdsBuildInput,
  report: (line: string) => void,
): Promise<AdsBuildResult> {
  const { accountId, plan } = input;
  const count = plan.campaigns.length;
  if (count === 0) throw new Error("There is nothing in the plan to build.");
  const begins = `Building ${count} campaign(s) in ${accountId}, paused…`;
  const use = browserJob(`the build in ${plan.accountName || accountId}`, begins, report);
  const given = await workInBrowser(use, buildBuildRun(input)).catch((error: unknown) => {
    throw new Error(`${errorMessage(error)} ${NOTHING_CREATED}`);
  });
  return buildResultOf(given, accountId);
}

export function buildResultOf(given: AdsAnswer, askedId: string): AdsBuildResult {
  const { answer, evidence, hasStarted, words, failure } = given;
  const result = readBuildResult({ ...answer, problem: undefined });
  const { built } = result;
  const check = checkAccount(evidence, askedId);
  if (check.ok) {
    const { accountId, accountName } = check.evidence;
    return { ...result, accountId, accountName, remaining: withEnableStep(result.remaining, built) };
  }
  const isUntouched = !hasStarted || (answer?.evidence === null && built.length === 0);
  const readId = evidence?.accountId ?? "";
  const accountId = isTypedCustomerId(readId) ? readId : askedId;
  const untouched = failure === undefined ? `${NOTHING_CREATED} ${CHECK_AND_REPEAT}` : NOTHING_CREATED;
  const then = isUntouched ? untouched : mayHaveCreated(accountId);
  return {
    ...result,
    accountId,
    accountName: evidence?.accountName ?? "",
    // Don't ask the user to enable campaigns if we can't prove that they are in the right account.
    remaining: built.filter((campaign) => !isPaused(campaign)).map(pauseStep),
    notes: answer || failure !== undefined || !words ? result.notes : [words.slice(0, LONGEST_WORDS)],
    problem: `${withPeriod(failure ?? check.reason)} ${then}`,
  };
}

const pauseStep = ({ name }: BuiltCampaign) => `Pause ${name} in the Ads UI now. It is not paused.`;

/**
 * Completes the user's next steps: they begin with pausing what is spending money, and end with enabling the paused
 * campaigns, unless a step already mentions that.
 */
export function withEnableStep(remaining: readonly string[], built: readonly BuiltCampaign[]): string[] {
  const steps = remaining.map(stripLeadingOrdinal).filter(Boolean);
  const paused = built.filter(isPaused);
  const spending = built.filter((campaign) => !isPaused(campaign)).map(pauseStep);
  if (paused.length === 0 || steps.some((step) => /\benabl/i.test(step))) return [...spending, ...steps];
  const names = paused.map(({ name }) => `"${name}"`).join(", ");
  const enable = `Enable ${names} in the Ads UI when you are satisfied with it.`;
  const allPaused =
    spending.length === 0 ? " Everything above was created Paused and is spending nothing until you do." : "";
  return [...spending, ...steps, enable + allPaused];
}
