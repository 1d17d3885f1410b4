/*
 * Sends a plan's page as JSON, and its pictures and videos as form data, to the team cloud. Both
 * go through one helper that posts below `/api/plans/` and expects an answer with a `url`. A name
 * that doesn't match its pattern rejects before anything is sent.
 */
import { z } from "zod";
import { askCloud, type CloudRequest } from "../../store/cloud/ask-cloud.js";
import { failureOf } from "../../store/cloud/cloud-error.js";
import type { CloudAccess } from "../../store/context.js";

const PAGE_LIMIT_MS = 60_000;
const ASSET_LIMIT_MS = 300_000;

/** Publishes a marketing plan as its own page. */
export async function publishPlan(brain: CloudAccess, slug: string, html: string): Promise<{ url: string }> {
  // Allows 1 to 64 characters: `spring-2` passes, `-spring` and `Spring` don't.
  if (!/^[a-z0-9][a-z0-9-]{0,63}$/.test(slug)) throw new Error(`Plan publish refused: bad slug "${slug}".`);
  return send(brain, "Plan publish", "publish", { json: { slug, html }, silenceMs: PAGE_LIMIT_MS });
}

/** Publishes a picture or video of a plan. */
export async function uploadPlanAsset(
  brain: CloudAccess,
  name: string,
  bytes: Uint8Array<ArrayBuffer>,
  contentType: string,
): Promise<{ url: string }> {
  // Allows up to 81 characters, with dots and underscores after the first: `hero.v2.png` passes,
  // `.png` doesn't.
  if (!/^[a-z0-9][a-z0-9._-]{0,80}$/.test(name))
    throw new Error(`Plan asset upload refused: bad name "${name}".`);
  const body = new FormData();
  body.set("file", new Blob([bytes], { type: contentType }), name);
  return send(brain, "Plan asset upload", "assets", { body, silenceMs: ASSET_LIMIT_MS });
}

function send(
  brain: CloudAccess,
  what: string,
  path: string,
  request: CloudRequest,
): Promise<{ url: string }> {
  const more = { ...request, method: "POST", explain: failureOf(what) };
  return askCloud(brain, `/api/plans/${path}`, publishedSchema, more);
}

const publishedSchema = z.object({ url: z.string() });
