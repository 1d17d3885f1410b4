import { join } from "node:path";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { anObject } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import type { CloudAccess } from "../../store/context.js";
import { readJsonFile, writeJsonFile } from "../../store/json-file.js";
import { getDataDir } from "../../store/paths.js";
import { postUsageActivity, teamCloud } from "./usage-capture.js";

const LIST_LIMIT_MS = 10_000;

/** Sends the activity times of past sessions to the team cloud. Does this once for each cloud. */
export async function runActivityBackfill(): Promise<"skipped" | "failed" | "done"> {
  const marker = join(getDataDir(), "usage-activity-backfill.json");
  const cloud = await teamCloud();
  const done = await readJsonFile<{ cloud?: string }>(marker);
  const address = withoutTrailingSlashes(cloud?.workersUrl ?? "");
  // Old markers don't name a cloud, so they count for every cloud.
  if (!cloud || (done && (done.cloud ?? address) === address)) return "skipped";
  const sessionIds = await knownSessions(cloud);
  if (!sessionIds) return "failed";
  let sent = 0;
  for (const claudeSessionId of sessionIds) if (await postUsageActivity({ claudeSessionId })) sent++;
  await writeJsonFile(marker, {
    cloud: address,
    doneAt: new Date().toISOString(),
    sessions: sessionIds.length,
    sent,
  });
  return "done";
}

/** Returns the sessions that the team cloud knows. Null if it doesn't answer. */
async function knownSessions(cloud: CloudAccess): Promise<string[] | null> {
  try {
    const request = { silenceMs: LIST_LIMIT_MS };
    const { sessionIds } = await askCloud(cloud, "/usage/sessions", anObject(), request);
    const ids = Array.isArray(sessionIds) ? sessionIds : [];
    return ids.filter((id) => typeof id === "string" && /^[A-Za-z0-9_-]+$/.test(id));
  } catch {
    return null;
  }
}
