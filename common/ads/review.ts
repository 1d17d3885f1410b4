/*
 * Turns loosely shaped values into complete review records. `readJudgement` needs the campaigns
 * beside the answer, because it looks up the names to pause among them and calculates the return
 * without those. `readReview` restores a stored review: it reads the campaigns first, hands them
 * to `readJudgement` and then adds the stored figures, which take precedence over calculated ones.
 */
import { looseRecord } from "../cowork/loose-values.js";
import { numberOf } from "../json.js";
import { type AdsCampaign, blendedRoas, readCampaigns, withoutTotals } from "./evidence.js";
import type { ReportingWindows } from "./ranges.js";
import { readSteps } from "./steps.js";

export interface AdsChange {
  when: string;
  who: string;
  campaign: string;
  change: string;
  /** How long after the change it was undone, such as "8 seconds". Empty if it wasn't. */
  undoneAfter: string;
}

export interface AdsReviewResult {
  accountId: string;
  accountName: string;
  windows: ReportingWindows;
  campaigns: AdsCampaign[];
  changes: AdsChange[];
  findings: string[];
  recommendation: string;
  planForAdsTeam: string[];
  blended: number;
  /**
   * Null if there is no campaign to pause, so a `roas` here belongs to at least one name.
   */
  blendedIfPaused: { paused: string[]; roas: number } | null;
  lagWarning: string | null;
}

type Judgement = Pick<
  AdsReviewResult,
  "changes" | "findings" | "recommendation" | "planForAdsTeam" | "blendedIfPaused"
>;

/** Reads an agent's judgement of the campaigns. */
export function readJudgement(answer: unknown, campaigns: readonly AdsCampaign[]): Judgement {
  const { text, texts, list, value } = looseRecord(answer, "recommendation");
  const wanted = new Set(texts("pauseCandidates").map((name) => name.trim().toLowerCase()));
  // Goes through the campaigns, not the agent's names, so unknown names drop out and the table's
  // spelling is kept. `blendedRoas` depends on that: it ignores case but doesn't trim.
  const paused = campaigns.map(({ name }) => name).filter((name) => wanted.has(name.trim().toLowerCase()));
  return {
    changes: list("changes").map(readChange),
    findings: texts("findings"),
    recommendation: text("recommendation").trim(),
    planForAdsTeam: readSteps(value("planForAdsTeam")),
    blendedIfPaused: paused.length > 0 ? { paused, roas: blendedRoas(campaigns, paused) } : null,
  };
}

function readChange(value: unknown): AdsChange {
  const { text } = looseRecord(value, "change");
  return {
    when: text("when"),
    who: text("who"),
    campaign: text("campaign"),
    change: text("change"),
    undoneAfter: text("undoneAfter").trim(),
  };
}

/** Reads a stored review, even if parts of it are missing or damaged. */
export function readReview(output: unknown): AdsReviewResult {
  const review = looseRecord(output, "recommendation");
  // Totals are removed before anything else uses the rows, so a total can neither be listed nor be
  // matched as a campaign to pause.
  const campaigns = withoutTotals(readCampaigns(review.value("campaigns")));
  const ifPaused = review.record("blendedIfPaused", "");
  const paused = ifPaused.texts("paused");
  const roas = numberOf(ifPaused.value("roas"));
  // The spread has to come first: `blendedIfPaused` below it replaces the one from `readJudgement`
  // with the stored names and return. A missing `blended` is calculated from the campaigns.
  return {
    ...readJudgement(output, campaigns),
    accountId: review.text("accountId"),
    accountName: review.text("accountName"),
    windows: readWindows(review.value("windows")),
    campaigns,
    blended: numberOf(review.value("blended")) ?? blendedRoas(campaigns),
    blendedIfPaused: paused.length > 0 && roas !== null ? { paused, roas } : null,
    lagWarning: review.text("lagWarning") || null,
  };
}

/**
 * Missing numbers of days become 0 and an empty warning becomes null. The ends of the ranges are
 * read as text, and nothing here checks that they are dates.
 */
function readWindows(value: unknown): ReportingWindows {
  const windows = looseRecord(value, "");
  const range = (key: string) => {
    const { text } = windows.record(key, "start");
    return { start: text("start"), end: text("end") };
  };
  return {
    primary: range("primary"),
    comparison: range("comparison"),
    laggingDays: numberOf(windows.value("laggingDays")) ?? 0,
    lagWarning: windows.text("lagWarning") || null,
    days: numberOf(windows.value("days")) ?? 0,
  };
}
