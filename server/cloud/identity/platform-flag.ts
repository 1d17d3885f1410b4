import type { AppConfig } from "../../../common/records/config.js";
import { updateConfig } from "../../store/config.js";

/** Stores whether the team cloud is the team platform, as the cloud itself reports it. */
export async function recordMainBrainIsPlatform(config: AppConfig, isPlatform: unknown): Promise<void> {
  if (typeof isPlatform !== "boolean" || !config.cloud || config.cloud.isPlatform === isPlatform) return;
  await updateConfig(({ cloud }) => {
    if (cloud) cloud.isPlatform = isPlatform;
  });
  config.cloud.isPlatform = isPlatform;
}
