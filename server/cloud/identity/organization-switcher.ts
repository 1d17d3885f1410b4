/*
 * Switches this machine between its main connection and the organizations of the signed-in user.
 * The app registers one switcher in a module variable, and other modules fetch it from there. A
 * switch reuses the stored token of an organization if its cloud still accepts it, and otherwise
 * claims a new token and stores it. Each successful path ends in `activate`, which changes the
 * stored config and then the live config object that the list is built from.
 */
import { isObject } from "../../../common/json.js";
import type { AppConfig, ClientOrganization } from "../../../common/records/config.js";
import { errorMessage } from "../../lib/log.js";
import type { QuellanSettings } from "../../store/cloud/quellan-settings.js";
import type { PendingWorkspace } from "../../store/cloud/workspace-claim.js";
import { updateConfig } from "../../store/config.js";
import { bearer } from "../../store/tokens/bearer.js";
import { getOrgBrainToken, keychainAvailable, setOrgBrainToken } from "../../store/tokens/minted-tokens.js";
import { isTokenRefusedBy } from "./claim-credentials.js";
import { deviceLabel, getDeviceId, organizationDeviceId } from "./device.js";
import { PRODUCT, requestProvisionedCredential } from "./provisioned-credential.js";
import type { QuellanSession } from "./session-file.js";
import { QUELLAN_LIMIT_MS } from "./token-exchange.js";

export interface OrganizationEntry {
  uuid: string;
  name: string;
  active: boolean;
}

/**
 * Expected failures come back as a sentence for the user. `active` is null after a switch to the
 * main connection.
 */
export type SwitchResult = { ok: true; active: string | null } | { ok: false; error: string };

/** Switches the organization that this machine works for. */
export interface OrganizationSwitcher {
  list(): Promise<OrganizationEntry[]>;
  use(organization: string | null): Promise<SwitchResult>;
}

/**
 * One switcher for the whole process. It stays null until something registers one, and a later
 * registration replaces the earlier one.
 */
let registered: OrganizationSwitcher | null = null;

export function registerOrganizationSwitcher(switcher: OrganizationSwitcher | null): void {
  registered = switcher;
}

export function organizationSwitcher(): OrganizationSwitcher | null {
  return registered;
}

/**
 * The `Record` type makes the compiler demand a sentence for every pending state, so a new state
 * can't be added without one.
 */
const SETUP_SENTENCES: Record<PendingWorkspace, string> = {
  building: "That organization's workspace is still being set up. Switch to it again in a few minutes.",
  failed: "Setup of that organization's workspace is taking longer than expected. Kelvaro has been told.",
  suspended: "That organization's workspace is suspended. Renew on its Billing page to use it again.",
};

/**
 * Builds a switcher around a live config object. `getSession` is asked again on every call, so a
 * sign-in or sign-out in between takes effect without a new registration. `config` must be the
 * object that the rest of the app reads, because a switch changes it in place.
 */
export function sessionSwitcher(
  { baseUrl }: QuellanSettings,
  getSession: () => Promise<QuellanSession | null>,
  config: AppConfig,
): OrganizationSwitcher {
  const listWith = (accessToken: string) => listOrganizations({ baseUrl, accessToken, config });
  return {
    async list() {
      const session = await getSession();
      // `listed` is null without a session and also when the request fails. Both cases fall back
      // to what the config remembers.
      const listed = session && (await listWith(session.accessToken));
      const known = knownOrganizations(config);
      if (!listed) return known;
      // If the user was removed from the organization in use, list it anyway. Otherwise the list could be empty and
      // hidden, and they couldn't switch back to the main connection.
      const isListed = ({ uuid }: OrganizationEntry) => listed.some((entry) => entry.uuid === uuid);
      // The service's list comes first. If it has A and B while the config has C in use, the
      // result is A, B, C. A remembered organization that is neither listed nor in use is left
      // out.
      return [...listed, ...known.filter((entry) => entry.active && !isListed(entry))];
    },
    async use(organization) {
      // Going back to the main connection needs no session, Keychain or request. The remembered
      // organizations stay in the config.
      if (organization === null) return activate(config, null);
      const session = await getSession();
      if (!session)
        return { ok: false, error: "Sign in to Quellan first; there is no session to switch with." };
      const { accessToken } = session;
      // The name is only a label. If the list can't be loaded or lacks this organization, `name`
      // is undefined and the switch goes on; the identity service decides whether to issue a
      // credential.
      const name = (await listWith(accessToken))?.find(({ uuid }) => uuid === organization)?.name;
      return switchOrganization({ baseUrl, accessToken, organization, name, config });
    },
  };
}

/**
 * Returns the organizations that this machine has worked for. They are listed even if the sign-in has expired, so that
 * the user can still switch.
 */
