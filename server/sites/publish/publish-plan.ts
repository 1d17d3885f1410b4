import { isObject } from "../../../common/json.js";
import { type CloudConnection, readAnswer, unreadableAnswer } from "../../store/cloud/cloud-api.js";
import { cloudFetch, jsonRequest } from "../../store/cloud/cloud-fetch.js";
import { brainResponseError } from "./design-object.js";

const PAGE_LIMIT_MS = 60_000;
const ASSET_LIMIT_MS = 300_000;

/** Publishes a marketing plan as a page of its own. */
export async function publishPlan(
  brain: CloudConnection,
  slug: string,
  html: string,
): Promise<{ url: string }> {
  if (!/^[a-z0-9][a-z0-9-]{0,63}$/.test(slug)) throw new Error(`Plan publish refused: bad slug "${slug}".`);
  return send(brain, "Plan publish", "publish", jsonRequest("POST", { slug, html }), PAGE_LIMIT_MS);
}

/** Publishes a picture or a film of a plan. */
export async function uploadPlanAsset(
  brain: CloudConnection,
  name: string,
  bytes: Uint8Array<ArrayBuffer>,
  contentType: string,
): Promise<{ url: string }> {
  if (!/^[a-z0-9][a-z0-9._-]{0,80}$/.test(name))
    throw new Error(`Plan asset upload refused: bad name "${name}".`);
  const body = new FormData();
  body.set("file", new Blob([bytes], { type: contentType }), name);
  return send(brain, "Plan asset upload", "assets", { method: "POST", body }, ASSET_LIMIT_MS);
}

async function send(
  brain: CloudConnection,
  what: string,
  path: string,
  init: RequestInit,
  limitMs: number,
): Promise<{ url: string }> {
  const response = await cloudFetch(brain, `${brain.baseUrl}/api/plans/${path}`, init, fetch, limitMs);
  if (!response.ok) throw await brainResponseError(what, brain, response);
  const answer = await readAnswer<unknown>(response);
  if (!isObject(answer) || typeof answer.url !== "string") throw unreadableAnswer();
  return { url: answer.url };
}
