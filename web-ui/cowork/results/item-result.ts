import { isObject, textOf } from "../../../common/json.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";

/**
 * Whether the item has a result. Don't require a certain status, because an export changes the status but not the
 * result.
 */
export function isFinished({ status, output }: Pick<CoworkItem, "status" | "output">): boolean {
  return Boolean(output) && status !== "working" && status !== "failed";
}

export interface ItemExport {
  kind: string;
  ref: string;
}

export function exportsOf({ links }: Pick<CoworkItem, "links">): ItemExport[] {
  return (links?.exports ?? []).map(({ kind = "", ref = "" }) => ({ kind, ref }));
}

const LINES = {
  keyword: "Keyword",
  url: "URL",
  target: "Target",
  budget: "Budget",
  timeline: "Timeline",
  focus: "Goal",
  exportsDir: "Exports folder",
};

/** Returns what the user asked for, so that they can copy it and try again. */
export function submittedText({ input }: Pick<CoworkItem, "input">): string {
  const given = isObject(input) ? input : {};
  const lines = Object.entries(LINES).map(
    ([key, label]) => textOf(given[key]) && `${label}: ${textOf(given[key])}`,
  );
  return [textOf(given.brief), ...lines].filter(Boolean).join("\n\n");
}
