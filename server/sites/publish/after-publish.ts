import { readFile } from "node:fs/promises";
import { parseDnaCombination } from "../../../common/designs/dna-combination.js";
import type { GeoResult } from "../../../common/designs/geo.js";
import type { ClientEmail } from "../../../common/mail/client-email.js";
import type { AgentsContext } from "../../agents/context.js";
import type { CardChanges } from "../../store/board/board-store.js";
import { NOTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import { composeClientEmail, listClientEmails } from "../notify/client-emails.js";
import { findDesignDnaFile } from "../repo/dna-files.js";
import { registerReviewDesign } from "../reviews/review-design.js";
import {
  attempt,
  type LiveVersion,
  listInShowcase,
  type SettledDesign,
  settleDesign,
  versionFields,
} from "./settle-design.js";
import type { ShowcaseOutcome } from "./showcase-outcome.js";

/** A version that is live. */
export interface PublishedVersion extends SettledDesign {
  live: LiveVersion;
  isReplaced: boolean;
  /**
   * Whether this version already went live in an earlier publish that was interrupted afterwards. The client may
   * already have an email about it.
   */
  isAgain: boolean;
  /** The version that the same client had before. */
  older?: { version: number; url: string | null };
  /**
   * The new password for clients. An empty one makes a protected design public, and undefined keeps the current one.
   */
  reviewPassword: string | undefined;
}

interface PublishReport extends ShowcaseOutcome {
  siteAlert: string | null;
  /** Whether the new password could not be set. The client's access stays as it was. */
  isPasswordLost: boolean;
}

/**
 * Updates everything that depends on a new version, such as the gallery and the list of sites. The version is live, so
 * failures are only logged or reported.
 */
export async function afterPublish(
  ctx: AgentsContext,
  published: PublishedVersion,
  changes: CardChanges,
  geo: Promise<GeoResult | null>,
): Promise<PublishReport> {
  const { site, live, design } = published;
  const { card, project, slug } = site;
  const listed = {
    ...live,
    cardId: card.id,
    title: design.title,
    project: { slug, name: project.name },
    siteId: card.siteId,
    // Use only the id at the end of the folder's name, because the gallery is public and the name may mention another
    // client.
    goesOnFrom: site.before?.repoPath.split("-").at(-1),
  };
  const [outcome, siteAlert, isReviewOpen] = await Promise.all([
    listInShowcase(ctx, listed, geo),
    settleDesign(ctx, published, { ...versionFields(live), ...changes }),
    attempt("reviews", `review_designs upsert error for ${live.clientSlug}`, () =>
      openReview(ctx, published),
    ),
    attempt("dna-combinations", "record failed", () => recordCombination(ctx, published)),
    attempt("notify", "could not queue a client notification", () => queueClientEmail(ctx, published)),
  ]);
  return { ...outcome, siteAlert, isPasswordLost: published.reviewPassword !== undefined && !isReviewOpen };
}

async function recordCombination(
  ctx: AgentsContext,
  { site, design: { client: clientSlug } }: PublishedVersion,
): Promise<void> {
  const file = ctx.getCloudConfig() && (await findDesignDnaFile(site.dir));
  if (!file) return;
  const { hash: combinationHash, selections } = parseDnaCombination(await readFile(file, "utf8"));
  if (!combinationHash && selections.length === 0) return;
  const json = { combinationHash, selections, clientSlug };
  await askCloud(requireCloud(ctx), "/api/dna-combinations", NOTHING, { method: "POST", json });
}

async function openReview(
  ctx: AgentsContext,
  { site, live: { clientSlug }, reviewPassword }: PublishedVersion,
): Promise<boolean> {
  const cloud = ctx.getCloudConfig();
  if (!clientSlug || !cloud) return false;
  const design = { projectSlug: site.slug, cardId: site.card.id, reviewPassword };
  await registerReviewDesign(cloud, clientSlug, design);
  return true;
}

async function queueClientEmail(ctx: AgentsContext, published: PublishedVersion): Promise<void> {
  const { site, live, design, isReplaced, isAgain, older } = published;
  const { clientSlug, version, url } = live;
  if (!clientSlug || isReplaced || !ctx.getCloudConfig()) return;
  const isOurs = (email: ClientEmail) => email.client_slug === clientSlug && email.to_version === version;
  if (isAgain && (await listClientEmails(ctx)).some(isOurs)) return;
  await composeClientEmail(ctx, {
    clientSlug,
    projectSlug: site.slug,
    designCardId: site.card.id,
    designName: design.title,
    toVersion: version,
    newUrl: url,
    fromVersion: older?.version ?? null,
    oldUrl: older?.url ?? null,
  });
}
