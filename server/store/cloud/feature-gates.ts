/*
 * Decides whether features that depend on the organization's settings may be used, and gives the
 * sentence to show when they may not. The gates are worked out on each call from the last loaded
 * snapshot, without a request, so they are all off before the first load. A caller can take the
 * gate, have an error thrown, or get the review address, which passes the same check.
 */
import { RpcError } from "../../lib/rpc-error.js";
import { type OrgConnections, orgConnectionsSnapshot } from "./org-connections.js";
import { cloudflareSettings, type MachineSettings } from "./org-settings.js";

export const ORG_NOT_SET_UP_MESSAGE = "Your organization hasn't set this up yet.";

export const ORG_UNREAD_MESSAGE = "Your organization's settings could not be read. Try again in a moment.";

export type FeatureGate = { on: true } | { on: false; reason: string };
export type FeatureGateName = "reviewLinks" | "designPublishing" | "email" | "fennick";

/** Returns which features the organization has set up for its members, and why the others are off. */
export function featureGates({
  connections,
  isUnread,
}: Pick<OrgConnections, "connections" | "isUnread">): Record<FeatureGateName, FeatureGate> {
  const reason = isUnread ? ORG_UNREAD_MESSAGE : ORG_NOT_SET_UP_MESSAGE;
  const gate = (kind: string, ...fields: string[]): FeatureGate => {
    const connection = Object.hasOwn(connections, kind) ? connections[kind] : undefined;
    // Without fields, every() is true, so email and fennick only need to be configured. With
    // accountId and designsBucket filled but designsPublicUrl blank, designPublishing stays off,
    // while reviewLinks depends on reviewBaseUrl alone.
    const isOn = connection?.configured && fields.every((field) => isFilled(connection.config[field]));
    return isOn ? { on: true } : { on: false, reason };
  };
  return {
    reviewLinks: gate("cloudflare", "reviewBaseUrl"),
    designPublishing: gate("cloudflare", "accountId", "designsBucket", "designsPublicUrl"),
    email: gate("email"),
    fennick: gate("fennick"),
  };
}

function isFilled(value: unknown): boolean {
  return typeof value === "string" && value.trim() !== "";
}

export function featureGate(name: FeatureGateName): FeatureGate {
  return featureGates(orgConnectionsSnapshot())[name];
}

export function requireOrgFeature(name: FeatureGateName): void {
  const gate = featureGate(name);
  if (!gate.on) throw new RpcError("PRECONDITION_FAILED", gate.reason);
}

/** Returns the address below which review links are served. Undefined if the organization has none. */
export function orgReviewBaseUrl(config: MachineSettings): string | undefined {
  if (!featureGate("reviewLinks").on) return undefined;
  return cloudflareSettings(config).reviewBaseUrl;
}
