import { isObject, type JsonObject, parseJson } from "../../../common/json.js";
import { unreadableAnswer } from "../../store/cloud/cloud-api.js";
import {
  CLOUD_SILENCE_LIMIT_MS,
  cloudFetch,
  jsonRequest,
  withSilenceLimit,
} from "../../store/cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../store/context.js";

export interface DocsCandidate {
  id: string;
  ecosystem: string;
  repo_url: string;
}

export interface LibraryDocs {
  /** Every other one is a failure. */
  status: "ready" | "indexing" | (string & {});
  markdown?: string;
  retryAfterMs?: number;
  error?: string;
}

export interface DocsQuestion {
  id: string;
  topic: string;
  /** How long the answer may be. */
  tokens?: number;
}

/** The documentation of libraries, which the team cloud reads and keeps. */
export class DocsCloudClient {
  private readonly address: string;
  private readonly access: { apiToken: string };

  constructor(
    { workersUrl, apiToken }: CloudAccess,
    private readonly silenceLimitMs = CLOUD_SILENCE_LIMIT_MS,
  ) {
    this.address = `${withoutTrailingSlashes(workersUrl)}/api/docs`;
    this.access = { apiToken };
  }

  /** Looks for a library; the team cloud begins to read the documentation of what it finds. */
  async resolve(keyword: string): Promise<{ candidates: DocsCandidate[] }> {
    const { candidates } = accepted(await this.post("/resolve", { name: withoutVersion(keyword) }));
    return { candidates: Array.isArray(candidates) ? candidates.filter(isCandidate) : [] };
  }

  /** Null where the team cloud answers such questions elsewhere. */
  async get(question: DocsQuestion): Promise<LibraryDocs | null> {
    const answer = await this.post("/get", question);
    if (answer.status === 404) return null;
    const { status, markdown, retryAfterMs, error } = accepted(answer);
    return {
      status: String(status),
      ...(typeof markdown === "string" && { markdown }),
      ...(typeof retryAfterMs === "number" && { retryAfterMs }),
      ...(typeof error === "string" && { error }),
    };
  }

  private post(path: string, body: unknown): Promise<Answer> {
    return withSilenceLimit(async (signal) => {
      const request = { ...jsonRequest("POST", body), signal };
      const response = await cloudFetch(this.access, `${this.address}${path}`, request);
      const { ok, status } = response;
      return { ok, status, json: parseJson(await response.text()) };
    }, this.silenceLimitMs);
  }
}

interface Answer {
  ok: boolean;
  status: number;
  /** Undefined when the body is no JSON. */
  json: unknown;
}

function accepted({ ok, status, json }: Answer): JsonObject {
  // A sign-in page of some network in between also answers with 200.
  if (ok && isObject(json)) return json;
  if (ok) throw unreadableAnswer();
  const error = isObject(json) && json.error;
  throw new Error(typeof error === "string" && error ? error : `Docs API error: ${status}`);
}

function isCandidate(row: unknown): row is DocsCandidate {
  return isObject(row) && typeof row.id === "string";
}

/** "react 18" and "next v15.1" are the libraries "react" and "next". */
function withoutVersion(keyword: string): string {
  return keyword.trim().replace(/\s+v?\d[\w.-]*$/i, "");
}
