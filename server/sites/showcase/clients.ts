import { ownValue } from "../../../common/json.js";
import { ENDPOINTS } from "../../lib/endpoints.js";
import type { ShowcaseHistory, ShowcasePublish } from "./history-rules.js";

export interface ShowcaseClientName {
  slug: string;
  name: string;
}

const pagesHost = ENDPOINTS.staticPagesHost.replaceAll(".", "\\.");
/** Each version used to have its own host: "v3.acme.<host>". */
const OWN_HOST = new RegExp(`^https?://v(\\d+)\\.([a-z0-9][a-z0-9-]*)\\.${pagesHost}(?=$|[/?#])`, "i");
const OWN_PATH = /^https?:\/\/[^/?#]+\/([a-z0-9][a-z0-9-]*)\/v\d+(?=$|[/?#])/i;

/** Returns the version and the slug from an older address such as "v3.acme.<host>". Null for any other address. */
export function partsOfOwnHost(url: string): { version: number; slug: string } | null {
  const [, version, slug] = OWN_HOST.exec(url) ?? [];
  return version && slug ? { version: Number(version), slug: slug.toLowerCase() } : null;
}

/** Returns the client whose version an address shows; null if it doesn't name one. */
export function clientSlugOfPreviewUrl(url: string): string | null {
  return partsOfOwnHost(url)?.slug ?? OWN_PATH.exec(url)?.[1]?.toLowerCase() ?? null;
}

export function showcaseClientOf({
  url,
  projectSlug,
  projectName,
}: Pick<ShowcasePublish, "url" | "projectSlug" | "projectName">): ShowcaseClientName {
  const slug = partsOfOwnHost(url)?.slug;
  if (slug === undefined || slug === projectSlug.toLowerCase())
    return { slug: projectSlug.toLowerCase(), name: projectName };
  return { slug, name: clientName(slug) };
}

/** Returns "Blue Harbor" for "blue-harbor". */
export function clientName(slug: string): string {
  return slug.replace(/-/g, " ").replace(/(^|\s)\S/g, (letter) => letter.toUpperCase());
}

/** Returns each client once, with the name from its newest publish. */
export function showcaseClients({ publishes }: ShowcaseHistory): ShowcaseClientName[] {
  const clients = new Map<string, ShowcaseClientName>();
  for (const publish of publishes) {
    const client = showcaseClientOf(publish);
    if (!clients.has(client.slug)) clients.set(client.slug, client);
  }
  return [...clients.values()];
}

/**
 * Returns the client under which a publish is listed. This may differ from its own client, because users can list
 * several clients under one name.
 */
export function showcaseAliasKey(
  { slug, name }: ShowcaseClientName,
  aliases: Readonly<Record<string, string>>,
): { key: string; name: string } {
  const alias = ownValue(aliases, slug.toLowerCase());
  return alias ? { key: alias.toLowerCase(), name: alias } : { key: slug.toLowerCase(), name };
}

/** Returns the client's next version number, after all versions in these histories. */
export function nextShowcaseVersion(
  clientSlug: string,
  histories: readonly (ShowcaseHistory | null | undefined)[],
): number {
  let highest = 0;
  for (const publish of histories.flatMap((history) => history?.publishes ?? [])) {
    if (showcaseClientOf(publish).slug === clientSlug.toLowerCase())
      highest = Math.max(highest, publish.version);
  }
  return highest + 1;
}
