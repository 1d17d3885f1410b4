/*
 * Runs one review from the checked date range to the finished result. The agent in the browser
 * returns its answer and the evidence separately: names, ids and figures are taken from the
 * evidence, and the answer adds the judgement. Each failed check throws, so there is no partial
 * result.
 */
import { blendedRoas, checkAccountEvidence, withoutTotals } from "../../../../common/ads/evidence.js";
import { isValidRange, resolveWindows } from "../../../../common/ads/ranges.js";
import { type AdsReviewResult, readJudgement } from "../../../../common/ads/review.js";
import { browserJob } from "../browser-lock.js";
import { askInBrowser } from "../browser-run.js";
import { type AdsReviewInput, buildAdsReviewRun } from "./review-prompt.js";

export const noRange = ({ start, end }: { start: string; end: string }) =>
  `${start} to ${end} is not a date range.`;

/**
 * A full sentence, because it is put after the reason for a failure.
 */
export const CHECK_AND_REPEAT = "Check that Google Ads is open and signed in, then run it again.";

/** Reviews an account's campaigns. Throws an error for the user if that fails. */
export async function runAdsReview(
  input: AdsReviewInput,
  today: string,
  report: (line: string) => void,
  name = input.accountId,
): Promise<AdsReviewResult> {
  const { accountId, range } = input;
  // Checked before the browser is asked for, so a wrong range fails at once.
  if (!isValidRange(range)) throw new Error(noRange(range));
  const begins = `Reading account ${accountId} for ${range.start} to ${range.end}…`;
  const use = browserJob(`the review of ${name}`, begins, report);
  const { answer, evidence: given } = await askInBrowser(use, buildAdsReviewRun(input, today));
  const check = checkAccountEvidence(given, accountId);
  if (!check.ok) throw new Error(`${check.reason} ${CHECK_AND_REPEAT}`);
  const { evidence } = check;
  // The result, the judgement and the blended ROAS all use this same list, so their figures agree.
  const campaigns = withoutTotals(evidence.campaigns);
  const windows = resolveWindows(range, today);
  // `blended` and `lagWarning` come after the spread judgement, so the computed values win over
  // any of the same name in it.
  return {
    accountId: evidence.accountId,
    accountName: evidence.accountName,
    windows,
    campaigns,
    ...readJudgement(answer, campaigns),
    blended: blendedRoas(campaigns),
    lagWarning: windows.lagWarning,
  };
}
