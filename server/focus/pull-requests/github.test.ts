/*
 * Checks the functions that interpret GitHub data, using fixed texts and values, so neither gh nor
 * a network is needed.
 */
import { describe, expect, it } from "vitest";
import { activeAccount, remoteKind } from "./github.js";
import { checksState } from "./lookup.js";

/**
 * Leaving out `active` also leaves out the "Active account" line, which gives the shape of output
 * that has no such marker.
 */
const login = (name: string, active?: boolean) =>
  `  ✓ Logged in to github.com account ${name} (keyring)\n${active === undefined ? "" : `  - Active account: ${active}\n`}`;

describe("reading GitHub's state", () => {
  it.each<[string, string, string | null]>([
    ["the active one of two accounts", login("ann", false) + login("kim", true), "kim"],
    ["an older version's only account", "Logged in to github.com as ann (oauth)", "ann"],
    ["nobody", "You are not logged into any GitHub hosts.", null],
  ])("finds %s", (_, output, user) => {
    expect(activeAccount(output)).toBe(user);
  });

  // The first address has a user name, a ".git" ending and a final slash, none of which may end up
  // in the repository name. Its capitals must survive.
  it.each([
    ["https://kim@github.com/Owner/Site.git/", { remote: "github-https", repo: "Owner/Site" }],
    ["git@github.com:owner/site", { remote: "github-ssh", repo: "owner/site" }],
    ["git@example.test:owner/site.git", { remote: "other", repo: null }],
    ["", { remote: "none", repo: null }],
  ])("recognises the remote %j", (url, expected) => {
    expect(remoteKind(url)).toEqual(expected);
  });

  // The "fail" case also has a queued check, which shows that a failure outranks waiting. An empty
  // conclusion without a state counts as still running.
  it.each([
    ["none", []],
    ["pending", [{ conclusion: "SUCCESS" }, { state: "QUEUED" }]],
    ["pending", [{ conclusion: "" }]],
    ["fail", [{ conclusion: "CANCELLED" }, { state: "QUEUED" }]],
    ["pass", [{ conclusion: "SUCCESS" }, { state: "SUCCESS" }]],
  ])("reports the checks as %s: %j", (expected, rollup) => {
    expect(checksState(rollup)).toBe(expected);
  });
});
