import type { ConversionAction } from "../../../common/ads/conversions.js";
import type { RpcOutputs } from "../../kit/rpc.js";

export type ConversionAudit = RpcOutputs["ads"]["auditConversions"];

export const NOTHING_CHANGED =
  "Nothing here has been changed. Each finding is a proposal, because two actions that look like the same event might not be, and only somebody who knows the site can say.";

export const kindOf = ({ primary }: ConversionAction) => (primary ? "Primary" : "Secondary");

export const conversionsText = (value: number) =>
  value.toLocaleString(undefined, { maximumFractionDigits: 2 });

/** What an audit says, for people who get it elsewhere. */
export function auditText(account: string, audit: Omit<ConversionAudit, "itemId">): string {
  const { dateRange, summary, actions, findings } = audit;
  return [
    `Conversion audit — ${account}`,
    dateRange && `Window: ${dateRange}`,
    summary,
    ...findings.flatMap(({ severity, detail, actions: concerned }) => [
      `[${severity}] ${detail}`,
      ...concerned.map((name) => `    ${name}`),
    ]),
    `What the account reports (${actions.length} actions)`,
    ...actions.map((action) => `${action.name} — ${kindOf(action)} — ${conversionsText(action.conversions)}`),
    NOTHING_CHANGED,
  ]
    .filter(Boolean)
    .join("\n");
}
