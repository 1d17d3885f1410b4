import { isObject } from "../../../common/json.js";
import { errorMessage } from "../../lib/log.js";
import { anObject } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { isRefusal, nullIfMissing, reasonOr } from "../../store/cloud/cloud-error.js";
import { type CloudSettings, usableCloud } from "../../store/cloud/platform-cloud-config.js";
import { parseStatusMap, type TicketStatusMap } from "./status-map.js";

/** The Marrowby project that a board belongs to. The team shares this through the team cloud. */
export interface MarrowbyProjectLink {
  enabled: boolean;
  projectKey: string | null;
  projectName: string | null;
  statusMap: TicketStatusMap | null;
}

/** "linked": there is a record, but it may not name a project yet. */
export type ProjectLinkRead =
  | { state: "none" }
  | { state: "linked"; link: MarrowbyProjectLink }
  | { state: "unreadable"; reason: string };

export type LinkPatch = { [Key in keyof MarrowbyProjectLink]?: MarrowbyProjectLink[Key] | undefined };

const LIMIT_MS = 10_000;

interface ReadOptions {
  timeoutMs?: number | undefined;
  signal?: AbortSignal | undefined;
  fetchFn?: typeof fetch | undefined;
}

export async function readProjectLinkResult(
  cloud: CloudSettings | null,
  slug: string,
  { timeoutMs = LIMIT_MS, signal, fetchFn }: ReadOptions = {},
): Promise<ProjectLinkRead> {
  const access = usableCloud(cloud);
  if (!access) return { state: "none" };
  try {
    const request = { silenceMs: timeoutMs, signal, ...(fetchFn && { send: fetchFn }) };
    const answer = await nullIfMissing(askCloud({ ...access }, linkPath(slug), anObject(), request));
    return answer === null ? { state: "none" } : { state: "linked", link: parseProjectLink(answer) };
  } catch (error) {
    const reason = isRefusal(error) ? `Voxbury answered HTTP ${error.status}` : errorMessage(error);
    return { state: "unreadable", reason: reason.replace(/\.$/, "") };
  }
}

/**
 * Changes a board's link for the whole team. Fields that the patch leaves out stay as they are. Null clears a field.
 */
export async function writeProjectLink(
  cloud: CloudSettings | null,
  slug: string,
  patch: LinkPatch,
  fetchFn?: typeof fetch,
): Promise<MarrowbyProjectLink> {
  const access = usableCloud(cloud);
  if (!access) {
    throw new Error("The Marrowby link is shared through Voxbury, and Voxbury sync is not configured.");
  }
  const answer = await askCloud({ ...access }, linkPath(slug), anObject(), {
    method: "PUT",
    json: patch,
    silenceMs: LIMIT_MS,
    explain: reasonOr((status) => `Voxbury did not save the Marrowby link (HTTP ${status}).`),
    ...(fetchFn && { send: fetchFn }),
  });
  if (patch.statusMap !== undefined && !("statusMap" in answer)) {
    throw new Error(
      "This Voxbury brain cannot store a status mapping yet. Ask whoever runs it to deploy the latest Worker.",
    );
  }
  return parseProjectLink(answer);
}

const linkPath = (slug: string) => `/api/projects/${encodeURIComponent(slug)}/marrowby`;

export function parseProjectLink(answer: unknown): MarrowbyProjectLink {
  const { enabled, projectKey, projectName, statusMap } = isObject(answer) ? answer : {};
  const text = (value: unknown) => (typeof value === "string" && value) || null;
  return {
    enabled: enabled !== false,
    projectKey: text(projectKey),
    projectName: text(projectName),
    statusMap: parseStatusMap(statusMap),
  };
}

/** Returns the key of the linked Marrowby project. Null if there is none, or if the link is turned off. */
export function linkedProjectKey(link: MarrowbyProjectLink | null): string | null {
  return link?.enabled ? link.projectKey : null;
}

/** The error for a link that couldn't be read. */
export function unreadableLink(reason: string): Error {
  return new Error(
    `Voxbury could not be reached to read this project's Marrowby link (${reason}). Try again.`,
  );
}
