/** Matches the error if git isn't installed. macOS has a placeholder for git, which prints its own messages. */
const NO_GIT = /^(?:spawn git ENOENT|xcode-select: |xcrun: error: )|Xcode license/m;

export const GIT_MISSING =
  "Git can't be run on this computer. Install it, then try again (on macOS with: xcode-select --install).";

export const isGitMissingMessage = (stderr: string) => NO_GIT.test(stderr);
