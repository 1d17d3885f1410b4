import { defaultColumns } from "./columns.js";
import type { AppConfig } from "./config.js";

/** Written whole when there is no configuration yet. Keys missing from a stored one are not filled in. */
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
