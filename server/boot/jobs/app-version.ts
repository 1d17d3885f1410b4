import { NOTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import type { CloudAccess } from "../../store/context.js";

const PERIOD_MS = 720 * 60_000;
const REQUEST_LIMIT_MS = 10_000;

/** Reports this program's version to the team cloud, now and twice a day. Returns a function that stops this. */
export function startAppVersionReports(
  getCloud: () => CloudAccess | null,
  version: string,
  periodMs = PERIOD_MS,
): () => void {
  const report = () => {
    const cloud = getCloud();
    if (cloud) void reportAppVersion(cloud, version);
  };
  report();
  const timer = setInterval(report, periodMs);
  timer.unref();
  return () => clearInterval(timer);
}

/** Reports this program's version once. Returns whether the team cloud accepted the report. */
export async function reportAppVersion(cloud: CloudAccess, version: string): Promise<boolean> {
  try {
    const request = { method: "POST", json: { version }, silenceMs: REQUEST_LIMIT_MS };
    await askCloud(cloud, "/api/app-version", NOTHING, request);
    return true;
  } catch {
    return false;
  }
}
