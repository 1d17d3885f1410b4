/** The error when git isn't installed. On macOS, the system has a placeholder that prints its own message. */
const NO_GIT = /^(?:spawn git ENOENT|xcode-select: |xcrun: error: )|Xcode license/m;

export const GIT_MISSING =
  "Git can't be run on this computer. Install it, then try again (on macOS with: xcode-select --install).";

export const isGitMissingMessage = (stderr: string) => NO_GIT.test(stderr);
