import { z } from "zod";
import type { DeployedSite, SiteChanges } from "../../../common/records/deployed-site.js";
import { addressPart } from "../../lib/plain-name.js";
import { ANYTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import type { CloudAccess } from "../../store/context.js";

const PATH = "/api/deployed-sites";

const text = z.string().nullish().catch(null);

/** A row keeps its other fields if one is invalid, and an invalid row doesn't affect the others. */
const rowSchema = z.looseObject({
  // Some clouds have numbers as ids.
  id: z.union([z.string().min(1), z.number()]).transform(String),
  name: z.string().catch(""),
  clientSlug: text,
  repo: text,
  repoPath: text,
  liveUrl: text,
  status: text,
  platform: text,
  wpSiteId: text,
  lastDeployedAt: text,
});

/** Sends a request to the team cloud and returns the JSON of its answer. Throws if the cloud refuses. */
export type AskForSites = (
  method: "GET" | "POST" | "PATCH",
  path: string,
  body?: unknown,
) => Promise<unknown>;

/** The team's list of client websites. */
export interface DeployedSites {
  list(): Promise<DeployedSite[]>;
  /** Returns the id of the new row; null if the cloud doesn't report it. */
  create(site: SiteChanges & { name: string }): Promise<string | null>;
  update(id: string, changes: SiteChanges): Promise<void>;
}

export function deployedSites(cloud: CloudAccess): DeployedSites {
  return deployedSitesBy((method, path, json) => askCloud(cloud, path, ANYTHING, { method, json }));
}

/** Like `deployedSites`, but sends its requests with `ask`, for callers that report refusals in their own way. */
export function deployedSitesBy(ask: AskForSites): DeployedSites {
  return {
    async list() {
      const { sites }: { sites?: unknown } = Object(await ask("GET", PATH));
      return Array.isArray(sites) ? sites.flatMap((site) => rowSchema.safeParse(site).data ?? []) : [];
    },
    async create(site) {
      const { id }: { id?: unknown } = Object(await ask("POST", PATH, site));
      return typeof id === "string" || typeof id === "number" ? String(id) : null;
    },
    async update(id, changes) {
      await ask("PATCH", `${PATH}/${addressPart(id, "site")}`, changes);
    },
  };
}
