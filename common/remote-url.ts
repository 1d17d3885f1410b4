/** The names under which screens know the address rules that the git side keeps. */
export {
  CASE_BLIND_HOSTS as knownForgeHosts,
  isRemoteRepoUrl as isGitRemoteUrl,
  normalizeRemoteUrl as sanitizeRemoteUrl,
} from "./repo-identity.js";
