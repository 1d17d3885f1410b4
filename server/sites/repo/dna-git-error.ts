export type DnaGitCode = "no-gh" | "no-auth" | "no-access" | "git-failed" | "behind";

/** Why the shared design repository could not be used, or did not take a change. */
export class DnaGitError extends Error {
  override name = "DnaGitError";

  constructor(
    readonly code: DnaGitCode,
    sentence: string,
  ) {
    super(sentence);
  }
}
