import { pbkdf2, randomBytes, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import { assertPlainName } from "../../lib/plain-name.js";
import { RpcError } from "../../lib/rpc-error.js";
import { NOTHING } from "../../store/cloud/answer-shapes.js";
import { askCloud } from "../../store/cloud/ask-cloud.js";
import type { StoreContext } from "../../store/context.js";
import { explainUnshared } from "../../store/projects/explain-unshared.js";

const ITERATIONS = 100_000;
const SALT_BYTES = 16;
const KEY_BYTES = 32;

/** Returns a hash of the password that clients have to type. Consists of scheme, iterations, salt and key. */
export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(SALT_BYTES);
  const key = await promisify(pbkdf2)(password, salt, ITERATIONS, KEY_BYTES, "sha256");
  return ["pbkdf2", ITERATIONS, salt.toString("base64"), key.toString("base64")].join("$");
}

/** Whether a password matches a stored hash. False if the hash is invalid. */
export async function verifyPassword(password: string, stored: string): Promise<boolean> {
  const [scheme, count, salt = "", key = ""] = stored.split("$");
  const iterations = Number(count);
  if (scheme !== "pbkdf2" || !Number.isInteger(iterations) || iterations < 1) return false;
  try {
    const wanted = Buffer.from(key, "base64");
    const given = await promisify(pbkdf2)(
      password,
      Buffer.from(salt, "base64"),
      iterations,
      KEY_BYTES,
      "sha256",
    );
    return wanted.length === given.length && timingSafeEqual(wanted, given);
  } catch {
    return false;
  }
}

/** Sets the password for all review pages of a project; null removes it. Only a hash of it is sent. */
export async function setReviewPassword(
  ctx: Pick<StoreContext, "registry" | "getCloudConfig">,
  input: { slug: string; password: string | null },
): Promise<{ ok: true; enabled: boolean }> {
  const cloud = ctx.getCloudConfig();
  if (!cloud) {
    throw new RpcError("PRECONDITION_FAILED", "Cloud sync must be enabled to set a review password.");
  }
  const slug = assertPlainName(input.slug, "project");
  const hash = input.password === null ? null : await hashPassword(input.password);
  const request = { method: "PUT", json: { hash } };
  const path = `/api/projects/${encodeURIComponent(slug)}/review-password`;
  await askCloud(cloud, path, NOTHING, request).catch(explainUnshared(ctx, slug));
  return { ok: true, enabled: input.password !== null };
}
