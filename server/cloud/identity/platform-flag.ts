import type { AppConfig } from "../../../common/records/config.js";
import { updateConfig } from "../../store/config.js";

/**
 * Stores whether this machine's cloud is the team platform, or another cloud that supports fewer requests. The cloud
 * itself reports this.
 */
export async function recordMainBrainIsPlatform(config: AppConfig, isPlatform: unknown): Promise<void> {
  if (typeof isPlatform !== "boolean" || !config.cloud || config.cloud.isPlatform === isPlatform) return;
  await updateConfig(({ cloud }) => {
    if (cloud) cloud.isPlatform = isPlatform;
  });
  config.cloud.isPlatform = isPlatform;
}
