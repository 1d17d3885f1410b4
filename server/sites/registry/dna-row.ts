import { withoutMark } from "../../../common/designs/slugs.js";
import { isObject, type JsonObject } from "../../../common/json.js";
import { oneLine } from "../../../common/one-line.js";
import type { DeployedSite, SiteChanges } from "../../../common/records/deployed-site.js";
import type { DeployInfo, RepoDesign } from "../repo/repo-designs.js";

/** The fields that a registration writes for a design. */
export interface DnaFields {
  client: string;
  title: string;
  design: string;
  repo: string;
  updatedAt: string;
  deploy?: Partial<DeployInfo>;
}

const ORDER = ["client", "title", "design", "repo", "updatedAt", "version", "previewUrl", "sourceCardId"];

/**
 * Returns the text of a design's `dna.json`. Keeps all other fields of the old file, because the design's card is found
 * through them.
 */
export function dnaFileContent(known: JsonObject, { deploy, ...fields }: DnaFields): string {
  const before = isObject(known.deploy) ? known.deploy : {};
  const filled = Object.entries({ ...before, ...deploy }).filter(([, value]) => value);
  const { deploy: _, ...rest }: JsonObject = { ...known, ...fields };
  const first = ORDER.filter((key) => rest[key] !== undefined && rest[key] !== null);
  const record = {
    ...Object.fromEntries(first.map((key) => [key, rest[key]])),
    ...Object.fromEntries(Object.entries(rest).filter(([key]) => !ORDER.includes(key))),
    ...(filled.length > 0 && { deploy: Object.fromEntries(filled) }),
  };
  return `${JSON.stringify(record, null, 2)}\n`;
}

type DnaRow = SiteChanges & Pick<DeployedSite, "name">;

/**
 * Returns a site's row for the list of sites, as the `dna.json` in its repository describes it. A site without an
 * address counts as not live. Puts each text on one line, because agents read the row and a stranger may have written
 * the file.
 */
export function rowFromDna(
  repo: string,
  repoPath: string,
  { title, client, deploy }: Pick<RepoDesign, "title" | "client" | "deploy">,
): DnaRow {
  const address = deploy?.liveUrl?.trim() ?? "";
  const liveUrl = /^https?:\/\/\S+$/i.test(address) ? address : null;
  return {
    name: oneLine(withoutMark(title)),
    clientSlug: oneLine(client),
    repo,
    repoPath,
    ...(liveUrl && { liveUrl }),
    status: liveUrl ? "deployed" : "candidate",
  };
}

/**
 * Returns the changes for an existing row. Keeps its status if the `dna.json` has no address, because the site may have
 * gone live in another way.
 */
export function changesFromDna({ liveUrl, status, ...row }: DnaRow): SiteChanges {
  return liveUrl ? { ...row, liveUrl, status } : row;
}
