/*
 * Manages the public review links of live sites, whose rows are stored in the team cloud. Each row
 * holds only a token; the link is put together here from the organization's review address, so
 * operations that return a link require that address before they change anything. Creating and
 * rotating are the delicate ones: a request can take effect although its answer is lost, so both
 * look through the list of sites to find out what happened.
 */
import { z } from "zod";
import { numberOf } from "../../../common/json.js";
import type { ReviewComment } from "../../../common/reviews/comment.js";
import { type ReviewSite, reviewSiteSchema } from "../../../common/reviews/site.js";
import { slugRefusal } from "../../../common/team-project.js";
import { withoutEnd } from "../../../common/without-end.js";
import type { AgentsContext } from "../../agents/context.js";
import { logFailure } from "../../lib/log.js";
import { addressPart } from "../../lib/plain-name.js";
import { RpcError } from "../../lib/rpc-error.js";
import { aList, anObjectOrNothing, NOTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { mayHaveHappened, nullIfMissing, reasonOr } from "../../store/cloud/cloud-error.js";
import { orgReviewBaseUrl } from "../../store/cloud/feature-gates.js";
import { makeOnce } from "../../store/cloud/make-once.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import type { CloudAccess } from "../../store/context.js";
import { setCloudSynced } from "../../store/projects/set-cloud-synced.js";
import { readComments } from "./read-comments.js";

const PATH = "/api/review-sites";

type SiteRow = z.infer<typeof reviewSiteSchema>;

/** Returns the live sites that clients review. Null if the team cloud doesn't offer such reviews. */
export function listReviewSites(cloud: CloudAccess): Promise<SiteRow[] | null> {
  // The fallback sentence is for answers that give no reason of their own: a 500 with an empty
  // body reads "Review sites endpoint failed: HTTP 500", while a 403 with an error text shows that
  // text.
  const explain = reasonOr((status) => `Review sites endpoint failed: HTTP ${status}`);
  return nullIfMissing(askCloud(cloud, PATH, sitesSchema, { explain }));
}

/** A site that can't be read doesn't affect the others. */
const sitesSchema = z
  .object({ sites: z.array(z.unknown()).nullish() })
  .transform(({ sites }) => (sites ?? []).flatMap((site) => reviewSiteSchema.safeParse(site).data ?? []));

/**
 * The token is encoded so that it stays a single path segment, whatever characters it contains.
 */
export function reviewSiteLink(base: string, token: string): string {
  return `${base}/site/${encodeURIComponent(token)}`;
}

/** Returns the address with which all review links start. Throws if the organization has none. */
export function requireReviewLinks({ config }: Pick<AgentsContext, "config">): string {
  const base = orgReviewBaseUrl(config);
  if (base) return base;
  throw new RpcError("PRECONDITION_FAILED", "Review links are not set up for your organization.");
}

/**
 * Reports enabled as false both without a review address and when the cloud answers null. An empty
 * list with enabled set to true means that links are possible but none exists yet. Other cloud
 * errors are thrown.
 */
export async function reviewSites(ctx: AgentsContext): Promise<{ enabled: boolean; sites: ReviewSite[] }> {
  const base = orgReviewBaseUrl(ctx.config);
  const sites = base ? await listReviewSites(requireCloud(ctx)) : null;
  if (!base || !sites) return { enabled: false, sites: [] };
  return { enabled: true, sites: sites.map((site) => withLink(base, site)) };
}

const withLink = (base: string, site: SiteRow): ReviewSite => ({
  ...site,
  link: reviewSiteLink(base, site.token),
});

export interface NewReviewSite {
  url: string;
  name: string;
  /** Exactly one of these is set. */
  projectSlug?: string;
  newProjectName?: string;
}

/** Creates the review link for a live site. A new project is also added on this machine. */
export async function createReviewSite(
  ctx: AgentsContext,
  { url, name, projectSlug, newProjectName }: NewReviewSite,
): Promise<ReviewSite & { projectRegistered: boolean }> {
  const base = requireReviewLinks(ctx);
  const { registry } = ctx;
  // The cloud picks the slug of a new project, so it is told which ones this machine uses. With
  // "shop" taken here, a project named "Shop" becomes "shop-2".
  const project = projectSlug ? { projectSlug } : { newProjectName, avoidSlugs: registry.slugsInUse() };
  const cloud = requireCloud(ctx);
  const request = { method: "POST", json: { url, name, ...project } };
  // Recognizes a row that an earlier attempt may have created. An empty name matches any row,
  // because the caller didn't ask for one. The slug of a new project isn't known in advance, so
  // any slug that this machine doesn't use yet counts; one that is already registered here belongs
  // to something older.
  const isMade = ({ start_url: address, name: given, project_slug: slug }: SiteRow) =>
    hostAndPath(address) === hostAndPath(url) &&
    (!name || name === given) &&
    (projectSlug ? slug === projectSlug : !registry.slugsInUse().includes(slug));
  // All fields that the user chose are part of the key, so requests that differ in one of them
  // have different keys.
  const row = await makeOnce(cloud, {
    dedupeKey: ["review site", url, name, projectSlug, newProjectName],
    make: () => askCloud(cloud, PATH, reviewSiteSchema, request),
    find: async () => (await listReviewSites(cloud))?.find(isMade) ?? null,
  });
  const site = withLink(base, row);
  // By now the link exists in the cloud. A failure to add the project is therefore reported as
  // false and doesn't lose the link.
  const projectRegistered = newProjectName
    ? await registerProject(ctx, site.project_slug, newProjectName.trim())
    : false;
  return { ...site, projectRegistered };
}

/** Returns an address without its scheme and last slash, because users may leave them out. */
function hostAndPath(address: string): string {
  const full = address.includes("://") ? address : `https://${address}`;
  if (!URL.canParse(full)) return address;
  const { host, pathname, search } = new URL(full);
  return host + withoutEnd(pathname, "/") + search;
}

/**
 * Returns true only if the project was added and marked as synced by this call. It never throws: a
 * slug that is already in use gives false, and so does a failure, which is also logged.
 */
async function registerProject(ctx: AgentsContext, slug: string, name: string): Promise<boolean> {
  try {
    if (ctx.registry.slugsInUse().includes(slug)) return false;
    const refusal = slugRefusal({ name, slug });
    if (refusal) throw new Error(refusal);
    await ctx.registry.add("", name, null, slug);
    // Comes after the add, because the slug has to be registered before its sync setting can
    // change.
    await setCloudSynced(ctx, slug, true);
    return true;
  } catch (error) {
    logFailure("reviewSites.create", `could not register ${slug} here`, error);
    return false;
  }
}

/**
 * Only the fields that were passed are changed, since JSON leaves out undefined ones.
 */
export async function updateReviewSite(
  ctx: AgentsContext,
  { id, ...changes }: { id: string; name?: string; enabled?: boolean },
): Promise<ReviewSite> {
  const base = requireReviewLinks(ctx);
  const path = `${PATH}/${addressPart(id)}`;
  const request = { method: "PATCH", json: changes };
  return withLink(base, await askCloud(requireCloud(ctx), path, reviewSiteSchema, request));
}

/** Gives the site a new link. The old one no longer works. */
export async function rotateReviewSite(ctx: AgentsContext, { id }: { id: string }): Promise<ReviewSite> {
  const base = requireReviewLinks(ctx);
  const cloud = requireCloud(ctx);
  // The rotate request is sent without reading a site from its answer, so the new token has to
  // come from the list.
  const read = async () => (await listReviewSites(cloud))?.find((row) => row.id === id);
  // A failed read isn't fatal here. It only means that a later error can't be checked against the
  // old token and is thrown.
  const before = await read().catch(() => undefined);
  let site: SiteRow | undefined;
  try {
    await askCloud(cloud, `${PATH}/${addressPart(id)}/rotate`, NOTHING, { method: "POST" });
    site = await read();
  } catch (error) {
    if (mayHaveHappened(error)) site = await read().catch(() => undefined);
    // If the link was changed, return it in spite of the error. Otherwise the user would try again and replace the new
    // link too.
    if (!site || !before || site.token === before.token) throw error;
  }
  // The rotation raised no error, but the list has no site with this id.
  if (!site) throw new RpcError("NOT_FOUND", "Site not found");
  return withLink(base, site);
}

/** Deletes a site and returns how many requests were deleted with it. */
export async function deleteReviewSite(ctx: AgentsContext, { id }: { id: string }) {
  const path = `${PATH}/${addressPart(id)}`;
  const answer = await askCloud(requireCloud(ctx), path, anObjectOrNothing(), { method: "DELETE" });
  // An empty answer, or one without a usable number, counts as 0.
  return { requests: numberOf(answer?.requests) ?? 0 };
}

export async function requestsOnSite(ctx: AgentsContext, { id }: { id: string }): Promise<ReviewComment[]> {
  return readComments(await askCloud(requireCloud(ctx), `${PATH}/${addressPart(id)}/requests`, aList()));
}
