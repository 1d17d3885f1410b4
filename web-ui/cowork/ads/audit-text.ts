/*
 * Turns a conversion audit into plain text and supplies the wording for its parts. An audit can
 * come from the stored output of an item, which readAudit makes regular first, or from any object
 * with the same facts. auditText then lists the findings before the actions and ends with the note
 * that nothing was changed.
 */
import type { ConversionAction } from "../../../common/ads/conversions.js";
import { type JsonObject, numberOf, textOf } from "../../../common/json.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import { recordsOf, textsOf } from "../content/output-fields.js";

export type ConversionAudit = RpcOutputs["ads"]["auditConversions"];

export const NOTHING_CHANGED =
  "Nothing here has been changed. Each finding is a proposal, because two actions that look like the same event might not be, and only somebody who knows the site can say.";

interface AuditFacts {
  dateRange: string;
  summary: string;
  /**
   * Name, primary and conversions are required and the other properties optional, so a full action
   * fits as well as the three fields that readAudit restores.
   */
  actions: (Pick<ConversionAction, "name" | "primary" | "conversions"> & Partial<ConversionAction>)[];
  findings: { severity: string; detail: string; actions: string[]; rule?: string }[];
}

/** Reads an audit from the output of its item. */
export function readAudit({ dateRange, summary, actions, findings }: JsonObject): AuditFacts {
  // Stored output is loose JSON, so each field is converted. Only a literal true makes an action
  // primary, and a count that cannot be read becomes 0.
  return {
    dateRange: textOf(dateRange),
    summary: textOf(summary),
    actions: recordsOf(actions).map(({ name, primary, conversions }) => ({
      name: textOf(name),
      primary: primary === true,
      conversions: numberOf(conversions) ?? 0,
    })),
    findings: recordsOf(findings).map(({ severity, detail, actions: concerned }) => ({
      severity: textOf(severity),
      detail: textOf(detail),
      actions: textsOf(concerned),
    })),
  };
}

export const kindOf = ({ primary }: Pick<ConversionAction, "primary">) => (primary ? "Primary" : "Secondary");

/**
 * Shows at most two decimals in the reader's own locale, without padding: 3 stays 3.
 */
export const conversionsText = (value: number) =>
  value.toLocaleString(undefined, { maximumFractionDigits: 2 });

/** Returns an audit as plain text, for the clipboard and for documents. */
export function auditText(account: string, audit: AuditFacts): string {
  const { dateRange, summary, actions, findings } = audit;
  // Blank entries are filtered out before joining, so a missing window or summary leaves no empty
  // line.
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
