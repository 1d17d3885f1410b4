/*
 * Estimates which paid clicks a top organic ranking would replace, and orders the keywords by that
 * yearly value. Rows that don't qualify yield null and drop out, so the list may be empty.
 */
import type { AdsKeywordRow, SeoPriority } from "../../../../common/ads/setup-plan.js";

/** A low estimate of the share of searchers who click on a result near the top. */
const CLICK_SHARE_IF_RANKED = 0.11;
/**
 * Positions 1 to 3 count as already won; position 4 is still an opportunity.
 */
const TOP_RANK = 3;

const cents = (amount: number) => Math.round(amount * 100) / 100;
const grouped = (amount: number) => Math.round(amount).toLocaleString("en-US");

/** Returns the keywords for which a good organic ranking would save paid clicks, most valuable first. */
export function rankSeoPriorities(rows: readonly AdsKeywordRow[]): SeoPriority[] {
  return rows
    .flatMap((row) => priorityOf(row) ?? [])
    .sort((a, b) => b.annualPaidEquivalent - a.annualPaidEquivalent || a.keyword.localeCompare(b.keyword));
}

function priorityOf(row: AdsKeywordRow): SeoPriority | null {
  const { keyword, volume, cpc, organicPosition: position, bucket } = row;
  if (bucket === "brand" || bucket === "informational") return null;
  // Null, 0 and negative figures all end here, because no value can be computed from them.
  if (!volume || volume < 0 || !cpc || cpc < 0) return null;
  const ranks = position !== null && position > 0;
  if (ranks && position <= TOP_RANK) return null;

  // With 1,000 searches at $2.50 this gives 110 clicks, $275 a month and $3,300 a year. Clicks are
  // rounded before the price is applied.
  const clicksIfRanked = Math.round(volume * CLICK_SHARE_IF_RANKED);
  const monthlyPaidEquivalent = cents(clicksIfRanked * cpc);
  const annualPaidEquivalent = cents(monthlyPaidEquivalent * 12);
  const standing = ranks ? `ranks #${position} today` : "does not rank at all";
  return {
    keyword,
    clicksIfRanked,
    monthlyPaidEquivalent,
    annualPaidEquivalent,
    effort: effortOf(row),
    evidence: "opportunity",
    currentPosition: position,
    paidConversions: null,
    reason: `${grouped(volume)} searches a month at $${cpc.toFixed(2)} a click and it ${standing}. Ranking would be worth about $${grouped(annualPaidEquivalent)} a year in traffic you currently have to buy — unproven until it has been bid on.`,
  };
}

/**
 * Rank is judged before difficulty: position 8 is a quick win, 25 is reachable. Beyond 30 or
 * unranked, a difficulty of 20 or less is reachable. Without a difficulty, a null position gives
 * "unknown" and position 45 "long-haul".
 */
function effortOf({ organicPosition: position, difficulty }: AdsKeywordRow): SeoPriority["effort"] {
  if (position !== null && position > 0 && position <= 30) return position <= 10 ? "quick-win" : "reachable";
  if (difficulty === null || difficulty === undefined) return position === null ? "unknown" : "long-haul";
  return difficulty <= 20 ? "reachable" : "long-haul";
}
