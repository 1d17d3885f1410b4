import { addressPart } from "../../lib/plain-name.js";
import { formatApiError } from "../../store/cloud/api-error.js";
import { cloudFetch, jsonRequest, withSilenceLimit } from "../../store/cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../store/context.js";
import { bearer } from "../../store/tokens/bearer.js";

/** The team cloud refused a request to its memory. */
class MemoryApiError extends Error {
  override name = "MemoryApiError";
  readonly status: number;

  constructor(message: string, status: number) {
    super(message);
    this.status = status;
  }
}

export interface MemoryClientOptions extends CloudAccess {
  /** Sends a request once more when its token was refused and this machine stores a newer one. */
  retryRefusedToken?: boolean;
}

/** What the team remembers, in the team cloud. */
export class MemoryCloudClient {
  private readonly address: string;
  private readonly access: { apiToken: string };
  private readonly retryRefusedToken: boolean;

  constructor({ workersUrl, apiToken, retryRefusedToken = false }: MemoryClientOptions) {
    this.address = withoutTrailingSlashes(workersUrl);
    this.access = { apiToken };
    this.retryRefusedToken = retryRefusedToken;
  }

  /** Hands over words from which the team cloud makes memories in its own time. */
  capture(slug: string, text: string, taskId?: string): Promise<unknown> {
    const project = addressPart(slug, "project");
    return this.request("POST", `/api/projects/${project}/memory/capture`, { text, taskId });
  }

  private async request(method: string, path: string, body?: unknown): Promise<unknown> {
    const response = await this.send(`${this.address}${path}`, jsonRequest(method, body));
    if (response.ok) return response.json();
    const { status } = response;
    const message = await response.json().then(
      (answer) => formatApiError(answer, status, ""),
      () => `Memory API error: ${status}`,
    );
    throw new MemoryApiError(message, status);
  }

  private send(url: string, init: RequestInit): Promise<Response> {
    if (this.retryRefusedToken) return cloudFetch(this.access, url, init);
    const headers = new Headers(init.headers);
    headers.set("authorization", bearer(this.access.apiToken));
    return withSilenceLimit((signal) => fetch(url, { ...init, headers, signal }));
  }
}
