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

/** A service that an organization can set up once for all its members. Secrets are only named, without their values. */
export interface OrgConnection {
  configured: boolean;
  config: Record<string, unknown>;
  secrets: Record<string, boolean | "minted">;
}

export interface Organization {
  name: string;
  /** Whether the organization runs on a cloud of its own instead of the platform's. */
  environmentIsCustom: boolean;
}

interface Mirror {
  connections: Record<string, OrgConnection>;
  organization?: Organization;
}

export interface OrgConnections extends Mirror {
  /** Whether the values may be out of date. */
  stale: boolean;
  /** Whether the values are from an answer of the cloud or from a stored copy of one. If not, there are none. */
  known: boolean;
  /**
   * Whether the organization's cloud couldn't be read and there is no copy of an earlier answer. It is then unknown
   * what is set up.
   */
  isUnread: boolean;
}

const FETCH_LIMIT_MS = 10_000;

/** The copy of the cloud's last answer, in the data directory. */
export const ORG_CONNECTIONS_FILE = "org-connections.json";

const UNKNOWN: OrgConnections = { connections: {}, stale: false, known: false, isUnread: false };
let snapshot = UNKNOWN;

/** Returns the connections as this process last loaded them. */
export function orgConnectionsSnapshot(): OrgConnections {
  return snapshot;
}

export function forgetOrgConnections(): void {
  snapshot = UNKNOWN;
}

/** Asks this machine's team cloud for the organization's connections. Never throws. */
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
 * Uses the answer of the cloud at this address and stores a copy. If there is no answer, uses the last copy from this
 * address, or any copy if the address is empty.
 */
export async function loadOrgConnections(
  fetchConnections: () => Promise<unknown>,
  workersUrl = "",
  hasCloud = false,
): Promise<OrgConnections> {
  const path = join(getDataDir(), ORG_CONNECTIONS_FILE);
  const address = withoutTrailingSlashes(workersUrl);
  const mirror = await readJsonFile<unknown>(path);
  // An older cloud answers 404, and nothing is set up there. After any other error, we don't know what is set up.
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

/**
 * Checks whether the copy is from this cloud, because after a sign-in to another organization it is still the previous
 * one's. Old copies don't name their cloud and always count.
 */
function isOf({ cloud }: JsonObject, address: string): boolean {
  return !address || cloud === undefined || cloud === address;
}

/**
 * Returns whether the answer is current. Null if it can't be used. An older cloud doesn't say how current its answer
 * is, and an empty answer from it proves nothing.
 */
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
    // Only store whether there is a secret, in case the cloud ever sends the secret itself.
    secrets: mapValues(secrets, (value) => (value === false || value === "minted" ? value : true)),
  };
}

function mapValues<T>(record: unknown, change: (value: unknown) => T): Record<string, T> {
  if (!isObject(record)) return {};
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value)]));
}
