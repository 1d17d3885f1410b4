import { cloudFetch, jsonRequest } from "../../store/cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../store/context.js";

export interface DocsCandidate {
  id: string;
  ecosystem: string;
  repo_url: string;
}

/** The documentation of libraries, which the team cloud reads and keeps. */
export class DocsCloudClient {
  private readonly address: string;
  private readonly access: { apiToken: string };

  constructor({ workersUrl, apiToken }: CloudAccess) {
    this.address = `${withoutTrailingSlashes(workersUrl)}/api/docs`;
    this.access = { apiToken };
  }

  /** Looks for a library; the team cloud begins to read the documentation of what it finds. */
  resolve(keyword: string): Promise<{ candidates?: DocsCandidate[] }> {
    return this.post("/resolve", { name: withoutVersion(keyword) });
  }

  private async post<T>(path: string, body: unknown): Promise<T> {
    const response = await cloudFetch(this.access, `${this.address}${path}`, jsonRequest("POST", body));
    if (response.ok) return response.json();
    const { error }: { error?: unknown } = Object(await response.json().catch(() => null));
    throw new Error(typeof error === "string" && error ? error : `Docs API error: ${response.status}`);
  }
}

/** "react 18" and "next v15.1" are the libraries "react" and "next". */
function withoutVersion(keyword: string): string {
  return keyword.trim().replace(/\s+v?\d[\w.-]*$/i, "");
}
