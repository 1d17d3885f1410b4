import { looseNumber, looseRecord } from "../cowork/loose-values.js";
import { isObject } from "../json.js";
import { readSteps } from "./steps.js";

export interface BuiltCampaign {
  name: string;
  /** Empty if the agent didn't return the id. */
  campaignId: string;
  status: string;
  dailyBudget: string;
  adGroups: { name: string; keywords: number | null; ads: number | null }[];
}

export interface AdsBuildResult {
  /** The Google Ads account that the agent worked in. */
  accountId: string;
  accountName: string;
  built: BuiltCampaign[];
  skipped: string[];
  remaining: string[];
  notes: string[];
  /** Why the build counts as failed. `built` still lists what was created before that. */
  problem?: string;
}

const LONGEST_STRAY_TEXT = 300;

/** Reads an agent's answer about a build, or a stored result. */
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
  // Keep an entry without a name or id as text: it may be the only trace of something created in the account.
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

/** Accepts a number or a list, because agents sometimes return the list itself instead of its length. */
const countOf = (value: unknown) => (Array.isArray(value) ? value.length : looseNumber(value));

export function isPaused({ status }: BuiltCampaign): boolean {
  return status.toLowerCase() === "paused";
}

/** Warns that a build whose result isn't known may have created campaigns. */
export const mayHaveCreated = (accountId: string) =>
  `It may have created campaigns. Look for new paused ones in account ${accountId} before you run it again.`;
