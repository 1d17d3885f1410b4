import { getDesignRepoDir } from "../../store/paths.js";
import { isCloneOf } from "./clone-of-org.js";
import { isDesignRepoHere } from "./design-repo.js";
import { GH_LOGIN_HINT, ghAuthed, ghAvailable, ghRepoExists } from "./github.js";
import { dnaRepo } from "./repo-name.js";

export interface DnaGitStatus {
  ghInstalled: boolean;
  ghAuthed: boolean;
  cloned: boolean;
  repoDir: string;
  loginHint: string;
  repo?: string;
  /**
   * Whether the user's GitHub account can see the repository. Null if there is no repository to check, or no login to
   * GitHub.
   */
  repoReachable: boolean | null;
}

/** Returns what this machine needs to use the shared design repository, and whether it has that. */
export async function dnaGitStatus(checks = { ghAvailable, ghAuthed, ghRepoExists }): Promise<DnaGitStatus> {
  const repo = dnaRepo();
  const isInstalled = await checks.ghAvailable();
  const isSignedIn = isInstalled && (await checks.ghAuthed());
  return {
    ghInstalled: isInstalled,
    ghAuthed: isSignedIn,
    cloned: (await isDesignRepoHere()) && (!repo || (await isCloneOf(getDesignRepoDir(), repo))),
    repoDir: getDesignRepoDir(),
    loginHint: GH_LOGIN_HINT,
    ...(repo && { repo }),
    repoReachable: repo && isSignedIn ? await checks.ghRepoExists(repo) : null,
  };
}
