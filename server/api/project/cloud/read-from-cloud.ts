import { isObject, type JsonObject } from "../../../../common/json.js";
import type { ProjectMeta } from "../../../../common/records/project.js";
import { RpcError } from "../../../lib/rpc-error.js";
import type { AnswerShape } from "../../../store/cloud/answer-shapes.js";
import { askCloud } from "../../../store/cloud/ask-cloud.js";
import { nullIfMissing, orElse } from "../../../store/cloud/cloud-error.js";
import type { CloudAccess } from "../../../store/context.js";
import { foreignBrainMessage } from "../../../store/projects/cloud-binding.js";

/** What an answer holds by name; nothing when it is no object. */
export function fieldsOf(answer: unknown): JsonObject {
  return isObject(answer) ? answer : {};
}

/** For what only adds to a screen that works without: null where there is no cloud, or an older one that lacks it. */
export async function readFromCloud<T>(
  cloud: CloudAccess | null,
  path: string,
  answer: AnswerShape<T>,
): Promise<T | null> {
  return cloud && nullIfMissing(askCloud(cloud, path, answer));
}

/** A project that is kept in another organization's cloud must not be mixed up with one of this cloud. */
export function assertOfThisCloud(project: ProjectMeta | null, { workersUrl }: CloudAccess): void {
  const message = project && foreignBrainMessage(project, workersUrl);
  if (message) throw new RpcError("CONFLICT", message);
}

/** For refusals that stand within a sentence about a project's move. */
export const TELL_STATUS = orElse((status) => `HTTP ${status}`);

/** Why a request failed, to stand within a sentence. */
export function reasonOf(error: unknown): string {
  const message = error instanceof Error ? error.message : "";
  return message.replace(/\.$/, "") || "fetch failed";
}
