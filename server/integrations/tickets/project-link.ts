import { isObject, parseJson } from "../../../common/json.js";
import { errorMessage } from "../../lib/log.js";
import { cloudFetch, jsonRequest } from "../../store/cloud/cloud-fetch.js";
import {
  type CloudSettings,
  usableCloud,
  withoutTrailingSlashes,
} from "../../store/cloud/platform-cloud-config.js";
import { parseStatusMap, type TicketStatusMap } from "./status-map.js";

/** Which project of the ticket service a board belongs to. The team shares it through the team cloud. */
export interface MarrowbyProjectLink {
  enabled: boolean;
  projectKey: string | null;
  projectName: string | null;
  statusMap: TicketStatusMap | null;
}

/** "linked" only says that there is a record; it may name no project yet. */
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
  const limit = AbortSignal.timeout(timeoutMs);
  try {
    const init = { signal: signal ? AbortSignal.any([signal, limit]) : limit };
    const response = await cloudFetch({ ...access }, linkUrl(access.workersUrl, slug), init, fetchFn);
    if (response.ok) return { state: "linked", link: parseProjectLink(await response.json()) };
    await response.body?.cancel();
    if (response.status === 404) return { state: "none" };
    return { state: "unreadable", reason: `Voxbury answered HTTP ${response.status}` };
  } catch (error) {
    const isLate = limit.aborted && !signal?.aborted;
    const reason = isLate ? `Voxbury did not answer within ${timeoutMs / 1000} s` : errorMessage(error);
    return { state: "unreadable", reason };
  }
}

/** Keys that the patch leaves out stay as they are; null clears one. */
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
  const init = { ...jsonRequest("PUT", patch), signal: AbortSignal.timeout(LIMIT_MS) };
  const response = await cloudFetch({ ...access }, linkUrl(access.workersUrl, slug), init, fetchFn);
  const answer = parseJson(await response.text());
  if (!response.ok || !isObject(answer)) {
    const sentence = isObject(answer) && typeof answer.error === "string" ? answer.error : "";
    throw new Error(sentence || `Voxbury did not save the Marrowby link (HTTP ${response.status}).`);
  }
  if (patch.statusMap !== undefined && !("statusMap" in answer)) {
    throw new Error(
      "This Voxbury brain cannot store a status mapping yet. Ask whoever runs it to deploy the latest Worker.",
    );
  }
  return parseProjectLink(answer);
}

function linkUrl(workersUrl: string, slug: string): string {
  return `${withoutTrailingSlashes(workersUrl)}/api/projects/${encodeURIComponent(slug)}/marrowby`;
}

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

/** Null also while the link is turned off. */
export function linkedProjectKey(link: MarrowbyProjectLink | null): string | null {
  return link?.enabled ? link.projectKey : null;
}

/** Why nobody knows whether a board has a link. */
export function unreadableLink(reason: string): Error {
  return new Error(
    `Voxbury could not be reached to read this project's Marrowby link (${reason}). Try again.`,
  );
}
