import { defaultColumns } from "./columns.js";
import type { AppConfig } from "./config.js";

/**
 * Returns the configuration that is written if there is none yet. It doesn't fill in missing keys of an existing one.
 */
export function defaultConfig(): AppConfig {
  return {
    defaultAgent: "claude",
    theme: "dark",
    port: 7890,
    defaultColumns: defaultColumns(),
    maxConcurrentTasks: 5,
    coworkerHandoffEnabled: false,
    content: { seoTitleMax: 60, seoDescriptionMax: 160 },
  };
}
