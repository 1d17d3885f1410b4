/*
 * Checks which variables each of the two functions takes out of an environment, and which fixed
 * ones an inspection adds.
 */
import { describe, expect, it } from "vitest";
import { inspectionEnvironment, withoutRepoSelectors } from "./git-environment.js";

/**
 * `Git_Work_Tree` is in mixed case because names are compared in upper case.
 */
const env = {
  PATH: "/bin",
  GIT_DIR: "/other",
  Git_Work_Tree: "/other",
  GIT_CONFIG_COUNT: "1",
  GIT_CONFIG_KEY_0: "core.pager",
  GIT_CONFIG_VALUE_0: "x",
  GIT_CONFIG_GLOBAL: "/mine",
  LANGUAGE: "de",
  LC_ALL: "de_DE.UTF-8",
};

describe("git's environment", () => {
  it("loses only the variables that select another repository", () => {
    const { GIT_DIR, Git_Work_Tree, ...others } = env;
    expect(withoutRepoSelectors(env)).toEqual(others);
  });

  it("has only the repository's and the user's own settings for an inspection", () => {
    // `GIT_CONFIG_GLOBAL` stays although other `GIT_CONFIG` names go, because the pattern must
    // match the whole name.
    expect(inspectionEnvironment(env)).toEqual({
      PATH: "/bin",
      GIT_CONFIG_GLOBAL: "/mine",
      LC_ALL: "C",
      GIT_OPTIONAL_LOCKS: "0",
      GIT_TERMINAL_PROMPT: "0",
      GIT_NO_LAZY_FETCH: "1",
      GIT_ALLOW_PROTOCOL: "none",
    });
  });
});
