import { errorMessage, logWarning } from "../../lib/log.js";
import { NOTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { isRefusal } from "../../store/cloud/cloud-error.js";
import {
  type CloudSettings,
  platformCloudConfig,
  usableCloud,
} from "../../store/cloud/platform-cloud-config.js";
import { loadConfig } from "../../store/config.js";
import type { CloudAccess } from "../../store/context.js";
import { findTranscriptById } from "../conversation/find-conversation.js";
import { currentSubscriptionTier } from "./claude-credential.js";
import { measureTranscript } from "./read-transcript.js";

const POST_LIMIT_MS = 5_000;

/** What every report says of a session. */
export interface SessionSpan {
  taskId: string;
  /** Absent for work that belongs to no project. */
  projectSlug?: string;
  /** The time the session put in, when it did. */
  durationMs?: number;
  startedAt?: string;
}

/** Tells the team cloud what a session used up by its conversation. Never fails. */
export async function postUsageEvent({
  claudeSessionId,
  ...span
}: SessionSpan & { claudeSessionId: string | null }): Promise<void> {
  try {
    const cloud = await teamCloud();
    const transcript = cloud && (await findTranscriptById(claudeSessionId));
    if (!transcript) return;
    const { usage, activity } = await measureTranscript(transcript);
    await post(cloud, "/usage/event", {
      sessionId: claudeSessionId,
      ...usage,
      ...(await commonFields(cloud, span)),
      activity,
    });
  } catch (error) {
    logWarning("usage-capture", `failed for task ${span.taskId}: ${errorMessage(error)}`);
  }
}

/** The same for an agent that keeps no conversation: only that there was a session, and how long. */
export async function postUnmeasuredUsage({
  agentId,
  ...span
}: SessionSpan & { agentId: string }): Promise<void> {
  try {
    const cloud = await teamCloud();
    if (!cloud) return;
    await post(cloud, "/usage/event", {
      sessionId: [agentId, span.taskId, span.startedAt ?? ""].join(":"),
      model: null,
      measured: false,
      ...(await commonFields(cloud, span)),
    });
  } catch (error) {
    logWarning("usage-capture", `unmeasured post failed for task ${span.taskId}: ${errorMessage(error)}`);
  }
}

/** Sends only the times of activity, for a session that the cloud knows already. True when it took them. */
export async function postUsageActivity({ claudeSessionId }: { claudeSessionId: string }): Promise<boolean> {
  try {
    const cloud = await teamCloud();
    const transcript = cloud && (await findTranscriptById(claudeSessionId));
    if (!transcript) return false;
    const { activity } = await measureTranscript(transcript);
    return await post(cloud, "/usage/activity", { sessionId: claudeSessionId, activity });
  } catch (error) {
    logWarning("usage-capture", `activity backfill failed: ${errorMessage(error)}`);
    return false;
  }
}

type TeamCloud = CloudAccess & Pick<CloudSettings, "machineId">;

/** Read anew each time, so that a report works in any process. Null when there is no team cloud to tell. */
export async function teamCloud(): Promise<TeamCloud | null> {
  // A damaged configuration counts as none here: whoever changes a setting hears of it.
  const config = await loadConfig().catch(() => null);
  const settings = config && platformCloudConfig(config);
  const access = usableCloud(settings);
  return access && { ...access, machineId: settings?.machineId };
}

async function commonFields(cloud: TeamCloud, { taskId, projectSlug, durationMs, startedAt }: SessionSpan) {
  return {
    taskId,
    endedAt: new Date().toISOString(),
    machineId: cloud.machineId,
    projectSlug,
    durationMs: durationMs && durationMs > 0 ? durationMs : undefined,
    startedAt,
    plan: await currentSubscriptionTier(),
  };
}

/** False when the cloud refused it. */
async function post(cloud: TeamCloud, path: string, json: unknown): Promise<boolean> {
  try {
    await askCloud(cloud, path, NOTHING, { method: "POST", json, silenceMs: POST_LIMIT_MS });
    return true;
  } catch (error) {
    if (isRefusal(error)) return false;
    throw error;
  }
}
