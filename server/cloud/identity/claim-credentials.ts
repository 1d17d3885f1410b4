/*
 * Exchanges a sign-in for this machine's tokens and saves them with the address of the cloud they
 * belong to. The brain token comes first, under a lock shared by the processes of this machine,
 * and then the ticket token. A stored token is kept only as long as its cloud doesn't refuse it,
 * which is found out by asking that cloud. Problems end in the log, and the outcome is both
 * returned and published as the workspace's claim state.
 */
import { errorMessage } from "../../lib/log.js";
import { wait } from "../../lib/wait.js";
import type { QuellanSettings } from "../../store/cloud/quellan-settings.js";
import { isInvalidTokenRefusal } from "../../store/cloud/token-outcome.js";
import {
  type ClaimState,
  noteClaimRefusal,
  setWorkspaceClaimState,
} from "../../store/cloud/workspace-claim.js";
import { loadConfig, updateConfig } from "../../store/config.js";
import { withNamedLock } from "../../store/named-lock.js";
import { bearer } from "../../store/tokens/bearer.js";
import {
  getBrainToken,
  mintedTokenPresence,
  mintedTokensReady,
  setMintedToken,
} from "../../store/tokens/minted-tokens.js";
import { deviceLabel, getDeviceId } from "./device.js";
import { type CloudAccess, requestProvisionedCredential } from "./provisioned-credential.js";
import { claimTicketServiceToken } from "./ticket-token.js";

const RETRY_MS = 250;
const WHOAMI_MS = 10_000;
/**
 * `staleMs` is longer than any request takes. Otherwise a waiting process would think that the lock's holder is gone.
 */
const CLAIM_LOCK = { staleMs: 30_000, patienceMs: 60_000 };

const NO_STORE =
  "quellan: not claiming credentials: the token store (the login Keychain on macOS) could not be read at startup, so this machine's tokens are unknown. Cloud features stay off until Plenara restarts with the Keychain unlocked.";

export interface ClaimOptions {
  /** Whether to keep the tokens that this machine already has, unless the team cloud refuses them. */
  onlyMissing?: boolean;
}

/** Uses a sign-in to get the tokens for this machine. Never throws, but logs each problem. */
export async function claimDeviceCredentials(
  { baseUrl }: QuellanSettings,
  accessToken: string,
  log: (line: string) => void,
  { onlyMissing = false }: ClaimOptions = {},
): Promise<ClaimState> {
  // Stays like this if the store can't be read or the brain claim throws. If only the ticket claim
  // throws, the state of the brain claim has already been assigned and is kept.
  let state: ClaimState = "unclaimed";
  if (!mintedTokensReady()) log(NO_STORE);
  else {
    try {
      const deviceId = await getDeviceId();
      const device = { accessToken, deviceId, deviceLabel: deviceLabel() };
      state = await claimBrainCredential({ ...device, baseUrl, onlyMissing, log });
      await claimTicketServiceToken({ ...device, signIn: !onlyMissing, log });
    } catch (error) {
      log(`quellan: could not claim credentials: ${errorMessage(error)}`);
    }
  }
  setWorkspaceClaimState(state);
  return state;
}

interface BrainClaim {
  baseUrl: string;
  accessToken: string;
  deviceId: string;
  deviceLabel: string;
  onlyMissing: boolean;
  log(line: string): void;
}

/** Runs one claim at a time on this machine, because each claim revokes the previous token. */
function claimBrainCredential(claim: BrainClaim): Promise<ClaimState> {
  return withNamedLock("quellan-claim", () => claimWhileLocked(claim), CLAIM_LOCK);
}

/**
 * Reads the configuration and the tokens only once it has the lock. If two processes start
 * together, the second one thus finds what the first has saved and returns "held" instead of
 * revoking it with a claim of its own.
 */
async function claimWhileLocked({ onlyMissing, log, ...request }: BrainClaim): Promise<ClaimState> {
  if (onlyMissing) {
    const { cloud } = await loadConfig();
    const hasAddress = Boolean(cloud?.workersUrl?.trim());
    // A token without an address can't be used, so it doesn't count as held and a new claim
    // follows.
    if (hasAddress && mintedTokenPresence().brain) {
      if (!(await heldBrainTokenRejected())) return "held";
      log("quellan: the Worker rejected this machine's brain token as invalid; claiming a new one");
    }
    // Don't get a token for a cloud that the user has switched off.
    if (hasAddress && cloud?.enabled === false) return "unclaimed";
  }
  const answer = await requestProvisionedCredential(request);
  if (!answer.ok) {
    log(`quellan: no brain credential provisioned (${answer.error})`);
    if (answer.said) noteClaimRefusal(answer.said);
    return answer.setup ?? "unclaimed";
  }
  // By now the new token has been issued and the previous one revoked, so a failed save would
  // leave the machine with a useless token. That is why it is tried twice, 250 ms apart. The
  // second try writes both parts again, whatever the first one managed to write.
  const save = () => saveProvisionedCredential(answer.value, answer.connection);
  try {
    await save().catch(async () => {
      await wait(RETRY_MS);
      await save();
    });
    log("quellan: claimed a brain credential for this device");
    return "claimed";
  } catch (error) {
    const loss = "so this device is holding a credential Quellan has revoked";
    log(`quellan: could not store the brain credential, ${loss}: ${errorMessage(error)}`);
    return "unclaimed";
  }
}

/**
 * Stores the token before the address. If the token can't be stored, this throws before the cloud
 * is switched on.
 */
export async function saveProvisionedCredential(value: string, connection?: CloudAccess): Promise<void> {
  await setMintedToken("brain", value);
  if (!connection) return;
  const { workersUrl, mcpTransport } = connection;
  await updateConfig((config) => {
    // Later entries win: "http" applies only if the stored configuration has no transport, and a
    // transport in the connection replaces both. Other stored fields, such as the device's id,
    // survive.
    config.cloud = {
      mcpTransport: "http",
      ...config.cloud,
      enabled: true,
      workersUrl,
      ...(mcpTransport && { mcpTransport }),
    };
  });
}

export async function heldBrainTokenRejected(): Promise<boolean> {
  const { cloud } = await loadConfig();
  return isTokenRefusedBy(cloud?.workersUrl ?? "", getBrainToken());
}

/** Only an explicit refusal counts. A cloud that doesn't answer hasn't refused the token. */
export async function isTokenRefusedBy(address: string, token: string): Promise<boolean> {
  const workersUrl = address.trim().replace(/\/+$/, "");
  if (!workersUrl || !token) return false;
  try {
    const response = await fetch(`${workersUrl}/api/whoami`, {
      headers: { authorization: bearer(token) },
      signal: AbortSignal.timeout(WHOAMI_MS),
    });
    // A body that isn't JSON makes this throw, so an error page from a proxy doesn't count as a
    // refusal.
    return isInvalidTokenRefusal(response.status, await response.json());
  } catch {
    return false;
  }
}
