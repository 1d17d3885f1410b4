/** The design wasn't copied, because it has a live site, which only changes when somebody publishes again. */
export const LIVE_SITE_CODE = "live-site";

export type DnaSyncCode =
  | typeof LIVE_SITE_CODE
  | "no-gh"
  | "no-auth"
  | "behind"
  | "no-access"
  | "no-output"
  | "repo-root"
  | "git-failed";

/** The result of copying a design into the shared repository. */
export interface DnaPushResult {
  pushed: boolean;
  /** Empty if the design never had a folder in the shared repository. */
  repoPath: string;
  reason?: string;
  code?: DnaSyncCode;
}

/** What went wrong, and what helps. */
export interface DnaSyncFailure {
  code: DnaSyncCode;
  title: string;
  detail: string;
  hint: string;
}

const TEXTS: Record<DnaSyncCode, { title: string; hint: string }> = {
  "no-gh": {
    title: "GitHub CLI not installed",
    hint: "Install the GitHub CLI (gh), then run `gh auth login` and publish again.",
  },
  "no-auth": {
    title: "Not signed in to GitHub",
    hint: "Run `gh auth login` in a terminal, then publish again.",
  },
  behind: {
    title: "Someone else changed this design first",
    hint: "The shared repo moved under this edit. Reload the design, then keep the edit again; the edit itself is in the section's History.",
  },
  "no-access": {
    title: "No access to the shared DNA repo",
    hint: "Your GitHub account can't read <repo>. Ask whoever administers it for write access, then publish again.",
  },
  "no-output": {
    title: "No local build output to sync",
    hint: "The design is live, but this machine has no built output to copy. Republish from the machine that built it.",
  },
  "repo-root": {
    title: "Design folder is a repository root",
    hint: "The folder is the top of a git repository, so it was not copied. Publish the design's build or output folder instead.",
  },
  [LIVE_SITE_CODE]: {
    title: "The live site stays as it is",
    hint: "Publish again to bring this version there.",
  },
  "git-failed": {
    title: "Git sync failed",
    hint: "The design is live. Publish again to retry the repo sync.",
  },
};

/** Explains why a design wasn't copied into the shared repository. Null if it was, or if that wasn't tried. */
export function describeDnaSyncFailure(
  result: DnaPushResult | null | undefined,
  repo: string | undefined,
): DnaSyncFailure | null {
  if (!result || result.pushed) return null;
  const code = result.code && Object.hasOwn(TEXTS, result.code) ? result.code : "git-failed";
  const { title, hint } = TEXTS[code];
  return {
    code,
    title,
    detail: result.reason || "The design published, but did not reach the shared repo.",
    hint: hint.replace("<repo>", () => repo || "the configured DNA repo"),
  };
}

const NO_ACCESS =
  /repository not found|could not resolve to a repository|permission denied|permission to|could not read from remote repository|error: 403|access denied/i;

/** Returns "no-access" if git failed because this account has no access to the repository. */
export function classifyDnaGitError(text: string | null | undefined): "no-access" | "git-failed" {
  return NO_ACCESS.test(text ?? "") ? "no-access" : "git-failed";
}
