/**
 * Recognizes shell commands that run `git commit`, also with options between, like `git -C "my
 * repo" commit`.
 */
const ARGUMENT = `(?:"[^"]*"|'[^']*'|[^\\s"'])+`;
const OPTION = `(?:-[cC]\\s+${ARGUMENT}|(?!-[cC]\\s)--?[\\w-]+(?:=${ARGUMENT})?)`;
const GIT_COMMIT = new RegExp(`(?:^|[\\s;&|(])git(?:\\s+${OPTION})*\\s+commit(?![\\w-])`);

export function isGitCommitCommand(command: string | null | undefined): boolean {
  return !!command && GIT_COMMIT.test(command);
}
