/*
 * Answers which connection settings apply and which features they switch on. Both functions first
 * refresh the organization's connections and then combine them with this machine's configuration.
 * They differ if the connections couldn't be read: the settings are refused with an error, while
 * the gates are still answered.
 */
import { RpcError } from "../../lib/rpc-error.js";
import type { StoreContext } from "../context.js";
import {
  type FeatureGate,
  type FeatureGateName,
  featureGates,
  ORG_UNREAD_MESSAGE,
  orgReviewBaseUrl,
} from "./feature-gates.js";
import { refreshOrgConnections } from "./org-connections.js";
import {
  cloudflareSettings,
  type OrgConnectionKind,
  type OrgSetting,
  resolveOrgSetting,
} from "./org-settings.js";

/** The kinds of connections that are shown together. The design repository isn't one of them. */
type ShownKind = Exclude<OrgConnectionKind, "dna">;
type ConnectionsContext = Pick<StoreContext, "config" | "getCloudConfig">;

export async function readConnections(ctx: ConnectionsContext): Promise<Record<ShownKind, OrgSetting>> {
  const snapshot = await refreshOrgConnections(ctx);
  // Throw, because with this machine's values alone, the organization would seem to have nothing set up.
  if (snapshot.isUnread) throw new RpcError("BAD_GATEWAY", ORG_UNREAD_MESSAGE);
  // The kinds are all resolved from the one snapshot, so an answer can't mix two states of the
  // connections.
  const resolve = (kind: ShownKind) => resolveOrgSetting(kind, snapshot, ctx.config);
  return {
    voxbury: resolve("voxbury"),
    ai: resolve("ai"),
    cloudflare: resolve("cloudflare"),
    fennick: resolve("fennick"),
    email: resolve("email"),
    thumbnails: resolve("thumbnails"),
    entra: resolve("entra"),
    google: resolve("google"),
  };
}

export interface GatesAnswer {
  gates: Record<FeatureGateName, FeatureGate>;
  reviewBaseUrl?: string;
  designsPublicUrl?: string;
  stale: boolean;
}

export async function readGates(ctx: ConnectionsContext): Promise<GatesAnswer> {
  // Must finish before the addresses are read below. `cloudflareSettings` isn't given the
  // connections but looks at the shared snapshot, which would otherwise still be the previous one.
  const connections = await refreshOrgConnections(ctx);
  const answer: GatesAnswer = { gates: featureGates(connections), stale: connections.stale };
  const reviewBaseUrl = orgReviewBaseUrl(ctx.config);
  if (reviewBaseUrl) answer.reviewBaseUrl = reviewBaseUrl;
  const { designsPublicUrl } = cloudflareSettings(ctx.config);
  // An address alone isn't enough: if the organization has set one but no bucket, the gate is off
  // and the address is left out.
  if (answer.gates.designPublishing.on && designsPublicUrl) answer.designsPublicUrl = designsPublicUrl;
  return answer;
}
