import { looseNumber, looseRecord } from "../cowork/loose-values.js";
import { isObject } from "../json.js";
import { readSteps } from "./steps.js";

export interface BuiltCampaign {
  name: string;
  /** Empty where nobody has noted it. */
  campaignId: string;
  status: string;
  dailyBudget: string;
  adGroups: { name: string; keywords: number | null; ads: number | null }[];
}

export interface AdsBuildResult {
  /** The account that the agent was in. */
  accountId: string;
  accountName: string;
  built: BuiltCampaign[];
  skipped: string[];
  remaining: string[];
  notes: string[];
  /** Why it counts as failed. What was built by then stands above all the same. */
  problem?: string;
}

const LONGEST_STRAY_TEXT = 300;

/** An answer about a build, or a stored one. */
export function readBuildResult(value: unknown): AdsBuildResult {
  const { text, texts, list, value: field } = looseRecord(value, "notes");
  const problem = text("problem");
  return {
    accountId: text("accountId"),
    accountName: text("accountName"),
    built: list("built").map(readBuilt),
    skipped: readSteps(field("skipped")),
    remaining: readSteps(field("remaining")),
    notes: texts("notes"),
    ...(problem && { problem }),
  };
}

function readBuilt(value: unknown): BuiltCampaign {
  const { text, list } = looseRecord(value, "name");
  const campaignId = text("campaignId").trim();
  // It may be the only trace of something that was made in the account.
  const stray = isObject(value) ? JSON.stringify(value).slice(0, LONGEST_STRAY_TEXT) : "";
  return {
    name: text("name").trim() || (campaignId ? `Campaign ${campaignId}` : stray),
    campaignId,
    status: text("status").trim(),
    dailyBudget: text("dailyBudget").trim(),
    adGroups: list("adGroups").map((group) => {
      const { text, value: field } = looseRecord(group, "name");
      return { name: text("name"), keywords: countOf(field("keywords")), ads: countOf(field("ads")) };
    }),
  };
}

/** Asked for a number, agents also give the list itself. */
const countOf = (value: unknown) => (Array.isArray(value) ? value.length : looseNumber(value));

export function isPaused({ status }: BuiltCampaign): boolean {
  return status.toLowerCase() === "paused";
}

/** What may lie in an account after a build that nobody saw the end of. */
export const mayHaveCreated = (accountId: string) =>
  `It may have created campaigns. Look for new paused ones in account ${accountId} before you run it again.`;
