import type { AppConfig } from "../../../common/records/config.js";

/** Starts the studio that ships with the app; null when none does. */
export async function startEmbeddedStudio(_config: AppConfig): Promise<{ port: number; url: string } | null> {
  return null;
}

export async function stopEmbeddedStudio(): Promise<void> {}
