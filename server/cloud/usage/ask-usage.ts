/*
 * Fetches usage figures from the team cloud with one shared wording for refusals, and checks no
 * more than that the answer is an object or a list.
 */
import type { AnswerShape } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { reasonOr } from "../../store/cloud/cloud-error.js";
import type { CloudAccess } from "../../store/context.js";

export const DESCRIBE_USAGE_REFUSAL = reasonOr((status) => `Usage endpoint failed: HTTP ${status}`);

/** Accepts any object or list, because only the page's charts know the exact form. */
export function askUsage<T extends object>(cloud: CloudAccess, path: string): Promise<T> {
  return askCloud(cloud, path, figures<T>(), { explain: DESCRIBE_USAGE_REFUSAL });
}

function figures<T extends object>(): AnswerShape<T> {
  // `typeof null` is "object", too, hence the second check. The fields of `T` remain unchecked, so
  // a caller can't rely on them being there.
  const isOne = (value: unknown): value is T => typeof value === "object" && value !== null;
  return { safeParse: (value) => (isOne(value) ? { success: true, data: value } : { success: false }) };
}
