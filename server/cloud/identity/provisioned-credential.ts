/*
 * Requests a device credential from the identity service and turns every outcome into a
 * `CredentialAnswer`. Network failures, refusals and malformed bodies become `ok: false` with a
 * sentence, so callers check `ok` and need no `catch` for them. The body is treated as unknown
 * data, and each member is checked before it is used.
 */
import { isObject } from "../../../common/json.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import type { PendingWorkspace } from "../../store/cloud/workspace-claim.js";
import { bearer } from "../../store/tokens/bearer.js";
import { QUELLAN_LIMIT_MS } from "./token-exchange.js";

/** The cloud that a credential is for. */
export interface CloudAccess {
  workersUrl: string;
  mcpTransport?: "http" | "stdio";
}

export interface ProvisionedCredential {
  value: string;
  /**
   * Empty if the response names no kind.
   */
  kind: string;
  connection?: CloudAccess;
}

export type CredentialAnswer =
  | ({ ok: true } & ProvisionedCredential)
  /**
   * `said` is the reason in Quellan's own words. `setup` says why the organization's workspace can't be used at the
   * moment.
   */
  | { ok: false; error: string; said?: string; setup?: PendingWorkspace };

export interface CredentialRequest {
  baseUrl: string;
  accessToken: string;
  deviceId: string;
  deviceLabel: string;
  /**
   * If undefined, `JSON.stringify` leaves the member out of the request body.
   */
  organization?: string;
}

export const PRODUCT = "plenara";

/**
 * The keys are typed `unknown` so that `body.code` can be looked up without a check first. Any
 * other value finds nothing.
 */
const SETUPS = new Map<unknown, PendingWorkspace>([
  ["brain_building", "building"],
  ["brain_failed", "failed"],
  ["brain_suspended", "suspended"],
]);

/** Asks the identity service for a new token for this device. This revokes the previous one. */
export async function requestProvisionedCredential({
  baseUrl,
  accessToken,
  deviceId,
  deviceLabel,
  organization,
}: CredentialRequest): Promise<CredentialAnswer> {
  let response: Response;
  try {
    response = await fetch(`${withoutTrailingSlashes(baseUrl)}/api/provisioned-credentials`, {
      method: "POST",
      headers: {
        authorization: bearer(accessToken),
        "content-type": "application/json",
        accept: "application/json",
      },
      body: JSON.stringify({ product: PRODUCT, organization, deviceId, deviceLabel }),
      signal: AbortSignal.timeout(QUELLAN_LIMIT_MS),
    });
  } catch {
    return { ok: false, error: "Could not reach Quellan to request a credential." };
  }
  // A body that isn't JSON becomes undefined rather than an exception, so that the status can
  // still be examined.
  const body: unknown = await response.json().catch(() => undefined);
  // The status comes before the body checks. A refusal with an unreadable body is then reported as
  // a refusal with its HTTP status.
  if (!response.ok) return refusalOf(response.status, body);
  if (body === undefined) return { ok: false, error: "Quellan's credential response could not be read." };
  if (!isObject(body))
    return { ok: false, error: "Quellan returned something that was not a credential response." };
  const { value, kind, error } = body;
  // A successful status can still carry an error text, and that text wins even if a `value` is
  // present.
  if (typeof error === "string" && error) return { ok: false, error, said: error };
  if (typeof value !== "string" || !value)
    return { ok: false, error: "Quellan's response carried no credential." };
  const connection = connectionOf(body.connection);
  return { ok: true, value, kind: typeof kind === "string" ? kind : "", ...(connection && { connection }) };
}

/**
 * Prefers the service's own text and falls back to the status. Status 409 with code
 * `brain_building` gives `setup: "building"`; the same code with status 403 gives no `setup`.
 * `said` is present only when the service sent a text, so callers can tell its words from the
 * fallback.
 */
function refusalOf(status: number, body: unknown): CredentialAnswer {
  const said = isObject(body) && typeof body.error === "string" && body.error;
  const setup = status === 409 && isObject(body) ? SETUPS.get(body.code) : undefined;
  const error = said || `Quellan refused to issue a credential (HTTP ${status}).`;
  return { ok: false, error, ...(said && { said }), ...(setup && { setup }) };
}

/**
 * Returns undefined unless there is an address with more than whitespace in it. An unknown
 * transport is dropped, but the address is kept.
 */
function connectionOf(value: unknown): CloudAccess | undefined {
  if (!isObject(value) || typeof value.workersUrl !== "string") return undefined;
  const workersUrl = value.workersUrl.trim();
  const transport = value.mcpTransport;
  const mcpTransport = transport === "http" || transport === "stdio" ? transport : undefined;
  return workersUrl ? { workersUrl, ...(mcpTransport && { mcpTransport }) } : undefined;
}
