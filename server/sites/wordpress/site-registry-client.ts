import { isWordpressSite, type WordpressSiteEntry } from "../../../common/records/wordpress-site.js";
import { addressPart } from "../../lib/plain-name.js";
import { readAnswer } from "../../store/cloud/cloud-api.js";
import { cloudFetch, jsonRequest } from "../../store/cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../store/context.js";

const LIMIT_MS = 15_000;
const SHOWN_CHARACTERS = 200;
const PATH = "/api/wordpress-sites";

/** The WordPress sites that a team shares. */
export class SiteRegistryClient {
  constructor(private readonly cloud: CloudAccess) {}

  async list(): Promise<WordpressSiteEntry[]> {
    const { sites }: { sites?: unknown } = Object(await this.ask("GET", PATH));
    return Array.isArray(sites) ? sites.filter(isWordpressSite) : [];
  }

  /** The cloud keeps passwords that the entry leaves out. */
  async upsert(entry: WordpressSiteEntry): Promise<void> {
    await this.ask("PUT", `${PATH}/${addressPart(entry.id, "site")}`, entry);
  }

  async remove(id: string): Promise<void> {
    await this.ask("DELETE", `${PATH}/${addressPart(id, "site")}`);
  }

  private async ask(method: string, path: string, entry?: WordpressSiteEntry): Promise<unknown> {
    const request = entry ? jsonRequest(method, entry) : { method };
    const init = { ...request, signal: AbortSignal.timeout(LIMIT_MS) };
    const url = withoutTrailingSlashes(this.cloud.workersUrl) + path;
    const response = await cloudFetch(this.cloud, url, init);
    if (response.ok) return readAnswer(response);
    const text = withoutPasswords(await response.text(), entry).slice(0, SHOWN_CHARACTERS);
    throw new Error(`site registry ${method} ${path} failed: ${response.status} ${text}`);
  }
}

/** A refusal may repeat what it refuses. */
function withoutPasswords(text: string, entry: WordpressSiteEntry | undefined): string {
  const secrets = [entry?.password, entry?.wpAppPassword].filter((secret) => secret !== undefined);
  return secrets.reduce((rest, secret) => (secret ? rest.replaceAll(secret, "…") : rest), text);
}
