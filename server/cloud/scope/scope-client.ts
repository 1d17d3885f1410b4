import {
  type ScopeLink,
  type ScopeMatchMode,
  type ScopeState,
  scopeStateSchema,
} from "../../../common/records/scope.js";
import { errorMessage } from "../../lib/log.js";
import { addressPart } from "../../lib/plain-name.js";
import { CLOUD_LONG_LIMIT_MS, cloudFetch, jsonRequest } from "../../store/cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../store/context.js";

/** The team cloud refused a request. */
export class ScopeRequestError extends Error {
  override name = "ScopeRequestError";
  readonly status: number;
  /** A word for the reason that programs can read. */
  override readonly cause: string | undefined;
  /** What else it said. */
  readonly payload: Record<string, unknown>;

  constructor(status: number, { error, cause, ...payload }: Record<string, unknown>) {
    super(typeof error === "string" && error ? error : `Voxbury refused the request (HTTP ${status}).`);
    this.status = status;
    this.cause = typeof cause === "string" ? cause : undefined;
    this.payload = payload;
  }
}

/** The team cloud's answer is not what this version can read. */
export class ScopeUnreadableError extends Error {
  override name = "ScopeUnreadableError";
}

/** The team cloud did not answer, or is out of order. */
export class ScopeUnreachableError extends Error {
  override name = "ScopeUnreachableError";
}

export type ScopeFlagResolution =
  { action: "in_scope"; itemId: string } | { action: "out_confirmed" } | { action: "dismissed" };

export interface WorkToMatch {
  text: string;
  kind: "card" | "commit" | "prompt";
  ref?: string;
  title?: string;
  /** Whether the team cloud keeps what it finds. */
  record: boolean;
}

/** One project's agreed scope in the team cloud. */
export class ScopeClient {
  private readonly address: string;
  /** The token in here is replaced when the cloud refuses it and this machine stores a newer one. */
  private readonly access: { apiToken: string };

  constructor({ workersUrl, apiToken }: CloudAccess, slug: string) {
    this.address = `${withoutTrailingSlashes(workersUrl)}/api/projects/${addressPart(slug)}/sow`;
    this.access = { apiToken };
  }

  async get(signal?: AbortSignal): Promise<ScopeState> {
    const state = scopeStateSchema.safeParse(await this.request("GET", "", undefined, signal));
    if (!state.success) throw new ScopeUnreadableError(state.error.message);
    return state.data;
  }

  save(body: unknown): Promise<unknown> {
    return this.request("PUT", "", body, undefined, CLOUD_LONG_LIMIT_MS);
  }

  setMatchMode(matchMode: ScopeMatchMode): Promise<unknown> {
    return this.request("PATCH", "/settings", { matchMode });
  }

  link(
    link: Pick<ScopeLink, "itemId" | "kind" | "ref" | "title" | "source"> & { prState?: string },
  ): Promise<unknown> {
    return this.request("POST", "/links", link);
  }

  unlink(linkId: string): Promise<unknown> {
    return this.request("DELETE", `/links/${addressPart(linkId)}`);
  }

  resolveFlag(flagId: string, resolution: ScopeFlagResolution): Promise<unknown> {
    return this.request("POST", `/flags/${addressPart(flagId)}/resolve`, resolution);
  }

  /** Read the answer with `scopeMatchSchema`. */
  match(work: WorkToMatch, signal?: AbortSignal): Promise<unknown> {
    return this.request("POST", "/match", work, signal, CLOUD_LONG_LIMIT_MS);
  }

  private async request(
    method: string,
    path: string,
    body?: unknown,
    signal?: AbortSignal,
    limitMs?: number,
  ): Promise<unknown> {
    let status: number;
    let answer: unknown;
    try {
      const init = { ...jsonRequest(method, body), signal };
      const response = await cloudFetch(this.access, `${this.address}${path}`, init, undefined, limitMs);
      status = response.status;
      if (response.ok) return await answerOf(response);
      answer = await response.json().catch(() => null);
    } catch (error) {
      throw new ScopeUnreachableError(errorMessage(error));
    }
    if (status >= 500) throw new ScopeUnreachableError(`HTTP ${status}`);
    throw new ScopeRequestError(status, Array.isArray(answer) ? {} : { ...Object(answer) });
  }
}

/** A change may be confirmed without a word. */
async function answerOf(response: Response): Promise<unknown> {
  const text = await response.text();
  return text.trim() === "" ? null : JSON.parse(text);
}
