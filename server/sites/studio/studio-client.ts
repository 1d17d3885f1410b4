import type { AppConfig } from "../../../common/records/config.js";

/** A way to the design studio, or what to tell the user. */
export async function resolveStudioClient(
  _config: AppConfig,
): Promise<{ error: string } | { client: unknown }> {
  return {
    error:
      "Fennick is unavailable: this machine has no studio configured and is not connected to the team cloud. Connect to the cloud, or set the studio base URL and token in Settings.",
  };
}
