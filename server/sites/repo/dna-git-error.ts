export type DnaGitCode = "no-gh" | "no-auth" | "no-access" | "git-failed" | "behind";

/** The shared design repository can't be used, or has refused a change. */
export class DnaGitError extends Error {
  override name = "DnaGitError";

  constructor(
    readonly code: DnaGitCode,
    sentence: string,
  ) {
    super(sentence);
  }
}
