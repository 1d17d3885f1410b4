import type { AppConfig } from "../../../common/records/config.js";
import { updateConfig } from "../../store/config.js";

/** Keeps the team cloud's own word on whether it is the team platform. */
export async function recordMainBrainIsPlatform(config: AppConfig, isPlatform: unknown): Promise<void> {
  if (typeof isPlatform !== "boolean" || !config.cloud || config.cloud.isPlatform === isPlatform) return;
  await updateConfig(({ cloud }) => {
    if (cloud) cloud.isPlatform = isPlatform;
  });
  config.cloud.isPlatform = isPlatform;
}
