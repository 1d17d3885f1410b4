import { looseRecord, looseText } from "../cowork/loose-values.js";
import { isObject, numberOf } from "../json.js";
import { digitsOf, isCustomerId, sameAccount } from "./customer-id.js";

/**
 * A row of the campaigns table in Google Ads. A figure that the agent left out or returned as text is null, so that a
 * range such as "10 to 20" isn't mistaken for a number.
 */
export interface AdsCampaign {
  name: string;
  cost: number | null;
  conversionValue: number | null;
  /**
   * The return on ad spend. Calculated from value and cost if the agent's answer lacks it. Null if that isn't possible.
   */
  roas: number | null;
}

/** What an agent returns to prove that it has read the right account. */
export interface AdsEvidence {
  accountId: string;
  accountName: string;
  rangeShown: string;
  campaigns: AdsCampaign[];
}

export type EvidenceCheck = { ok: true; evidence: AdsEvidence } | { ok: false; reason: string };

export function readCampaigns(value: unknown): AdsCampaign[] {
  const rows: unknown[] = Array.isArray(value) ? value : [];
  return rows.map((row) => {
    const { text, value: field } = looseRecord(row, "name");
    const [cost, conversionValue] = [numberOf(field("cost")), numberOf(field("conversionValue"))];
    const own = cost && conversionValue !== null ? conversionValue / cost : null;
    return { name: text("name"), cost, conversionValue, roas: numberOf(field("roas")) ?? own };
  });
}

export function readEvidence(value: unknown): AdsEvidence | null {
  if (!isObject(value)) return null;
  return {
    accountId: looseText(value.accountId).trim(),
    accountName: looseText(value.accountName).trim(),
    rangeShown: looseText(value.rangeShown),
    campaigns: readCampaigns(value.campaigns),
  };
}

/** Removes the table's rows with totals, which would count every campaign twice. */
export function withoutTotals(campaigns: readonly AdsCampaign[]): AdsCampaign[] {
  return campaigns.filter(({ name }) => !/^(?:totals?|grand total)(?:\s*:.*)?$/is.test(name.trim()));
}

const NO_EVIDENCE = "The run returned no account evidence, so nothing confirms it reached Google Ads.";

/** Only checks that the agent was in the right account, because a new account may have no campaigns. */
export function checkAccount(evidence: AdsEvidence | null, askedId: string): EvidenceCheck {
  if (!evidence) return { ok: false, reason: NO_EVIDENCE };
  const { accountId } = evidence;
  if (digitsOf(accountId) !== "" && sameAccount(accountId, askedId)) {
    return { ok: true, evidence: { ...evidence, accountId: isCustomerId(accountId) ? accountId : askedId } };
  }
  return {
    ok: false,
    reason: isCustomerId(accountId) ? wrongAccount(accountId, askedId) : noCustomerId(accountId),
  };
}

/** Checks that the agent has read the campaigns of the right account. */
export function checkAccountEvidence(evidence: AdsEvidence | null, askedId: string): EvidenceCheck {
  if (!evidence) return { ok: false, reason: NO_EVIDENCE };
  const reason = faultOf(evidence, askedId);
  return reason === null ? { ok: true, evidence } : { ok: false, reason };
}

function faultOf({ accountId, campaigns }: AdsEvidence, askedId: string): string | null {
  if (!isCustomerId(accountId)) return noCustomerId(accountId);
  if (!sameAccount(accountId, askedId)) return wrongAccount(accountId, askedId);
  if (withoutTotals(campaigns).length === 0) {
    return "The run reported no campaigns at all, which means it did not read the campaigns table.";
  }
  const unread = campaigns.filter(
    ({ name, cost, conversionValue }) => !name.trim() || cost === null || conversionValue === null,
  ).length;
  if (unread > 0) {
    return `${unread} campaign row(s) came back without usable figures, so the table was not read properly.`;
  }
  return campaigns.every(({ cost }) => cost === 0)
    ? "Every campaign came back with zero cost, which is a filled-in shape rather than a read table."
    : null;
}

const noCustomerId = (id: string) =>
  `"${id}" is not a Google Ads customer id, so the run did not read one off the page.`;

const wrongAccount = (id: string, askedId: string) =>
  `The run read account ${id} but ${askedId} was asked for. Google Ads opens on whichever account was last used, so this is an analysis of the wrong spend.`;

/** The conversion value divided by the cost, over all campaigns except the `paused` ones. 0 without a cost. */
export function blendedRoas(campaigns: readonly AdsCampaign[], paused: readonly string[] = []): number {
  const without = new Set(paused.map((name) => name.toLowerCase()));
  const counted = withoutTotals(campaigns).filter(({ name }) => !without.has(name.toLowerCase()));
  const sumOf = (key: "cost" | "conversionValue") =>
    counted.reduce((sum, campaign) => sum + (campaign[key] ?? 0), 0);
  const cost = sumOf("cost");
  return cost === 0 ? 0 : sumOf("conversionValue") / cost;
}

/** Sorts by cost, highest first. */
export function byCost(campaigns: readonly AdsCampaign[]): AdsCampaign[] {
  return campaigns.toSorted((a, b) => (b.cost ?? 0) - (a.cost ?? 0));
}
