/*
 * Undoes locally what a sign-in stored: the minted tokens, the token of each organization, and the
 * organization entries in the config.
 */
import { loadConfig, updateConfig } from "../../store/config.js";
import { revokeIssuedMarrowbyToken } from "../../store/tokens/marrowby.js";
import {
  clearMintedToken,
  clearOrgBrainToken,
  getMarrowbyToken,
  mintedTokenPresence,
} from "../../store/tokens/minted-tokens.js";

/** Removes the tokens and organizations that a sign-in has brought to this machine. */
export async function clearStoredApiToken(): Promise<void> {
  const config = await loadConfig();
  await clearMintedToken("brain");
  // Revoked before it is cleared, because the revocation needs the token itself.
  if (mintedTokenPresence().marrowby) await revokeIssuedMarrowbyToken(config, getMarrowbyToken());
  await clearMintedToken("marrowby");
  // The config is the only list used to find these tokens, so its entries are deleted last. If
  // clearing one fails, the names remain for another attempt.
  const organizations = Object.keys(config.clientOrganizations ?? {});
  for (const organization of organizations) await clearOrgBrainToken(organization);
  if (organizations.length === 0 && !config.activeOrganization) return;
  await updateConfig((current) => {
    delete current.clientOrganizations;
    delete current.activeOrganization;
  });
}
