/*
 * Checks the rules behind the card pickers: which base branch a repository gets, when a project
 * has no branches to offer, which base a new card gets and which cards are offered as blockers.
 * The functions take plain objects, so the tests need neither a server nor a rendered component.
 * The branch tests share `shape`, whose three repositories each end at a different fallback.
 */
import { describe, expect, it } from "vitest";
import { blockersToOffer } from "./blocking-card-picker.js";
import { branchChoice, whyNoBranches, withBranch } from "./repo-branches.js";
import { usualBase } from "./usual-base.js";

/**
 * `api` has a default that isn't among its branches, `web` has only a checked-out branch, and
 * `constructor` has neither. Plain objects inherit a property of that last name, so a lookup such
 * as `defaults[repo]` would find a function there instead of nothing.
 */
const shape = {
  kind: "multi" as const,
  repos: ["api", "web", "constructor"],
  branches: {
    api: { current: "main", branches: ["main", "next"] },
    web: { current: "trunk", branches: ["trunk"] },
  },
  defaults: { api: "stable" },
};

describe("the base branch of a repository", () => {
  it.each([
    [
      "the project's own, though it is no branch yet",
      "api",
      {},
      "stable",
      "project default",
      ["stable", "main (current)", "next"],
    ],
    ["the one that is checked out", "web", {}, "trunk", "this repo's branch", ["trunk (current)"]],
    [
      "the card's own",
      "api",
      { api: "next" },
      "next",
      "this card only",
      ["stable", "main (current)", "next"],
    ],
    ["main, when nothing is known", "constructor", {}, "main", "this repo's branch", ["main"]],
  ])("is %s", (_, repo, baseRefs, value, note, labels) => {
    // For `api` without a choice of its own, `stable` is missing from `main` and `next`, so it is
    // put in front of them. Only `main`, the current branch, gets the suffix.
    const choice = branchChoice(shape, repo, baseRefs);
    expect(choice).toMatchObject({ value, note });
    expect(choice.options.map(({ label }) => label)).toEqual(labels);
  });

  it("is stored for the card only if it differs from the project's", () => {
    const own = withBranch(shape, { web: "x" }, "api", "next");
    expect(own).toEqual({ web: "x", api: "next" });
    // `stable` is what `api` gets anyway, so its entry goes, while the one for `web` stays.
    expect(withBranch(shape, own, "api", "stable")).toEqual({ web: "x" });
  });
});

it("says why a project has no branches, and nothing for a folder in a repository, which has some", () => {
  const why = (repos: string[], branches: string[], withoutWorktrees?: string) => {
    const kind = repos.length > 0 ? "multi" : "none";
    const project = { ...shape, kind, repos, ...(withoutWorktrees && { withoutWorktrees }) } as const;
    return whyNoBranches(project, branches, "run it");
  };
  expect(why(["api", "web"], [])).toBe(
    "This project has 2 repositories. Add one of them as a project to run it.",
  );
  expect(why(["api"], [])).toContain("holds the repository api.");
  expect(why([], [], "This folder isn't kept with git")).toBe("This folder isn't kept with git.");
  // A reason is passed here too, but one listed branch is enough for null.
  expect(why([], ["main"], "This folder is a part of the repository mono")).toBeNull();
});

describe("the usual base of a new card", () => {
  // `next` is listed only as `origin/next`, which must be enough for the machine's choice to count
  // as existing.
  const branches = { current: "master", branches: [{ name: "master" }, { name: "origin/next" }] };
  it.each([
    ["the project's choice, whatever there is", "develop", "next", branches, "develop"],
    ["this machine's, where it exists", "", "next", branches, "next"],
    ["the branch that is checked out, where it doesn't", undefined, "develop", branches, "master"],
    ["left to the server before there is a branch", "", "next", { current: "main", branches: [] }, ""],
  ])("is %s", (_, project, machine, listed, base) => {
    expect(usualBase({ baseRef: project }, { baseRef: machine }, listed)).toBe(base);
  });
});

describe("blockersToOffer", () => {
  const cards = [
    { id: "a1", title: "Read the settings", columnId: "backlog" },
    { id: "b2", title: "Draw the line", columnId: "done" },
    { id: "c3", title: "Old line", columnId: "trash" },
    { id: "d4", title: "Long line", columnId: "review" },
  ];
  it.each([
    ["every other card that does not block yet", "", ["b2"]],
    ["those whose title fits", " LINE ", ["b2"]],
    ["those whose id fits", "B2", ["b2"]],
    ["none that fits nothing", "zzz", []],
  ])("offers %s", (_, search, expected) => {
    // This link rules out `d4`. The card `a1` itself and the trashed `c3` aren't offered either,
    // so only `b2` is left, although " LINE " would also fit the titles of `c3` and `d4`.
    const waiting = [{ from: "d4", to: "a1" }];
    expect(blockersToOffer(cards, waiting, "a1", search).map(({ id }) => id)).toEqual(expected);
  });
});
