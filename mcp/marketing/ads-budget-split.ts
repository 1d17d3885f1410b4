/*
 * Splits a monthly ads budget over the platforms it can carry. The table of platforms drives
 * everything: its keys are the accepted input, and its minimums decide who is dropped and how the
 * money is divided. splitBudget first removes the most expensive platforms until the rest fit,
 * then shareOut divides the whole budget among those left. The tool adds labels, the waiting time
 * and a warning to that result.
 */
import { z } from "zod";
import { areDistinct, keysOf, marketingTool } from "./marketing-tool.js";

interface AdPlatform {
  label: string;
  /** In whole dollars per month. With less, the platform can't learn which ads work. */
  minimum: number;
  /** How long a plan must run before it can be judged. */
  learnWeeks: number;
  /** "captures" finds people who are already searching, "creates" persuades people who aren't. */
  demand: "captures" | "creates";
}

/**
 * With satisfies, each entry is checked against AdPlatform while the exact keys are kept, and
 * PlatformId is built from those keys.
 */
const AD_PLATFORMS = {
  "google-search": { label: "Google Search", minimum: 1_000, learnWeeks: 2, demand: "captures" },
  "google-shopping": { label: "Google Shopping", minimum: 750, learnWeeks: 2, demand: "captures" },
  "google-pmax": { label: "Performance Max", minimum: 3_000, learnWeeks: 6, demand: "captures" },
  meta: { label: "Meta", minimum: 1_500, learnWeeks: 3, demand: "creates" },
  linkedin: { label: "LinkedIn", minimum: 3_000, learnWeeks: 4, demand: "creates" },
} satisfies Record<string, AdPlatform>;

type PlatformId = keyof typeof AD_PLATFORMS;

interface Share {
  platform: PlatformId;
  monthly: number;
  /**
   * A fraction of the whole budget, from 0 to 1, not a percentage.
   */
  share: number;
}

interface Drop {
  platform: PlatformId;
  reason: string;
}

export const adsBudgetSplit = marketingTool({
  name: "ads_budget_split",
  description:
    "Split a monthly ads budget across platforms. Each platform has a minimum below which it can't learn, so the answer drops platforms the budget can't carry and says why. Returns the funded split, what was dropped, the weeks before the plan can be judged and any warning.",
  input: z.object({
    monthlyBudget: z.number().describe("Monthly budget in whole dollars"),
    consider: z
      .array(keysOf(AD_PLATFORMS))
      .max(5)
      .refine(areDistinct, "Name each platform once.")
      .describe("The platforms to consider"),
  }),
  run({ monthlyBudget, consider }) {
    const { funded, dropped } = splitBudget(monthlyBudget, consider);
    const labelOf = (platform: PlatformId) => AD_PLATFORMS[platform].label;
    // neededForAll covers the dropped platforms too: Google Search and LinkedIn give 4,000 even if
    // only one is funded. The 0 in reviewWeeks matters when nothing is funded, because Math.max
    // without arguments returns -Infinity.
    return {
      funded,
      dropped,
      impossible: funded.length === 0,
      neededForAll: sumOfMinimums(consider),
      allocation: funded.map(({ platform, ...rest }) => ({ platform, label: labelOf(platform), ...rest })),
      droppedLabelled: dropped.map(({ platform, reason }) => ({
        platform,
        label: labelOf(platform),
        reason,
      })),
      reviewWeeks: Math.max(0, ...funded.map(({ platform }) => AD_PLATFORMS[platform].learnWeeks)),
      warning: warningFor(funded),
    };
  },
});

function splitBudget(budget: number, consider: readonly PlatformId[]): { funded: Share[]; dropped: Drop[] } {
  // Without money there is nothing to explain, so both lists stay empty. This also keeps a budget
  // of zero away from the division in shareOut.
  if (budget <= 0) return { funded: [], dropped: [] };
  // Sorts a copy, because sort changes its array. The cheapest comes first, so pop takes the most
  // expensive.
  const left = [...consider].sort((a, b) => AD_PLATFORMS[a].minimum - AD_PLATFORMS[b].minimum);
  const [cheapest] = left;
  const dropped: Drop[] = [];
  // Ends at the latest with an empty list, whose sum of 0 is below any positive budget. With 3,000
  // for Google Search and LinkedIn, the sum is 4,000, so LinkedIn goes and Google Search fits.
  while (sumOfMinimums(left) > budget) {
    const platform = left.pop();
    if (platform) dropped.push({ platform, reason: tooExpensive(platform) });
  }
  // The cheapest platform then appears twice: first with the reason that covers the whole plan,
  // and again with its own reason from the loop.
  if (cheapest && left.length === 0) {
    dropped.unshift({ platform: cheapest, reason: belowEveryFloor(budget, cheapest) });
  }
  return { funded: shareOut(budget, left), dropped };
}

/** Divides the budget in proportion to the platforms' minimums, to the last dollar. */
function shareOut(budget: number, platforms: readonly PlatformId[]): Share[] {
  const total = sumOfMinimums(platforms);
  const amounts = platforms.map((platform) => Math.round((budget * AD_PLATFORMS[platform].minimum) / total));
  // Rounding can leave the sum a little off the budget, so the largest amount absorbs the
  // difference. For 10,001 over minimums of 750, 1,000, 1,500 and 3,000, the rounded amounts are
  // 1,200, 1,600, 2,400 and 4,800. They add up to 10,000, and the last becomes 4,801.
  const largest = amounts.indexOf(Math.max(...amounts));
  const rest = budget - amounts.reduce((sum, amount) => sum + amount, 0);
  return platforms.map((platform, index) => {
    const monthly = (amounts[index] ?? 0) + (index === largest ? rest : 0);
    return { platform, monthly, share: monthly / budget };
  });
}

function sumOfMinimums(platforms: readonly PlatformId[]): number {
  return platforms.reduce((sum, platform) => sum + AD_PLATFORMS[platform].minimum, 0);
}

function tooExpensive(platform: PlatformId): string {
  const { label, minimum } = AD_PLATFORMS[platform];
  return `${label} needs about ${dollars(minimum)} a month to learn anything. Funding it here would leave everything else below its own floor.`;
}

function belowEveryFloor(budget: number, cheapest: PlatformId): string {
  const { label, minimum } = AD_PLATFORMS[cheapest];
  return `${dollars(budget)} a month does not reach the floor for any of these. ${label} is the cheapest at about ${dollars(minimum)}.`;
}

function dollars(amount: number): string {
  return `$${amount.toLocaleString("en-US")}`;
}

function warningFor(funded: readonly Share[]): string | null {
  // One platform that captures demand is enough to silence the warning.
  const isCaught = funded.some(({ platform }) => AD_PLATFORMS[platform].demand === "captures");
  if (funded.length === 0 || isCaught) return null;
  return "Every platform here creates demand rather than capturing it. People persuaded by an ad usually search for the brand before they buy, and nothing in this plan is there when they do.";
}
