/*
 * Checks how a failing `gh` is understood: false if the answer means that nobody is signed in, an
 * error if GitHub gave no answer.
 */
import { expect, it } from "vitest";
import { answerTool, openSandbox } from "../../../test/bench/index.js";
import { isGhSignedIn } from "./repo-tools.js";

it.each([
  ["says that nobody is signed in", "To get started with GitHub CLI, please run:  gh auth login", false],
  ["refuses the token", "gh: Bad credentials (HTTP 401)", false],
  ["can't be reached", "error connecting to api.github.test\ncheck your internet connection", null],
  ["is down", "gh: Back soon (HTTP 503)", null],
  ["is hidden by a network's sign-in page", "tls: failed to verify certificate: x509: wrong name", null],
])("checks the sign-in if GitHub %s", async (_, stderr, expected) => {
  const sandbox = openSandbox({ apply: true });
  // `gh auth status` prints this for every failure, even if the token is valid.
  answerTool(sandbox, { tool: "gh", args: ["auth"], exit: 1, stderr: "X The token in keyring is invalid." });
  // The first command fails alike in every case, so only the error text of this second one can
  // decide.
  answerTool(sandbox, { tool: "gh", args: ["api", "user"], exit: 1, stderr });
  // Turns the error into null, so that one table can hold both outcomes.
  expect(await isGhSignedIn().catch(() => null)).toBe(expected);
});
