import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { isObject, type JsonObject } from "../../../common/json.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import type { StoreContext } from "../context.js";
import { readJsonFile, writeJsonFile } from "../json-file.js";
import { getDataDir } from "../paths.js";
import { anObject } from "./answer-shapes.js";
import { askCloud } from "./ask-cloud.js";
import { isRefusal } from "./cloud-error.js";

/** What an organization set up once for all its members. Secrets are only named, never told. */
export interface OrgConnection {
  configured: boolean;
  config: Record<string, unknown>;
  secrets: Record<string, boolean | "minted">;
}

export interface Organization {
  name: string;
  /** It runs on a cloud of its own instead of the platform's. */
  environmentIsCustom: boolean;
}

interface Mirror {
  connections: Record<string, OrgConnection>;
  organization?: Organization;
}

export interface OrgConnections extends Mirror {
  /** The values may be out of date. */
  stale: boolean;
  /** An answer of the cloud or a copy of one has been seen. */
  known: boolean;
  /** The organization has a cloud, which could not tell. Nobody knows what it has set up. */
  isUnread: boolean;
}

const FETCH_LIMIT_MS = 10_000;

/** The copy of the last answer, in the data directory. */
export const ORG_CONNECTIONS_FILE = "org-connections.json";

const UNKNOWN: OrgConnections = { connections: {}, stale: false, known: false, isUnread: false };
let snapshot = UNKNOWN;

/** As last loaded in this process. */
export function orgConnectionsSnapshot(): OrgConnections {
  return snapshot;
}

export function forgetOrgConnections(): void {
  snapshot = UNKNOWN;
}

/** Asks the team cloud of this machine for the organization's connections. Never fails. */
export function refreshOrgConnections({
  config,
  getCloudConfig,
}: Pick<StoreContext, "config" | "getCloudConfig">): Promise<OrgConnections> {
  const cloud = getCloudConfig();
  const ask = async () =>
    cloud && askCloud(cloud, "/api/org-connections", anObject(), { silenceMs: FETCH_LIMIT_MS });
  return loadOrgConnections(ask, cloud?.workersUrl ?? config.cloud?.workersUrl, cloud !== null);
}

/**
 * Takes over what the cloud at this address answers, and keeps a copy; without an answer its last copy stands in. Without
 * an address any copy will do.
 */
export async function loadOrgConnections(
  fetchConnections: () => Promise<unknown>,
  workersUrl = "",
  hasCloud = false,
): Promise<OrgConnections> {
  const path = join(getDataDir(), ORG_CONNECTIONS_FILE);
  const address = withoutTrailingSlashes(workersUrl);
  const mirror = await readJsonFile<unknown>(path);
  // A cloud that doesn't know the question is an older one, and has nothing set up. Silence says nothing.
  let isAnswered = true;
  const answer = await fetchConnections().catch((error: unknown) => {
    isAnswered = isRefusal(error, 404);
    return null;
  });
  const freshness = freshnessOf(answer);
  if (freshness) {
    const current = normalise(answer);
    snapshot = { ...current, stale: freshness === "stale", known: true, isUnread: false };
    const copy = { ...current, ...(address && { cloud: address }) };
    if (!isDeepStrictEqual(mirror, copy)) {
      await writeJsonFile(path, copy, { flush: false }).catch(() => undefined);
    }
  } else {
    const isKnown = isObject(mirror) && isObject(mirror.connections) && isOf(mirror, address);
    const copy = normalise(isKnown ? mirror : null);
    snapshot = { ...copy, stale: true, known: isKnown, isUnread: hasCloud && !isKnown && !isAnswered };
  }
  return snapshot;
}

/** After a sign-in to another organization the copy is still the former one's. Old copies name no cloud. */
function isOf({ cloud }: JsonObject, address: string): boolean {
  return !address || cloud === undefined || cloud === address;
}

/** An older cloud does not say how fresh its answer is; from it, an empty one says nothing. */
function freshnessOf(answer: unknown): "live" | "stale" | null {
  if (!isObject(answer)) return null;
  switch (answer.upstream) {
    case "live":
    case "unconfigured":
      return "live";
    case "stale":
      return "stale";
    case undefined:
      return isObject(answer.connections) && Object.keys(answer.connections).length > 0 ? "live" : null;
    default:
      return null;
  }
}

function normalise(document: unknown): Mirror {
  const { connections, organization } = isObject(document) ? document : {};
  const mirror: Mirror = { connections: mapValues(connections, normaliseConnection) };
  if (isObject(organization) && typeof organization.name === "string") {
    mirror.organization = {
      name: organization.name,
      environmentIsCustom: organization.environmentIsCustom === true,
    };
  }
  return mirror;
}

function normaliseConnection(connection: unknown): OrgConnection {
  const { configured, config, secrets } = isObject(connection) ? connection : {};
  return {
    configured: Boolean(configured),
    config: isObject(config) ? config : {},
    // Should the cloud ever send a secret itself, it stops here.
    secrets: mapValues(secrets, (value) => (value === false || value === "minted" ? value : true)),
  };
}

function mapValues<T>(record: unknown, change: (value: unknown) => T): Record<string, T> {
  if (!isObject(record)) return {};
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value)]));
}
