import { errorMessage, log, logWarning } from "../../../lib/log.js";
import { CLOUD_TOKEN } from "../../agent/agent-env.js";
import { DOPPLER_PREFIX, fetchLinkedSecrets } from "./doppler.js";
import { readProjectSecrets } from "./store.js";

/**
 * Returns the environment of an agent's session: that of this process, the team cloud's token and the project's Doppler
 * secrets. If the secrets can't be fetched, the session starts without them.
 */
export async function sessionEnvWithSecrets(
  slug: string,
  brainToken?: string | null,
): Promise<Record<string, string>> {
  const inherited = Object.entries(process.env).filter(
    (entry): entry is [string, string] => entry[1] !== undefined && !entry[0].startsWith(DOPPLER_PREFIX),
  );
  const env = Object.fromEntries(inherited);
  const token = brainToken?.trim();
  if (token) env[CLOUD_TOKEN] = token;
  try {
    const { doppler } = await readProjectSecrets(slug);
    if (!doppler) return env;
    const result = await fetchLinkedSecrets(doppler);
    if (result.ok) {
      log("secrets", `injected ${result.count} env var(s) from Doppler for ${slug}`);
      return { ...env, ...result.env };
    }
    logWarning("secrets", `Doppler fetch failed for ${slug}: ${result.error}`);
  } catch (error) {
    logWarning("secrets", `Doppler fetch threw for ${slug}: ${errorMessage(error)}`);
  }
  return env;
}
