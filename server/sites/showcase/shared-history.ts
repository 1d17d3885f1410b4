import { parseJson } from "../../../common/json.js";
import { fetchOutside } from "../../lib/outside-fetch.js";
import { cloudflareSettings, type MachineSettings } from "../../store/cloud/org-settings.js";
import { withoutTrailingSlashes } from "../../store/cloud/platform-cloud-config.js";
import { readHistory, type ShowcaseHistory } from "./history-rules.js";

const LIMIT_MS = 5_000;

export function normalizePublicUrl(address: string | undefined): string | undefined {
  const url = withoutTrailingSlashes(address ?? "");
  if (!url) return undefined;
  return /^https?:\/\//i.test(url) ? url : `https://${url}`;
}

/** What all machines have published; null when it can't be had. */
export async function fetchShowcaseHistory(base: string): Promise<ShowcaseHistory | null> {
  try {
    const { ok, body } = await fetchOutside(
      `${base}/history.json?t=${Date.now()}`,
      { headers: { "cache-control": "no-cache" } },
      { service: "the showcase", signal: AbortSignal.timeout(LIMIT_MS) },
    );
    return ok ? readHistory(parseJson(body.toString("utf8"))) : null;
  } catch {
    return null;
  }
}

/** From the organization's own address alone: whatever answered under a name that we guess would be a stranger's. */
export async function fetchSharedHistory(config: MachineSettings): Promise<ShowcaseHistory | null> {
  const base = normalizePublicUrl(cloudflareSettings(config).designsPublicUrl);
  return base ? fetchShowcaseHistory(base) : null;
}
