import { parseJson } from "../../../common/json.js";
import { fetchOutside } from "../../lib/outside-fetch.js";
import { cloudflareSettings, type MachineSettings } from "../../store/cloud/org-settings.js";
import { readHistory, type ShowcaseHistory } from "./history-rules.js";

const LIMIT_MS = 5_000;

/** The team's gallery is there, and what it lists can't be told right now. */
export class GalleryUnread extends Error {
  override name = "GalleryUnread";

  constructor() {
    super("The team's gallery could not be read, so it stays as it is.");
  }
}

/** What all machines have published; null where nobody has. Whoever took silence for that would replace everything. */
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

/** For who can do without. */
export function fetchSharedHistory(config: MachineSettings): Promise<ShowcaseHistory | null> {
  return readSharedHistory(config).catch(() => null);
}
