import type { AppConfig } from "../../../common/records/config.js";
import { orgDnaRepo } from "../../store/cloud/org-settings.js";

let settings: Pick<AppConfig, "dnaRepo"> = {};

/** Sets the configuration from which `dnaRepo` reads this machine's own setting. */
export function setDnaRepoSettings(config: Pick<AppConfig, "dnaRepo">): void {
  settings = config;
}

/** Returns the shared design repository as "owner/name". The organization's setting comes before this machine's. */
export function dnaRepo(): string | undefined {
  return orgDnaRepo(settings.dnaRepo)?.trim();
}
