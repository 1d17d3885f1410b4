import { randomUUID } from "node:crypto";
import {
  formerClient,
  hasOthersWording,
  offerOf,
  otherTabsOf,
} from "../../../common/cowork/plans/published-proposal.js";
import { hasPlan } from "../../../common/cowork/plans/read-plan.js";
import { decodeReferences } from "../../../common/html/references.js";
import { isObject, type JsonObject } from "../../../common/json.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { fetchOutside } from "../../lib/outside-fetch.js";
import { RpcError } from "../../lib/rpc-error.js";
import { requireOrgFeature } from "../../store/cloud/feature-gates.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import type { CloudAccess } from "../../store/context.js";
import type { CoworkContext } from "../context.js";
import { noteWentOut } from "../items/went-out.js";
import { extendOutput, mergeOutput, outputOf, requirePlanItem } from "./plan-item.js";
import { editionOf } from "./portal/edition.js";

interface Page {
  itemId: string;
  html: string;
}

interface PortalPage extends Page {
  /** The client whose page is at the published address, as shown to the user. Publishing fails if that has changed. */
  formerClient?: string | undefined;
  /** Whether to publish at a new address and leave the old page unchanged. */
  hasNewAddress?: boolean | undefined;
}

/*
 * A page keeps its address forever, so that everybody with the link sees the newest version. The address is stored
 * before publishing, so that the next try uses it as well if the response is lost.
 */

const newAddress = (prefix: string) => `${prefix}-${randomUUID().slice(0, 12)}`;

export function publishPlan(ctx: CoworkContext, { itemId, html }: Page): Promise<{ url: string }> {
  return publish(ctx, itemId, async (cloud) => {
    const fresh = newAddress("plan");
    const { output } = await extendOutput(ctx, itemId, ({ publishSlug }) => ({
      publishSlug: publishSlug || fresh,
    }));
    const { url } = await ctx.planMedia.publishPlan(cloud, String(output.publishSlug), html);
    return { url, noted: { publishedUrl: url } };
  });
}

const CHANGED_MEANWHILE =
  "Not published: the proposal or its page has just been changed elsewhere. Look at both again first.";

const OTHERS_WORDING =
  'Not published: its texts were polished for another client. Press "Professionalize with AI" in the proposal first.';

/**
 * Publishes a client's page. Throws if the page is outdated, has texts that were polished for another client, or would
 * replace another client's page without the user knowing that.
 */
export function publishPortal(
  ctx: CoworkContext,
  { itemId, html, hasNewAddress, ...known }: PortalPage,
): Promise<{ url: string }> {
  return publish(ctx, itemId, async (cloud) => {
    await identifyPageClient(ctx, itemId);
    const fresh = newAddress("portal");
    const item = await (await ctx.getCoworkerStore()).update(itemId, (stored) => {
      const offer = offerOf(stored);
      const isKnown = formerClient(stored) === known.formerClient;
      if (!isKnown || (offer && !html.includes(editionOf(offer)))) {
        throw new RpcError("CONFLICT", CHANGED_MEANWHILE);
      }
      if (hasOthersWording(stored)) throw new RpcError("PRECONDITION_FAILED", OTHERS_WORDING);
      return {
        output: mergeOutput(stored.output, ({ portalSlug, publishedProposal }) => ({
          portalSlug: portalSlug || fresh,
          // Forget what the published page contains until the cloud has answered, because the page may have the old or
          // the new content. Only remember whom it is for.
          publishedProposal: isObject(publishedProposal) ? { client: publishedProposal.client } : undefined,
        })),
      };
    });
    const slug = hasNewAddress ? fresh : String(outputOf(item).portalSlug);
    const { url } = await ctx.planMedia.publishPlan(cloud, slug, html);
    const offer = offerOf(item);
    const publishedProposal = offer ? { ...offer, otherTabs: otherTabsOf(item) } : undefined;
    return { url, noted: { portalSlug: slug, portalUrl: url, publishedProposal } };
  });
}

/**
 * Finds out whom a page from an older version is for, by reading the page itself. The name in the proposal may have
 * changed since.
 */
async function identifyPageClient(ctx: CoworkContext, itemId: string): Promise<void> {
  const output = outputOf(await requirePlanItem(ctx, itemId));
  const { portalUrl, publishedProposal } = output;
  const isKnown = isObject(publishedProposal) && !publishedProposal.isAssumed;
  if (isKnown || typeof portalUrl !== "string" || hasPlan(output)) return;
  // Ignore errors, because the user must be able to publish even if the old page's host no longer exists.
  const page = await fetchOutside(portalUrl, {}, { service: "The published page" }).catch(() => null);
  const title = /<title>Proposal(?: for ([^<]*))?<\/title>/.exec(String(page?.body));
  if (title)
    await extendOutput(ctx, itemId, { publishedProposal: { client: decodeReferences(title[1] ?? "") } });
}

const publishes = new KeyedQueue();

async function publish(
  ctx: CoworkContext,
  itemId: string,
  send: (cloud: CloudAccess) => Promise<{ url: string; noted: JsonObject }>,
): Promise<{ url: string }> {
  requireOrgFeature("reviewLinks");
  const cloud = requireCloud(ctx);
  await requirePlanItem(ctx, itemId);
  // Publish one page after the other, so that the stored values match the page that was published last.
  return publishes.run(itemId, async () => {
    const { url, noted } = await send(cloud);
    await extendOutput(ctx, itemId, noted);
    await noteWentOut(ctx, itemId);
    return { url };
  });
}
