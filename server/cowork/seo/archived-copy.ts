/*
 * Asks the web archive for the copy of a page nearest to a point in time, and reduces the answer
 * to an address and a timestamp.
 */
import { isObject, parseJson } from "../../../common/json.js";
import { askService } from "../../lib/ask-service.js";
import { ENDPOINTS } from "../../lib/endpoints.js";

export interface ArchivedCopy {
  url: string;
  timestamp: string;
}

const LIMIT_MS = 8_000;

export function availabilityUrl(url: string, timestamp = "2018"): string {
  const base = (process.env.PLENARA_ARCHIVE_URL || ENDPOINTS.archive).replace(/\/+$/, "");
  return `${base}/wayback/available?${new URLSearchParams({ url, timestamp })}`;
}

/**
 * Checks each level, because the answer comes from outside. Anything unexpected, such as a missing
 * `closest` or an empty `url`, counts as no copy.
 */
export function parseAvailability(answer: unknown): ArchivedCopy | null {
  const snapshots = isObject(answer) ? answer.archived_snapshots : null;
  const closest = isObject(snapshots) ? snapshots.closest : null;
  if (!isObject(closest) || closest.available !== true) return null;
  const { url, timestamp = "" } = closest;
  return typeof url === "string" && url !== "" ? { url, timestamp: String(timestamp) } : null;
}

/** Returns the archived copy of a page that is closest to `timestamp`. Null if there is none. */
export async function archivedCopy(url: string, timestamp?: string): Promise<ArchivedCopy | null> {
  const { ok, status, text } = await askService(availabilityUrl(url, timestamp), { limitMs: LIMIT_MS });
  const answer = parseJson(text);
  // A failed request must throw rather than return null, which would claim that the page was never
  // archived.
  if (!ok || !isObject(answer)) throw new Error(`The archive did not answer (HTTP ${status}).`);
  return parseAvailability(answer);
}