function knownOrganizations({ clientOrganizations = {}, activeOrganization }: AppConfig) {
  return Object.entries(clientOrganizations)
    .map(([uuid, { name }]): OrganizationEntry => ({ uuid, name, active: uuid === activeOrganization }))
    .sort(byName);
}

const byName = (a: OrganizationEntry, b: OrganizationEntry) => a.name.localeCompare(b.name);

/** Returns the organizations that the user belongs to. Null if the identity service gives no usable answer. */
async function listOrganizations({
  baseUrl,
  accessToken,
  config,
}: {
  baseUrl: string;
  accessToken: string;
  config: AppConfig;
}): Promise<OrganizationEntry[] | null> {
  try {
    // Trailing slashes are cut so that the joined address has exactly one slash before `api`.
    const response = await fetch(`${baseUrl.replace(/\/+$/, "")}/api/organizations?product=${PRODUCT}`, {
      headers: { authorization: bearer(accessToken), accept: "application/json" },
      signal: AbortSignal.timeout(QUELLAN_LIMIT_MS),
    });
    const body: unknown = response.ok ? await response.json() : null;
    if (!isObject(body) || !Array.isArray(body.organizations)) return null;
    // An entry without a text `uuid` is dropped, because nothing could switch to it. One without a
    // text name stays, with an empty name.
    return body.organizations
      .filter(isObject)
      .flatMap(({ uuid, name }) =>
        typeof uuid === "string"
          ? [{ uuid, name: typeof name === "string" ? name : "", active: uuid === config.activeOrganization }]
          : [],
      )
      .sort(byName);
  } catch {
    return null;
  }
}

interface Switch {
  baseUrl: string;
  accessToken: string;
  organization: string;
  name?: string;
  config: AppConfig;
}

export async function switchOrganization(wanted: Switch): Promise<SwitchResult> {
  const { organization, config } = wanted;
  // Checked before anything is claimed. A claim revokes the device's previous token, so the new
  // one must have a place to be stored.
  if (!keychainAvailable())
    return { ok: false, error: "Switching organizations needs the login Keychain, and it is not available." };
  const known = config.clientOrganizations?.[organization];
  const token = getOrgBrainToken(organization);
  // Only claim a new token if there is none, or if the cloud refuses the stored one.
  if (known && token && !(await isTokenRefusedBy(known.workersUrl, token)))
    return activate(config, organization, known);
  try {
    // Awaited inside the `try` so that a rejection, such as a failed token write, becomes an error
    // result here.
    return await claimOrganization(wanted, known);
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
}

/**
 * Requests a credential for this device and organization, stores the token, and then activates the
 * organization. An early return leaves the stored token and the config as they were.
 */
async function claimOrganization(
  { baseUrl, accessToken, organization, name, config }: Switch,
  known: ClientOrganization | undefined,
): Promise<SwitchResult> {
  // The device id is derived per organization from the machine's own id, so the request doesn't
  // use the plain machine id.
  const answer = await requestProvisionedCredential({
    baseUrl,
    accessToken,
    organization,
    deviceId: organizationDeviceId(await getDeviceId(), organization),
    deviceLabel: deviceLabel(),
  });
  if (!answer.ok) return { ok: false, error: answer.setup ? SETUP_SENTENCES[answer.setup] : answer.error };
  // An address in the answer wins over the remembered one. The remembered one serves when the
  // answer carries no usable connection.
  const connection = answer.connection ?? known;
  if (!connection?.workersUrl) {
    const error = "Quellan has no brain address for that organization, so there is nothing to switch to.";
    return { ok: false, error };
  }
  // Stored before the config changes. If this fails, the machine keeps working for its previous
  // organization and doesn't point at one without a token.
  await setOrgBrainToken(organization, answer.value);
  const { workersUrl, mcpTransport } = connection;
  return activate(config, organization, {
    ...known,
    name: name ?? known?.name ?? "",
    workersUrl,
    ...(mcpTransport && { mcpTransport }),
  });
}

/** Makes an organization the one that this machine works for. Null is the machine's main connection. */
async function activate(
  live: AppConfig,
  organization: string | null,
  entry?: ClientOrganization,
): Promise<SwitchResult> {
  // Written as a function because it runs twice, on the config that `updateConfig` passes in and
  // on the live object. An `entry` is merged into a new object, which also works when no
  // organization has been remembered yet.
  const change = (config: AppConfig) => {
    if (organization === null) delete config.activeOrganization;
    else {
      config.activeOrganization = organization;
      if (entry) config.clientOrganizations = { ...config.clientOrganizations, [organization]: entry };
    }
  };
  await updateConfig(change);
  // Runs only after the stored config has been updated. If that update throws, the live object
  // keeps its old values and the two still agree.
  change(live);
  return { ok: true, active: organization };
}
