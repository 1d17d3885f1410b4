import type { AppConfig } from "../../../common/records/config.js";

/** Fetches the credentials that this machine lacks, when its user has signed in from the command line. */
export async function claimCredentialsAtStart(_config: AppConfig): Promise<void> {}
