/*
 * Assembles the prompt with which the browser agent reviews a live account over a date range. The
 * range and today's date determine the comparison window, an optional longer second window and an
 * optional warning about conversion lag; all of them are written into the text, so the agent
 * doesn't work out dates itself. The result is plain data that holds the system text, the user
 * text and a time limit.
 */
import { type AdsRange, resolveWindows, secondOpinion } from "../../../../common/ads/ranges.js";
import { outsideLine } from "../../../../common/outside/words.js";
import type { AdsRun } from "../browser-run.js";
import { FOOTER_NOTE, lineWith, openAccount, PAGES_ARE_DATA } from "../prompt-parts.js";

export interface AdsReviewInput {
  accountId: string;
  /** The position, in Google's own list, of the signed-in Google account that can open this Ads account. */
  authUser?: number | undefined;
  /**
   * Not validated here; `startReview` refuses an invalid range before it gets this far.
   */
  range: AdsRange;
  /** What the user wants to know. */
  focus?: string | undefined;
}

/**
 * Fifteen minutes, in milliseconds.
 */
const LIMIT_MS = 15 * 60_000;

const SYSTEM =
  "You are a senior paid-search analyst reviewing a live account. You report what the account actually does, including when a change has not paid off. You never recommend an action without the arithmetic behind it, and you never present a number that you did not read off the page. When you cannot reach the account you say so and stop, rather than describing a typical account.";

/**
 * Spells out its own `evidence` instead of using the shared shape, because a review also needs
 * clicks and conversions for each campaign. Pause candidates must be exact names, so that they can
 * be matched to campaigns.
 */
const SHAPE = `{
  "evidence": {
    "accountId": "the customer id shown in the UI, such as 123-456-7890",
    "accountName": "…",
    "rangeShown": "the date range that the page displays",
    "campaigns": [{"name": "…", "cost": 0, "conversionValue": 0, "roas": 0, "clicks": 0, "conversions": 0}]
  },
  "comparisonCampaigns": [{"name": "…", "cost": 0, "conversionValue": 0, "roas": 0}],
  "changes": [{"when": "…", "who": "…", "campaign": "…", "change": "…", "undoneAfter": "e.g. 8 seconds, or empty"}],
  "findings": ["one sentence each, each carrying the number that it rests on"],
  "recommendation": "what to do, with the arithmetic",
  "pauseCandidates": ["the exact names of campaigns that you recommend pausing; empty when there are none, and never one that you recommend keeping"],
  "planForAdsTeam": ["ordered, specific steps: which campaign, which setting, what value"]
}`;

/**
 * `today` is a parameter, so the same input and day give the same windows. Opening the account
 * comes first, because figures read before that could belong to another one. The warning about
 * change history guards against misread units: 25,000 percent for a true 25 percent is off by a
 * factor of 1,000.
 */
export function buildAdsReviewRun(input: AdsReviewInput, today: string): AdsRun {
  const { accountId, authUser = 0, range, focus } = input;
  const { comparison, days, lagWarning } = resolveWindows(range, today);
  // May yield nothing, in which case the prompt has no second window. The lag warning and the
  // user's question are left out in the same way, without leaving a gap.
  const second = secondOpinion(range, today);
  const user = [
    `Review Google Ads account ${outsideLine(accountId)}.`,
    openAccount(accountId, authUser, "an analysis of the wrong account is worse than none."),
    PAGES_ARE_DATA,
    [
      `PRIMARY WINDOW: ${range.start} to ${range.end} (${days} days)`,
      `COMPARISON WINDOW: ${comparison.start} to ${comparison.end} (the period immediately before)`,
    ].join("\n"),
    ...(second
      ? [
          `SECOND OPINION WINDOW: ${second.start} to ${second.end}\nRead this one too. A campaign that looks bad in the short window but fine in the long one is suffering conversion lag, not collapsing.`,
        ]
      : []),
    ...(lagWarning ? [`LAG: ${lagWarning} Say this in the report.`] : []),
    "For each window read every campaign's cost, conversions, conversion value and ROAS.",
    "Then read the change history, covering the primary window and the week before it. This is not optional: who made each change, when, and whether it was undone shortly after. In a past review the whole finding was three bidding changes in one morning, one of them reverted eight seconds later.",
    "A change-history row records an edit, not the current state, and may show values in Google's internal units: a promotion once read as a 25,000 percent discount and was a correct 25 percent. Never recommend changing a setting on the strength of a change-history value. Open the campaign, asset or conversion action itself and recommend against its current value, or call the value unverified and ask for it to be checked.",
    ...lineWith(focus, (text) => `The person asking wants to know: ${text}`),
    `Return ONLY this JSON:\n${SHAPE}`,
    FOOTER_NOTE,
    'Every number must come from the page. When you cannot reach the account, return {"evidence":null} and nothing else. Never describe a typical account.',
  ].join("\n\n");
  // If the account can't be reached, the prompt asks for null evidence, which sets that case apart
  // from a review with no findings.
  return { system: SYSTEM, user, timeoutMs: LIMIT_MS };
}
