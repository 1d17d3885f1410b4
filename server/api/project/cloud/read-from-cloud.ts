import { isObject, type JsonObject } from "../../../../common/json.js";
import type { ProjectMeta } from "../../../../common/records/project.js";
import { RpcError } from "../../../lib/rpc-error.js";
import type { AnswerShape } from "../../../store/cloud/answer-shapes.js";
import { askCloud } from "../../../store/cloud/ask-cloud.js";
import { nullIfMissing, reasonOr } from "../../../store/cloud/cloud-error.js";
import type { CloudAccess } from "../../../store/context.js";
import { foreignBrainMessage } from "../../../store/projects/cloud-binding.js";

/** Returns the fields of an answer. Empty if it isn't an object. */
export function fieldsOf(answer: unknown): JsonObject {
  return isObject(answer) ? answer : {};
}

/** Reads optional information for a screen. Null if there is no cloud, or if an older cloud doesn't have it. */
export async function readFromCloud<T>(
  cloud: CloudAccess | null,
  path: string,
  answer: AnswerShape<T>,
): Promise<T | null> {
  return cloud && nullIfMissing(askCloud(cloud, path, answer));
}

/** Throws if the project belongs to another organization's cloud. */
export function assertOfThisCloud(project: ProjectMeta | null, { workersUrl }: CloudAccess): void {
  const message = project && foreignBrainMessage(project, workersUrl);
  if (message) throw new RpcError("CONFLICT", message);
}

/** Describes a refusal as a part of a longer sentence. */
export const DESCRIBE_STATUS = reasonOr((status) => `HTTP ${status}`);

/** Returns why a request failed, as a part of a sentence. */
export function reasonOf(error: unknown): string {
  const message = error instanceof Error ? error.message : "";
  return message.replace(/\.$/, "") || "fetch failed";
}
