import { z } from "zod";
import type { ReviewComment } from "../../../common/reviews/comment.js";
import { type ReviewSite, reviewSiteSchema } from "../../../common/reviews/site.js";
import { slugRefusal } from "../../../common/team-project.js";
import type { AgentsContext } from "../../agents/context.js";
import { logFailure } from "../../lib/log.js";
import { addressPart } from "../../lib/plain-name.js";
import { RpcError } from "../../lib/rpc-error.js";
import {
  type CloudConnection,
  cloudGet,
  cloudRequest,
  requireCloudConnection,
  unreadableAnswer,
} from "../../store/cloud/cloud-api.js";
import { cloudFetch } from "../../store/cloud/cloud-fetch.js";
import { orgReviewBaseUrl } from "../../store/cloud/feature-gates.js";
import { setCloudSynced } from "../../store/projects/set-cloud-synced.js";
import { readComments } from "./read-comments.js";

const PATH = "/api/review-sites";

type SiteRow = z.infer<typeof reviewSiteSchema>;

/** The live sites that clients review. Null where the team cloud offers no such reviews. */
export async function listReviewSites(cloud: CloudConnection): Promise<SiteRow[] | null> {
  const response = await cloudFetch(cloud, cloud.baseUrl + PATH);
  const body: unknown = await response.json().catch(() => null);
  if (response.status === 404) return null;
  if (!response.ok) {
    const { error } = Object(body);
    const sentence =
      typeof error === "string" ? error : `Review sites endpoint failed: HTTP ${response.status}`;
    throw new RpcError(response.status === 403 ? "FORBIDDEN" : "INTERNAL_SERVER_ERROR", sentence);
  }
  if (body === null) throw unreadableAnswer();
  const { sites } = Object(body);
  const rows = z.array(z.unknown()).safeParse(sites ?? []);
  if (!rows.success) throw unreadableAnswer();
  return rows.data.flatMap((site) => reviewSiteSchema.safeParse(site).data ?? []);
}

export function reviewSiteLink(base: string, token: string): string {
  return `${base}/site/${encodeURIComponent(token)}`;
}

/** The address below which clients review. */
export function requireReviewLinks({ config }: Pick<AgentsContext, "config">): string {
  const base = orgReviewBaseUrl(config);
  if (base) return base;
  throw new RpcError("PRECONDITION_FAILED", "Review links are not set up for your organization.");
}

export async function reviewSites(ctx: AgentsContext): Promise<{ enabled: boolean; sites: ReviewSite[] }> {
  const base = orgReviewBaseUrl(ctx.config);
  const sites = base ? await listReviewSites(requireCloudConnection(ctx)) : null;
  if (!base || !sites) return { enabled: false, sites: [] };
  return { enabled: true, sites: sites.map((site) => withLink(base, site)) };
}

const withLink = (base: string, site: SiteRow): ReviewSite => ({
  ...site,
  link: reviewSiteLink(base, site.token),
});

function siteOf(base: string, answer: unknown): ReviewSite {
  const site = reviewSiteSchema.safeParse(answer);
  if (!site.success) throw unreadableAnswer();
  return withLink(base, site.data);
}

export interface NewReviewSite {
  url: string;
  name: string;
  /** One of the two. */
  projectSlug?: string;
  newProjectName?: string;
}

/** Makes the link for a live site. A new project comes onto this machine with its board. */
export async function createReviewSite(
  ctx: AgentsContext,
  { url, name, projectSlug, newProjectName }: NewReviewSite,
): Promise<ReviewSite & { projectRegistered: boolean }> {
  const base = requireReviewLinks(ctx);
  const { registry } = ctx;
  const project = projectSlug
    ? { projectSlug: (await registry.resolveSlug(projectSlug)) ?? projectSlug }
    : { newProjectName, avoidSlugs: registry.slugsInUse() };
  const answer = await cloudRequest(requireCloudConnection(ctx), PATH, "POST", { url, name, ...project });
  const site = siteOf(base, answer);
  const projectRegistered = newProjectName
    ? await registerProject(ctx, site.project_slug, newProjectName.trim())
    : false;
  return { ...site, projectRegistered };
}

async function registerProject(ctx: AgentsContext, slug: string, name: string): Promise<boolean> {
  try {
    if (ctx.registry.slugsInUse().includes(slug)) return false;
    const refusal = slugRefusal({ name, slug });
    if (refusal) throw new Error(refusal);
    await ctx.registry.add("", name, null, slug);
    await setCloudSynced(ctx, slug, true);
    return true;
  } catch (error) {
    logFailure("reviewSites.create", `could not register ${slug} here`, error);
    return false;
  }
}

export async function updateReviewSite(
  ctx: AgentsContext,
  { id, ...changes }: { id: string; name?: string; enabled?: boolean },
): Promise<ReviewSite> {
  const base = requireReviewLinks(ctx);
  const path = `${PATH}/${addressPart(id)}`;
  return siteOf(base, await cloudRequest(requireCloudConnection(ctx), path, "PATCH", changes));
}

/** Gives the site a new link. The old one is dead from then on. */
export async function rotateReviewSite(ctx: AgentsContext, { id }: { id: string }): Promise<ReviewSite> {
  const base = requireReviewLinks(ctx);
  const cloud = requireCloudConnection(ctx);
  await cloudRequest(cloud, `${PATH}/${addressPart(id)}/rotate`, "POST");
  const site = (await listReviewSites(cloud))?.find((row) => row.id === id);
  if (!site) throw new RpcError("NOT_FOUND", "Site not found");
  return withLink(base, site);
}

/** Gives how many requests went with the site. */
export async function deleteReviewSite(ctx: AgentsContext, { id }: { id: string }) {
  const answer = await cloudRequest(requireCloudConnection(ctx), `${PATH}/${addressPart(id)}`, "DELETE");
  const { requests } = Object(answer);
  return { requests: typeof requests === "number" ? requests : 0 };
}

export async function requestsOnSite(ctx: AgentsContext, { id }: { id: string }): Promise<ReviewComment[]> {
  return readComments(await cloudGet(requireCloudConnection(ctx), `${PATH}/${addressPart(id)}/requests`));
}
