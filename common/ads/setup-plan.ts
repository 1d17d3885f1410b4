/*
 * Defines the plan for setting up an account's campaigns and reads it from loosely shaped values.
 * `readSetupPlan` passes each entry of a list to the reader for its kind, and these fill in what
 * is missing. Figures about a proposed keyword stay null when unknown, whereas the estimates of an
 * SEO priority become 0.
 */
import { looseRecord } from "../cowork/loose-values.js";
import { numberOf } from "../json.js";
import type { KeywordBucket } from "../lists/keyword-buckets.js";
import { type AdsCampaign, readCampaigns } from "./evidence.js";
import { readSteps } from "./steps.js";

/** A keyword from the client's exported list. */
export interface AdsKeywordRow {
  keyword: string;
  /** Searches per month. */
  volume: number | null;
  cpc: number | null;
  /**
   * May be absent, undefined or null, so test it with `== null` or `??`, not against null alone.
   */
  difficulty?: number | null | undefined;
  /** The site's position in search results. Null if the site doesn't appear there. */
  organicPosition: number | null;
  /**
   * `string & {}` accepts any text but keeps the bucket names as suggestions in the editor, which
   * a plain `string` would swallow.
   */
  bucket: KeywordBucket | (string & {});
}

export interface PlannedCampaign {
  name: string;
  /** For example "Search". */
  type: string;
  /**
   * A text, so that an answer such as "30 to 50" isn't lost. The number 30 is read as "30".
   */
  dailyBudget: string;
  rationale: string;
  adGroups: { name: string; keywords: string[]; headlines: string[]; descriptions: string[] }[];
}

/**
 * Used both for keywords that the plan recommends and for rejected ones. Which kind it is follows
 * from the list that holds it.
 */
export interface ProposedKeyword {
  keyword: string;
  monthlySearches: number | null;
  estimatedCpc: number | null;
  competition: string;
  landingPage: string;
  matchType: string;
  verdict: string;
  reason: string;
}

export interface SeoPriority {
  keyword: string;
  /**
   * 0 if the answer lacks a usable number, so 0 doesn't prove that no clicks are expected. The
   * same holds for the two amounts below.
   */
  clicksIfRanked: number;
  monthlyPaidEquivalent: number;
  annualPaidEquivalent: number;
  /**
   * "unknown" also stands for any text that isn't one of the other three.
   */
  effort: "quick-win" | "reachable" | "long-haul" | "unknown";
  /**
   * A fixed value: the reader sets it whatever the answer says, just as it sets `paidConversions`
   * to null.
   */
  evidence: "opportunity";
  currentPosition: number | null;
  paidConversions: null;
  reason: string;
}

export interface AdsSetupPlan {
  accountId: string;
  accountName: string;
  /** The campaigns that the account already has. */
  existing: AdsCampaign[];
  conflicts: string[];
  campaigns: PlannedCampaign[];
  conversionActions: string[];
  buildOrder: string[];
  notes: string[];
  benchmarkBasis: string;
  priceBand: string;
  structure: string;
  phase: string;
  keywords: ProposedKeyword[];
  rejectedKeywords: ProposedKeyword[];
  budgetTiers: string[];
  seoPriorities: SeoPriority[];
}

/** Reads a plan from an agent's answer, or a stored one. */
export function readSetupPlan(value: unknown): AdsSetupPlan {
  const { text, texts, list, value: field } = looseRecord(value, "notes");
  // Of these lists, only `buildOrder` goes through `readSteps`, because its entries can carry
  // their own numbers, such as "1. One".
  return {
    accountId: text("accountId"),
    accountName: text("accountName"),
    existing: readCampaigns(field("existing")),
    conflicts: texts("conflicts"),
    campaigns: list("campaigns").map(readCampaign),
    conversionActions: texts("conversionActions"),
    buildOrder: readSteps(field("buildOrder")),
    notes: texts("notes"),
    benchmarkBasis: text("benchmarkBasis"),
    priceBand: text("priceBand"),
    structure: text("structure"),
    phase: text("phase"),
    keywords: list("keywords").map(readKeyword),
    rejectedKeywords: list("rejectedKeywords").map(readKeyword),
    budgetTiers: texts("budgetTiers"),
    seoPriorities: list("seoPriorities").map(readPriority),
  };
}

function readCampaign(value: unknown): PlannedCampaign {
  // An entry that is only a text, such as "Brand", is taken as the campaign's name, and its other
  // parts stay empty.
  const { text, list } = looseRecord(value, "name");
  const adGroups = list("adGroups").map((group) => {
    // These readers shadow the outer `text` on purpose of scope: inside the callback,
    // `text("name")` is the ad group's name, not the campaign's.
    const { text, texts } = looseRecord(group, "name");
    const [keywords, headlines] = [texts("keywords"), texts("headlines")];
    return { name: text("name"), keywords, headlines, descriptions: texts("descriptions") };
  });
  return {
    name: text("name"),
    type: text("type"),
    dailyBudget: text("dailyBudget").trim(),
    rationale: text("rationale"),
    adGroups,
  };
}

function readKeyword(value: unknown): ProposedKeyword {
  const { text, value: field } = looseRecord(value, "keyword");
  // A figure that isn't a usable number becomes null instead of 0, so an unknown price can't pass
  // for a free click.
  return {
    keyword: text("keyword"),
    monthlySearches: numberOf(field("monthlySearches")),
    estimatedCpc: numberOf(field("estimatedCpc")),
    competition: text("competition"),
    landingPage: text("landingPage"),
    matchType: text("matchType"),
    verdict: text("verdict"),
    reason: text("reason"),
  };
}

function readPriority(value: unknown): SeoPriority {
  const { text, value: field } = looseRecord(value, "keyword");
  const effort = text("effort");
  // Comparing `effort` with each value narrows the text to the allowed ones without a cast. A new
  // level must be added both to the type and to this condition, or it is read as "unknown".
  return {
    keyword: text("keyword"),
    clicksIfRanked: numberOf(field("clicksIfRanked")) ?? 0,
    monthlyPaidEquivalent: numberOf(field("monthlyPaidEquivalent")) ?? 0,
    annualPaidEquivalent: numberOf(field("annualPaidEquivalent")) ?? 0,
    effort: effort === "quick-win" || effort === "reachable" || effort === "long-haul" ? effort : "unknown",
    evidence: "opportunity",
    currentPosition: numberOf(field("currentPosition")),
    paidConversions: null,
    reason: text("reason"),
  };
}
