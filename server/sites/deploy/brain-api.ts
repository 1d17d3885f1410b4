import { isObject, parseJson } from "../../../common/json.js";
import type { AppConfig } from "../../../common/records/config.js";
import { CLOUD_SILENCE_LIMIT_MS, cloudFetch, withSilenceLimit } from "../../store/cloud/cloud-fetch.js";
import {
  platformCloudConfig,
  usableCloud,
  withoutTrailingSlashes,
} from "../../store/cloud/platform-cloud-config.js";

/** A request that the team cloud refused or never got. */
export class BrainError extends Error {
  override name = "BrainError";

  constructor(
    /** 0 when nothing is connected, or nobody answered. */
    readonly status: number,
    sentence: string,
    readonly body: Record<string, unknown> | null = null,
  ) {
    super(sentence);
  }
}

export const NOT_CONNECTED = "Not connected to an organization brain.";
const UNREACHABLE = "Could not reach the organization brain.";

/**
 * The JSON of an answer. Always from the machine's own team cloud: the list of sites comes from there, and in the cloud
 * of a client that the user has switched to, a site's id means nothing or another site.
 */
export async function brainApi(
  config: Pick<AppConfig, "cloud">,
  path: string,
  {
    signal,
    limitMs = CLOUD_SILENCE_LIMIT_MS,
    send,
    ...init
  }: Omit<RequestInit, "signal"> & BrainOptions = {},
): Promise<unknown> {
  const cloud = usableCloud(platformCloudConfig(config));
  if (!cloud) throw new BrainError(0, NOT_CONNECTED);
  const url = `${withoutTrailingSlashes(cloud.workersUrl)}${path}`;
  let answer: { status: number; ok: boolean; text: string };
  try {
    answer = await withSilenceLimit(async (silence) => {
      const stop = signal ? AbortSignal.any([signal, silence]) : silence;
      const response = await cloudFetch(cloud, url, { ...init, signal: stop }, send);
      return { status: response.status, ok: response.ok, text: await response.text() };
    }, limitMs);
  } catch {
    signal?.throwIfAborted();
    throw new BrainError(0, UNREACHABLE);
  }
  const body = parseJson(answer.text);
  if (answer.ok) return body;
  const fields = isObject(body) ? body : null;
  const sentence = typeof fields?.error === "string" ? fields.error : `The brain answered ${answer.status}.`;
  throw new BrainError(answer.status, sentence, fields);
}

interface BrainOptions {
  /** The caller's own end; its reason is thrown as it is. */
  signal?: AbortSignal;
  /** How long the whole exchange may take. Files need more than a question does. */
  limitMs?: number;
  /** Brings the body, where that is a file. */
  send?: typeof fetch;
}

export type BrainRequest = typeof brainApi;
