import type { AppConfig } from "../../../common/records/config.js";
import { errorMessage } from "../../lib/log.js";
import { normalizeWorkersUrl } from "../projects/cloud-binding.js";
import { type ConfigLocation, SecretStore, type SecretStoreOptions } from "./secret-store.js";

/** The tokens that are issued to this machine: one for the team cloud (its "brain") and one for the ticket service. */
export type MintedTokenKind = "brain" | "marrowby";

const ITEMS: Record<MintedTokenKind, string> = { brain: "brain-token", marrowby: "marrowby-token" };

const CONFIG_LOCATIONS = new Map<string, ConfigLocation>([
  [
    ITEMS.brain,
    {
      label: "brain token",
      get: (config) => config.cloud?.apiToken,
      set(config, secret) {
        if (secret !== undefined) {
          config.cloud = {
            enabled: false,
            workersUrl: "",
            mcpTransport: "http",
            ...config.cloud,
            apiToken: secret,
          };
        } else delete config.cloud?.apiToken;
      },
    },
  ],
  [
    ITEMS.marrowby,
    {
      label: "Marrowby token",
      get: (config) => config.marrowbyIssuedToken,
      set(config, secret) {
        if (secret !== undefined) config.marrowbyIssuedToken = secret;
        else delete config.marrowbyIssuedToken;
      },
    },
  ],
]);

/** Commands that agents start often, with the team's token in the environment. */
const ENVIRONMENT_TOKEN_COMMANDS = new Set([
  "hooks ingest",
  "hooks scope-check",
  "memory-capture",
  "memory-mcp",
  "docs-mcp",
  "marrowby-card-mcp",
  "marrowby-mcp",
]);

let store: SecretStore | null = null;

/**
 * Reads the tokens that were issued to this machine. Throws if the keychain can't be read, for example because it is
 * locked. The tokens then count as not initialised. If only a client organization's token can't be read, logs that.
 */
export async function initMintedTokens(options: SecretStoreOptions): Promise<void> {
  store = new SecretStore(options, CONFIG_LOCATIONS);
  const { clientOrganizations = {} } = await store.open();
  if (!store.hasKeychain) return;
  try {
    await store.load(Object.keys(clientOrganizations).map(orgItem));
  } catch (error) {
    options.log(`minted tokens: could not read an organization's brain token: ${errorMessage(error)}`);
  }
}

/**
 * Like `initMintedTokens`, but commands with the team's token in their environment ask the keychain only if that token
 * is refused.
 */
export async function initMintedTokensForCommand(
  command: string,
  options: SecretStoreOptions,
): Promise<void> {
  if (ENVIRONMENT_TOKEN_COMMANDS.has(command) && fromEnvironment("VOXBURY_API_TOKEN")) {
    store = new SecretStore(options, CONFIG_LOCATIONS);
  } else await initMintedTokens(options);
}

export function mintedTokensReadFailure(error: unknown): string {
  const reason = errorMessage(error);
  return `minted tokens: could not be read (${reason}); cloud features stay off until Plenara restarts with the Keychain unlocked`;
}

/**
 * Reads all stored tokens again. Only call this if the process also reads the team cloud's address again, because the
 * new token may be for another cloud. Does nothing if this process never opened the token store.
 */
export async function reloadMintedTokens(): Promise<void> {
  await store?.reload();
}

export async function reloadMarrowbyToken(): Promise<void> {
  await store?.reload((name) => name === ITEMS.marrowby);
}

/**
 * Reads the token for the team cloud at this address again. False if this machine now belongs to another organization,
 * because this cloud must not get that organization's token.
 */
export async function reloadBrainToken(workersUrl: string): Promise<boolean> {
  let isOfThisCloud = true;
  await store?.reload((name, { cloud }) => {
    if (name !== ITEMS.brain) return false;
    const stored = cloud?.workersUrl?.trim();
    isOfThisCloud = !stored || normalizeWorkersUrl(stored) === normalizeWorkersUrl(workersUrl);
    return isOfThisCloud;
  });
  return isOfThisCloud;
}

export function getBrainToken(): string {
  return store?.read(ITEMS.brain) || fromEnvironment("VOXBURY_API_TOKEN");
}

export function getMarrowbyToken(): string {
  return store?.read(ITEMS.marrowby) || fromEnvironment("MARROWBY_API_TOKEN");
}

/**
 * Returns only a token that this machine stores. The one in the environment may be as old as the agent that started
 * this process.
 */
export function getIssuedMarrowbyToken(): string {
  return store?.read(ITEMS.marrowby) ?? "";
}

function fromEnvironment(name: string): string {
  return process.env[name]?.trim() ?? "";
}

/** Returns which tokens this machine stores, whatever is in the environment. */
export function mintedTokenPresence(): Record<MintedTokenKind, boolean> {
  return { brain: Boolean(store?.read(ITEMS.brain)), marrowby: Boolean(store?.read(ITEMS.marrowby)) };
}

export function mintedTokensReady(): boolean {
  return store?.isReady ?? false;
}

/**
 * Checks whether this process has read which tokens this machine stores. Also true if it never opened the token store,
 * because it then needs none.
 */
export function mintedTokensKnown(): boolean {
  return store?.isKnown ?? true;
}

export function keychainAvailable(): boolean {
  return Boolean(store?.isReady && store.hasKeychain);
}

export async function setMintedToken(kind: MintedTokenKind, value: string): Promise<void> {
  if (value) await readyStore().store(ITEMS[kind], value);
  else await clearMintedToken(kind);
}

export async function clearMintedToken(kind: MintedTokenKind): Promise<void> {
  await readyStore().remove(ITEMS[kind]);
}

/** Removes the tokens that belong in the token store from this configuration object. */
export function stripConfigTokens(config: AppConfig): void {
  delete config.cloudflareApiToken;
  delete config.marrowbyIssuedToken;
  delete config.cloud?.apiToken;
}

function readyStore(): SecretStore {
  if (!store?.isReady) throw new Error("Minted tokens are not initialized.");
  return store;
}

function orgItem(organization: string): string {
  return `${ITEMS.brain}:${organization}`;
}

/** Returns the team-cloud token for a client organization. Empty if this machine has none. */
export function getOrgBrainToken(organization: string): string {
  return store?.read(orgItem(organization)) ?? "";
}

export async function setOrgBrainToken(organization: string, token: string): Promise<void> {
  if (!store || !keychainAvailable()) {
    throw new Error("Switching organizations needs the login Keychain, and it is not available.");
  }
  if (!(await store.storeChecked(orgItem(organization), token))) {
    throw new Error("The Keychain did not keep the organization's brain token.");
  }
}

export async function clearOrgBrainToken(organization: string): Promise<void> {
  await store?.remove(orgItem(organization));
}
