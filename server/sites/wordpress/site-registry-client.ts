/*
 * Talks to the team cloud about the WordPress sites a team shares. Reading returns the entries
 * that pass the shape check, while saving and removing share one private method that addresses a
 * single site by its id. That method also takes the passwords it has just sent out of the text of
 * a refusal.
 */
import { isWordpressSite, type WordpressSiteEntry } from "../../../common/records/wordpress-site.js";
import { addressPart } from "../../lib/plain-name.js";
import { anObject, NOTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { type DescribeRefusal, describeRefusal } from "../../store/cloud/cloud-error.js";
import type { CloudAccess } from "../../store/context.js";

const LIMIT_MS = 15_000;
const PATH = "/api/wordpress-sites";

/** Reads and changes the WordPress sites that a team shares. */
export class SiteRegistryClient {
  constructor(private readonly cloud: CloudAccess) {}

  async list(): Promise<WordpressSiteEntry[]> {
    const { sites } = await askCloud(this.cloud, PATH, anObject(), { silenceMs: LIMIT_MS });
    // An answer without an array counts as an empty list. Entries are checked one by one, so a
    // malformed one doesn't hide the others.
    return Array.isArray(sites) ? sites.filter(isWordpressSite) : [];
  }

  /** Passwords that the entry leaves out stay as they are. */
  upsert(entry: WordpressSiteEntry): Promise<void> {
    return this.change("PUT", entry.id, entry);
  }

  remove(id: string): Promise<void> {
    return this.change("DELETE", id);
  }

  private change(method: string, id: string, entry?: WordpressSiteEntry): Promise<void> {
    const explain: DescribeRefusal = (...refusal) => withoutPasswords(describeRefusal(...refusal), entry);
    const request = { method, json: entry, silenceMs: LIMIT_MS, explain };
    return askCloud(this.cloud, `${PATH}/${addressPart(id, "site")}`, NOTHING, request);
  }
}

/** Removes the passwords from an error, because it may repeat what it refuses. */
function withoutPasswords(text: string, entry: WordpressSiteEntry | undefined): string {
  const secrets = [entry?.password, entry?.wpAppPassword].filter((secret) => secret !== undefined);
  // Empty passwords are skipped, because `replaceAll` with an empty search text would put "…"
  // around every character: "ab" would become "…a…b…".
  return secrets.reduce((rest, secret) => (secret ? rest.replaceAll(secret, "…") : rest), text);
}
