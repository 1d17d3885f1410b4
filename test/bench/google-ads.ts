/*
 * Holds the fixed answers that an agent gives about ads accounts, and puts two scripts in the
 * sandbox in place of browser tools. `adsAnswers` pairs each answer with a text to look for in the
 * prompt. The review belongs to the first account, while the plan and the build belong to the
 * second, and the build is derived from the plan. Many texts quote figures from the data beside
 * them, so a changed number must also be changed in the sentences that mention it.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { PrintAnswer } from "../stand-ins/claude/control.js";
import type { Sandbox } from "./sandbox.js";

/*
 * Google Ads as Plenara sees it. An agent reads the pages, and Plenara only believes its answers if they contain proof.
 * So these answers of the stand-in agent take the place of a Google Ads account.
 */

/** Installs the tools of the agent's browser, and a Chrome without visible windows. */
export function installAdsBrowser(sandbox: Sandbox): void {
  // The mode makes the script executable, so that it can be started by its bare name from a search
  // path that includes `binDir`. Node applies the mode when it creates the file, not when it
  // overwrites one.
  const install = (name: string, script: string) =>
    writeFileSync(join(sandbox.binDir, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  // Prints this version whatever the arguments are, and runs no package.
  install("npx", "echo 1.13.0");
  // `exec` replaces the shell with Chromium, so a signal to the started process reaches the
  // browser. The caller's arguments follow the two fixed ones.
  install("google-chrome", 'exec /usr/bin/chromium --no-sandbox --headless=new "$@"');
}

/**
 * The account list and the evidence of the review both take the name and id from here, so they
 * agree.
 */
export const ACME = { accountId: "123-456-7890", accountName: "Acme Beds" };
/** The only account of the second Google user. It has no campaigns. */
export const ZETA = { accountId: "234-567-8901", accountName: "Zeta" };

/**
 * Derives `roas` from the other two figures: 480 / 800 gives 0.6, and 4938 / 1234.5 gives 4. The
 * cost must not be 0, because the division would then give no finite number.
 */
const campaign = (name: string, cost: number, conversionValue: number) => {
  return { name, cost, conversionValue, roas: conversionValue / cost, clicks: 100, conversions: 9 };
};

/**
 * The total row is the sum of the two campaigns: 800 + 1234.5 = 2034.5 for the cost, and 480 +
 * 4938 = 5418 for the value. The findings repeat the ratios as 0.60x and 4.00x. The pause
 * candidate is written in lower case, unlike the campaign's name.
 */
export const reviewAnswer = {
  evidence: {
    ...ACME,
    rangeShown: "Last 14 days",
    campaigns: [
      campaign("Generic", 800, 480),
      campaign("Search | Brand | US", 1234.5, 4938),
      campaign("Total: all", 2034.5, 5418),
    ],
  },
  changes: [
    {
      when: "May 2, 9:12",
      who: "bo@shop.example",
      campaign: "Generic",
      change: "Target ROAS from 300% to 150%",
      undoneAfter: "8 seconds",
    },
  ],
  findings: ["Generic returned 0.60x on $800.00.", "Brand returned 4.00x on $1,234.50."],
  recommendation: "Pause Generic: it returned $480.00 for $800.00. Brand carries the account.",
  pauseCandidates: ["generic"],
  planForAdsTeam: ["1. Pause Generic", "2. Raise the daily budget of Search | Brand | US from $80 to $100"],
};

/**
 * Groups differ in name and keywords, and share their ad texts. An empty keyword list is allowed,
 * as in the Shopping campaign.
 */
const group = (name: string, keywords: string[]) => ({
  name,
  keywords,
  headlines: ["Beds that adjust", "Made to order"],
  descriptions: ["Built for you in two weeks."],
});
/**
 * `more` comes last, so it can replace a default as well as add fields. The rejected keyword "bed"
 * replaces the price of 0.35 with 2.1.
 */
const keyword = (word: string, more: object) => ({
  keyword: word,
  monthlySearches: 2400,
  estimatedCpc: 0.35,
  competition: "Medium",
  landingPage: "/beds",
  matchType: "Phrase",
  ...more,
});

/**
 * The verdicts follow from the numbers. At 0.4 % of clicks, $0.35 a click costs $87.50 a sale,
 * which is below the limit of $158, so the keyword gets a bid. $2.10 a click costs $525 a sale,
 * which is above it. The two daily budgets add up to $40, or $1,200 in 30 days, which fits the
 * structure for less than $1,500.
 */
export const planAnswer = {
  evidence: { ...ZETA, rangeShown: "", campaigns: [] },
  benchmarkBasis: "The price-band table, $500 to $1,500, from 14 prices with a median of $790.",
  priceBand: "At the careful end: 0.4 % of clicks buy, $790 a sale, at most $158 a sale.",
  structure: "Focused Shopping plus Dynamic Search Ads, since the budget is below $1,500.",
  phase: "1: no purchases yet, so no target ROAS.",
  keywords: [keyword("adjustable bed", { verdict: "bid", reason: "$0.35 ÷ 0.4 % = $87.50 a sale" })],
  rejectedKeywords: [
    keyword("bed", { estimatedCpc: 2.1, verdict: "do not bid", reason: "$2.10 ÷ 0.4 % = $525 a sale" }),
  ],
  budgetTiers: ["From $1,500 a month: Performance Max, with 15 pictures and a film."],
  conflicts: [],
  campaigns: [
    {
      name: "Shopping | Beds",
      type: "Shopping",
      dailyBudget: "$25/day",
      rationale: "The margin is here.",
      adGroups: [group("All beds", [])],
    },
    {
      name: "Search | Adjustable",
      type: "Search",
      dailyBudget: "$15/day",
      rationale: "People who know what they want.",
      adGroups: [group("Adjustable bed", ["adjustable bed", "[electric bed]"])],
    },
  ],
  conversionActions: ["Purchase, with its value"],
  buildOrder: ["1. Link the Merchant Center", "2. Create both campaigns"],
  notes: ["Nothing spends before the feed is approved."],
};

/**
 * Takes names, budgets and groups from the plan, so the two can't drift apart. Keywords become
 * counts: 0 for "All beds" and 2 for "Adjustable bed". The ids count up from 20100000001 in the
 * order of the plan.
 */
export const buildAnswer = {
  evidence: { ...ZETA, rangeShown: "", campaigns: [] },
  built: planAnswer.campaigns.map(({ name, dailyBudget, adGroups }, at) => ({
    name,
    campaignId: String(20_100_000_001 + at),
    status: "Paused",
    dailyBudget,
    adGroups: adGroups.map(({ name, keywords }) => ({ name, keywords: keywords.length, ads: 1 })),
  })),
  skipped: [],
  remaining: [],
  notes: ["The feed has 3 products without a picture."],
};

/** Each answer is given if the prompt contains its `match`. */
export const adsAnswers: Record<
  "identities" | "accounts" | "otherAccounts" | "conversions" | "review" | "plan" | "build",
  PrintAnswer
> = {
  identities: {
    match: "/AccountChooser",
    answer: {
      lines: ["Choose an account", "ana@agency.example", "bo@agency.example", "Use another account"],
    },
  },
  accounts: {
    match: "authuser=0 and wait",
    answer: {
      lines: [
        "Agency",
        "Manager",
        "999-000-1111",
        ACME.accountName,
        ACME.accountId,
        "Old Shop",
        "(Cancelled)",
        "345-678-9012",
      ],
    },
  },
  otherAccounts: {
    match: "authuser=1 and wait",
    answer: { lines: [ZETA.accountName, ZETA.accountId] },
  },
  conversions: {
    match: "Conversion actions table",
    answer: {
      dateRange: "Last 30 days",
      rows: [
        { name: "Purchase", primaryOrSecondary: "Primary", category: "Purchase", conversions: "120.00" },
        {
          name: "Purchase - GA4",
          primaryOrSecondary: "Primary",
          category: "Purchase",
          conversions: "118.00",
        },
        { name: "Page view", primaryOrSecondary: "Secondary", category: "Other", conversions: "5,000.00" },
      ],
    },
  },
  review: { match: "Review Google Ads account", answer: reviewAnswer },
  plan: { match: "Plan a Google Ads build", answer: planAnswer },
  build: { match: "Build this approved plan", answer: buildAnswer },
};
