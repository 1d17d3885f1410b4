import { isObject, type JsonObject } from "../../../common/json.js";
import { anObject } from "../../store/cloud/answer-shapes.js";
import { askCloud, CLOUD_SILENCE_LIMIT_MS } from "../../store/cloud/ask-cloud.js";
import { nullIfMissing, reasonOr } from "../../store/cloud/cloud-error.js";
import type { CloudAccess } from "../../store/context.js";

export interface DocsCandidate {
  id: string;
  ecosystem: string;
  repo_url: string;
}

export interface LibraryDocs {
  /** All other values mean a failure. */
  status: "ready" | "indexing" | (string & {});
  markdown?: string;
  retryAfterMs?: number;
  error?: string;
}

export interface DocsQuestion {
  id: string;
  topic: string;
  /** The maximum length of the answer. */
  tokens?: number;
}

/** Asks the team cloud for the documentation of libraries. */
export class DocsCloudClient {
  private readonly access: CloudAccess;

  constructor(
    { workersUrl, apiToken }: CloudAccess,
    private readonly silenceMs = CLOUD_SILENCE_LIMIT_MS,
  ) {
    this.access = { workersUrl, apiToken };
  }

  /** Searches for a library. The team cloud then starts to read the documentation of what it finds. */
  async resolve(keyword: string): Promise<{ candidates: DocsCandidate[] }> {
    const { candidates } = await this.post("/resolve", { name: withoutVersion(keyword) });
    return { candidates: Array.isArray(candidates) ? candidates.filter(isCandidate) : [] };
  }

  /** Returns a library's documentation about a topic. Null if the team cloud doesn't support this request. */
  async get(question: DocsQuestion): Promise<LibraryDocs | null> {
    const answer = await nullIfMissing(this.post("/get", question));
    if (!answer) return null;
    const { status, markdown, retryAfterMs, error } = answer;
    return {
      status: String(status),
      ...(typeof markdown === "string" && { markdown }),
      ...(typeof retryAfterMs === "number" && { retryAfterMs }),
      ...(typeof error === "string" && { error }),
    };
  }

  private post(path: string, json: object): Promise<JsonObject> {
    const explain = reasonOr((status) => `Docs API error: ${status}`);
    const request = { method: "POST", json, silenceMs: this.silenceMs, explain };
    return askCloud(this.access, `/api/docs${path}`, anObject(), request);
  }
}

function isCandidate(row: unknown): row is DocsCandidate {
  return isObject(row) && typeof row.id === "string";
}

/** Removes a version from the end: "react 18" and "next v15.1" are the libraries "react" and "next". */
function withoutVersion(keyword: string): string {
  return keyword.trim().replace(/(?<!\s)\s+v?\d[\w.-]*$/i, "");
}
