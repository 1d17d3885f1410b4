import { parseJson } from "../../../common/json.js";
import { fetchOutside } from "../../lib/outside-fetch.js";
import { cloudflareSettings, type MachineSettings } from "../../store/cloud/org-settings.js";
import { readHistory, type ShowcaseHistory } from "./history-rules.js";

const LIMIT_MS = 5_000;

/** Thrown if the team's gallery can't be read. It may still exist, so it must not be replaced. */
export class GalleryUnread extends Error {
  override name = "GalleryUnread";

  constructor() {
    super("The team's gallery could not be read, so it stays as it is.");
  }
}

/**
 * Returns what all machines have published; null if there is nothing yet. Throws if the gallery can't be read, because
 * a caller could otherwise take it for an empty one and replace everything.
 */
export async function readSharedHistory(config: MachineSettings): Promise<ShowcaseHistory | null> {
  const base = cloudflareSettings(config).designsPublicUrl;
  if (!base) return null;
  const answer = await fetchOutside(
    `${base}/history.json?t=${Date.now()}`,
    { headers: { "cache-control": "no-cache" } },
    { service: "the showcase", signal: AbortSignal.timeout(LIMIT_MS) },
  ).catch(() => null);
  if (answer?.status === 404) return null;
  const history = answer?.ok ? readHistory(parseJson(answer.body.toString("utf8"))) : null;
  if (!history) throw new GalleryUnread();
  return history;
}

/** Like `readSharedHistory`, but returns null if the gallery can't be read. */
export function fetchSharedHistory(config: MachineSettings): Promise<ShowcaseHistory | null> {
  return readSharedHistory(config).catch(() => null);
}
