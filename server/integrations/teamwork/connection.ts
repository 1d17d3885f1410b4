/*
 * Reads, saves and removes the Teamwork site and key in the stored config. The connection counts
 * as configured when getTeamworkConfig returns something, and the key itself is never returned.
 */
import { mayCarryToken } from "../../../common/token-address.js";
import { RpcError } from "../../lib/rpc-error.js";
import { updateConfig } from "../../store/config.js";
import { forgetTeamworkPeople, getTeamworkConfig, type TeamworkSite } from "./teamwork-client.js";

const HAS_SCHEME = /^[a-z][a-z0-9+.-]*:\/\//i;

export async function isConfigured(): Promise<{ configured: boolean; siteUrl: string }> {
  const config = await getTeamworkConfig();
  return { configured: config !== null, siteUrl: config?.siteUrl ?? "" };
}

/** Saves the site and the key. Doesn't check the key. */
export async function configure({ siteUrl, apiKey }: TeamworkSite): Promise<{ ok: true }> {
  const typed = siteUrl.trim();
  const address = (HAS_SCHEME.test(typed) ? typed : `https://${typed}`).replace(/\/$/, "");
  // Runs before anything is saved, so a refused address leaves the earlier connection as it was.
  if (!mayCarryToken(address)) {
    const sentence = "Enter the Teamwork address as https://, for example https://example.teamwork.com.";
    throw new RpcError("BAD_REQUEST", sentence);
  }
  await updateConfig((config) => {
    config.teamworkSiteUrl = address;
    config.teamworkApiKey = apiKey;
  });
  return { ok: true };
}

export async function disconnect(): Promise<{ ok: true }> {
  await updateConfig((config) => {
    delete config.teamworkSiteUrl;
    delete config.teamworkApiKey;
  });
  forgetTeamworkPeople();
  return { ok: true };
}
