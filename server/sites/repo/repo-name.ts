import type { AppConfig } from "../../../common/records/config.js";
import { orgDnaRepo } from "../../store/cloud/org-settings.js";

let settings: Pick<AppConfig, "dnaRepo"> = {};

/** This machine's live settings, which may name a repository. */
export function setDnaRepoSettings(config: Pick<AppConfig, "dnaRepo">): void {
  settings = config;
}

/** The shared design repository as "owner/name": the organization's, else this machine's. */
export function dnaRepo(): string | undefined {
  return orgDnaRepo(settings.dnaRepo)?.trim();
}
