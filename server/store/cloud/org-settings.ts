import type { AppConfig } from "../../../common/records/config.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { type OrgConnection, type OrgConnections, orgConnectionsSnapshot } from "./org-connections.js";

/** The part of this machine's configuration that an organization's connections can replace. */
export type MachineSettings = Partial<
  Pick<AppConfig, "cloud" | "cloudflareAccountId" | "reviewBaseUrl" | "dnaRepo" | "googleOAuthClientId">
>;

interface ConnectionKind {
  /** The fields that an organization may set. */
  fields: readonly string[];
  machine(config: MachineSettings): Record<string, unknown>;
}

const NOTHING = () => ({});

const KINDS = {
  voxbury: {
    fields: ["workersUrl", "mcpTransport"],
    machine: ({ cloud }) => ({ workersUrl: cloud?.workersUrl, mcpTransport: cloud?.mcpTransport }),
  },
  ai: {
    fields: ["extractionModel", "dedupModel", "summaryModel", "enhanceModel", "studioAgentModel"],
    machine: NOTHING,
  },
  cloudflare: {
    fields: ["accountId", "reviewBaseUrl", "designsPublicUrl", "designsBucket"],
    machine: (config) => ({ accountId: config.cloudflareAccountId, reviewBaseUrl: config.reviewBaseUrl }),
  },
  fennick: { fields: ["baseUrl"], machine: NOTHING },
  email: { fields: ["domain", "fromAddress", "region"], machine: NOTHING },
  dna: { fields: ["repo"], machine: (config) => ({ repo: config.dnaRepo }) },
  thumbnails: { fields: ["workerUrl"], machine: NOTHING },
  entra: { fields: ["tenantId", "clientId", "emailDomain"], machine: NOTHING },
  google: { fields: ["clientId"], machine: (config) => ({ clientId: config.googleOAuthClientId }) },
} satisfies Record<string, ConnectionKind>;

export type OrgConnectionKind = keyof typeof KINDS;

export interface OrgSetting {
  /** Contains no blank texts. */
  values: Record<string, string>;
  source: "machine" | "organization";
  stale: boolean;
  secrets: OrgConnection["secrets"];
  /** Whether the organization's values replace some that this machine has. */
  supersedes: boolean;
  /** Why no credentials for publishing can be issued. Missing if they can. */
  mintRefused?: string;
}

/** Returns the settings of one kind that apply: the organization's or this machine's. */
export function resolveOrgSetting(
  kind: OrgConnectionKind,
  { connections, organization, stale }: OrgConnections,
  config: MachineSettings,
): OrgSetting {
  const { fields, machine }: ConnectionKind = KINDS[kind];
  const machineValues = textsOf(machine(config));
  const own: OrgSetting = {
    values: machineValues,
    source: "machine",
    stale: false,
    secrets: {},
    supersedes: false,
  };
  const connection = Object.hasOwn(connections, kind) ? connections[kind] : undefined;
  if (!connection?.configured) return own;

  const { secrets } = connection;
  // Keep this machine's own address of the cloud, even if the organization has another one.
  if (kind === "voxbury") return { ...own, source: "organization", stale, secrets };

  const values = textsOf(Object.fromEntries(fields.map((field) => [field, connection.config[field]])));
  if (Object.keys(values).length === 0) return own;
  const setting: OrgSetting = {
    values,
    source: "organization",
    stale,
    secrets,
    supersedes: Object.keys(machineValues).length > 0,
  };
  if (kind === "cloudflare" && organization?.environmentIsCustom) {
    setting.mintRefused = `${organization.name} runs on its own environment, and Quellan does not issue publish credentials into one.`;
  }
  return setting;
}

function textsOf(values: Record<string, unknown>): Record<string, string> {
  const texts: Record<string, string> = {};
  for (const [field, value] of Object.entries(values)) {
    if (typeof value === "string" && value.trim()) texts[field] = value;
  }
  return texts;
}

function currentValues(kind: OrgConnectionKind, config: MachineSettings): Record<string, string> {
  return resolveOrgSetting(kind, orgConnectionsSnapshot(), config).values;
}

export interface CloudflareSettings {
  accountId?: string;
  reviewBaseUrl?: string;
  designsPublicUrl?: string;
  designsBucket?: string;
}

export function cloudflareSettings(config: MachineSettings): CloudflareSettings {
  const { reviewBaseUrl, designsPublicUrl, ...others } = currentValues("cloudflare", config);
  return {
    ...others,
    ...(reviewBaseUrl && { reviewBaseUrl: webAddressOf(reviewBaseUrl) }),
    ...(designsPublicUrl && { designsPublicUrl: webAddressOf(designsPublicUrl) }),
  };
}

/** Adds "https://" if it is missing. Users write "designs.example/", which a link would treat as a path in Plenara. */
function webAddressOf(typed: string): string {
  const address = withoutTrailingSlashes(typed);
  return /^https?:\/\//i.test(address) ? address : `https://${address}`;
}

/** Returns the design repository as "owner/name". Undefined if there is none, or if it isn't known. */
export function orgDnaRepo(dnaRepo: string | undefined): string | undefined {
  // If the organization's settings couldn't be read, don't use this machine's own. It may be the previous
  // organization's, whose members would see what is sent there.
  if (orgConnectionsSnapshot().isUnread) return undefined;
  return currentValues("dna", { dnaRepo }).repo;
}

export function orgGoogleClientId(clientId: string | undefined): string | undefined {
  return currentValues("google", { googleOAuthClientId: clientId }).clientId;
}
