/** A project's credentials on this machine, and what agents get of them. */
export { type DopplerCheckResult, testDoppler } from "./doppler.js";
export {
  type DopplerRef,
  dopplerRefSchema,
  type ProjectSecrets,
  type SshEntry,
  sshEntrySchema,
  type TestAccount,
  testAccountSchema,
  type WordpressSite,
  wordpressSiteSchema,
} from "./records.js";
export { sessionEnvWithSecrets } from "./session-env.js";
export { regenerateSshConfig, type SshCheckResult, sshPromptLine, testSshConnection } from "./ssh.js";
export { readProjectSecrets, updateProjectSecrets } from "./store.js";
export { regenerateTestAccountsFile, testAccountsPromptLine } from "./test-accounts.js";
