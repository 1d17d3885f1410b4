import { isObject, type JsonObject, numberOf, textOf } from "../../../common/json.js";
import { SOCIAL_PLATFORMS } from "../../../common/social-platforms.js";

/*
 * Results come from many versions of chips, so each field is read separately. A field with an unexpected format counts
 * as missing, and the rest is still shown.
 */

export const recordOf = (value: unknown): JsonObject => (isObject(value) ? value : {});
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
export const recordsOf = (value: unknown): JsonObject[] => listOf(value).filter(isObject);
export const textsOf = (value: unknown): string[] =>
  listOf(value)
    .map(textOf)
    .filter((text) => text.trim() !== "");

/** Whether the result has the format of today's conversion audits. All other results were made by earlier versions. */
export function isCurrentFormat({ actions, findings }: JsonObject): boolean {
  return Array.isArray(actions) && Array.isArray(findings);
}

export function formatDollars(value: unknown): string {
  const amount = numberOf(value);
  return amount === null ? "" : `$${amount.toLocaleString()}`;
}

export function formatShare(value: unknown): string {
  const share = numberOf(value);
  return share === null ? "" : `${Math.round(share * 100)}%`;
}

export function platformLabel(key: string): string {
  return Object.entries(SOCIAL_PLATFORMS).find(([platform]) => platform === key)?.[1].label ?? key;
}

const WEEKDAYS = ["Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"];

export function postWhen({ week, day }: JsonObject): string {
  const number = numberOf(week);
  return [number === null ? "" : `Week ${number}`, WEEKDAYS[numberOf(day) ?? -1]].filter(Boolean).join(", ");
}

export interface Finding {
  text: string;
  concerns: string[];
}

/** Reads a finding from any version of a chip. Null if it has no text. */
export function normaliseFinding(value: unknown): Finding | null {
  if (typeof value === "string") return value ? { text: value, concerns: [] } : null;
  const { detail, message, text, severity, actions } = recordOf(value);
  const said = textOf(detail) || textOf(message) || textOf(text);
  if (!said) return null;
  const level = textOf(severity);
  const before = level && `${level.charAt(0).toUpperCase()}${level.slice(1)}: `;
  return { text: before + said, concerns: textsOf(actions) };
}
