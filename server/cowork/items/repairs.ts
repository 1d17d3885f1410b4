import { mayHaveCreated } from "../../../common/ads/build-result.js";
import { isObject } from "../../../common/json.js";
import type { CoworkerItem, CoworkerLinks, Patch } from "../../../common/records/cowork.js";
import type { CoworkItem } from "../../../common/records/cowork-items.js";
import { isOfEarlierServer } from "../../lib/fresh.js";
import { releaseLeftClaims } from "../chips/unattended/preview-claims.js";
import type { CoworkContext } from "../context.js";
import { resumeAssets } from "../designs/studio-assets.js";
import { linkInterruptedUpdates } from "../sites/link-interrupted-updates.js";

/**
 * Corrects items that still describe the work of a killed server. Each function returns the changes, or null if there
 * are none.
 */
const REPAIRS: readonly ((item: Readonly<CoworkItem>) => Patch<CoworkerItem> | null)[] = [
  ({ type, status }) =>
    type === "email" && status === "working"
      ? {
          status: "failed",
          error: "Plenara was restarted while this email was being drafted. Draft it again.",
        }
      : null,
  ({ type, status }) =>
    type === "dna" && status === "working"
      ? {
          status: "failed",
          error: "Plenara was restarted while this design was being started. Start it again.",
        }
      : null,
  ({ type, status }) =>
    type === "site-update" && status === "working"
      ? {
          status: "failed",
          error: "Plenara was restarted while this site update was being started. Start it again.",
        }
      : null,
  ({ type, status }) =>
    type === "wpdeploy" && status === "working"
      ? {
          status: "failed",
          error: "Plenara was restarted while this deploy was being started. Start it again.",
        }
      : null,
  ({ type, title, status }) =>
    type === "ads-plan" && status === "working"
      ? { status: "failed", error: `The server restarted during "${title}". Start it again.` }
      : null,
  ({ links }) => (links?.exportingGdoc === true ? { links: { ...links, exportingGdoc: false } } : null),
  ({ kind, status }) =>
    kind === "search-review" && status === "working"
      ? { status: "failed", error: "The server restarted during this review. Start it again." }
      : null,
  ({ kind, status, input }) =>
    kind === "tracked-run" && status === "working"
      ? { status: "failed", error: interruptedRunError(input) }
      : null,
  ({ kind, status }) =>
    kind === "marketing-plan" && status === "working"
      ? { status: "failed", error: "The server restarted while this plan was being written. Start it again." }
      : null,
  ({ type, output }) => (type === "marketing-plan" ? failedMedia(output) : null),
  // Mark items as finished if their result was delivered or read in an older version, which left them waiting for the
  // user.
  ({ type, status, output, links }) =>
    type === "marketing-plan" && status === "ready" && !links?.wentOutAt && hasGoneOut(output, links)
      ? { status: "exported" }
      : null,
  ({ kind, status }) => (kind === "search-review" && status === "ready" ? { status: "done" } : null),
];

function hasGoneOut(output: unknown, links: CoworkerLinks | undefined): boolean {
  const { publishedUrl, portalUrl } = isObject(output) ? output : {};
  return Boolean(publishedUrl || portalUrl || links?.exports?.length);
}

/**
 * Returns the error for an interrupted run. Doesn't ask the user to repeat a build that may already have created
 * campaigns.
 */
const interruptedRunError = ({
  kind,
  accountId = "",
}: {
  kind?: string | undefined;
  accountId?: string | undefined;
}) =>
  kind === "ads-build" ? mayHaveCreated(accountId) : "The server restarted during this run. Start it again.";

/**
 * Returns a change that marks pictures and films as failed if a killed server was creating them. Null if it wasn't
 * creating any.
 */
function failedMedia(output: unknown): Patch<CoworkerItem> | null {
  if (!isObject(output)) return null;
  const cut = ["imagesStatus", "assetStatus", "creativeStatus"].filter((key) => output[key] === "generating");
  if (cut.length === 0) return null;
  return { output: { ...output, ...Object.fromEntries(cut.map((key) => [key, "failed"])) } };
}

/**
 * Repairs items after a start. The page may already be open, so this skips items that have changed since this server
 * started.
 */
export async function repairItems(
  ctx: Pick<CoworkContext, "getCoworkerStore" | "clientSites" | "config" | "isClosing" | "planMedia">,
  serverStart: Date,
): Promise<void> {
  await linkInterruptedUpdates(ctx, serverStart);
  await resumeAssets(ctx, serverStart);
  const items = await ctx.getCoworkerStore();
  for (const repair of REPAIRS) {
    await items.repair((item) => (isOfEarlierServer(item.updatedAt, serverStart) ? repair(item) : null));
  }
  await releaseLeftClaims(ctx.config, serverStart);
}
