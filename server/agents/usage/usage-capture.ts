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

/** What every report contains about a session. */
export interface SessionSpan {
  taskId: string;
  /** Undefined for work that belongs to no project. */
  projectSlug?: string;
  /** How long the session worked. Undefined if unknown. */
  durationMs?: number;
  startedAt?: string;
}

/** Reports to the team cloud what a session used, according to its conversation. Never throws. */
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

/**
 * Reports a session of an agent that stores no conversation: only that there was one, and how long it took. Never
 * throws.
 */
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

/** Sends only the activity times of a session that the cloud already knows. True if the cloud accepted them. */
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

/**
 * Returns the access to the team cloud. Null if there is none. Reads the configuration each time, so that this works in
 * any process.
 */
export async function teamCloud(): Promise<TeamCloud | null> {
  // Treat a damaged configuration as if there were no cloud. The user gets the error when changing a setting.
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

/** Sends a report. Returns false if the cloud refused it, and throws if the cloud didn't answer. */
async function post(cloud: TeamCloud, path: string, json: unknown): Promise<boolean> {
  try {
    await askCloud(cloud, path, NOTHING, { method: "POST", json, silenceMs: POST_LIMIT_MS });
    return true;
  } catch (error) {
    if (isRefusal(error)) return false;
    throw error;
  }
}
