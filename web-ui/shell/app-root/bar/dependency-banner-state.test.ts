import { describe, expect, it } from "vitest";
import { commandsIn, type DependencyStatus, dependencyBannerState } from "./dependency-banner-state.js";

const problem = (id: string, level: "blocked" | "degraded") => ({
  id,
  label: id.toUpperCase(),
  level,
  consequence: null,
  remedy: null,
  isForTeams: false,
});
const gone = (id: string, lastSeenOk: string | null = null) => ({ id, label: id.toUpperCase(), lastSeenOk });
const status = (
  problems: DependencyStatus["problems"],
  newlyMissing: DependencyStatus["newlyMissing"] = [],
): DependencyStatus => ({ pending: false, problems, newlyMissing });

const [git, tmux, gh, jq] = [
  problem("git", "blocked"),
  problem("tmux", "blocked"),
  problem("gh", "degraded"),
  problem("jq", "degraded"),
];

describe("dependencyBannerState", () => {
  it.each([
    [
      status([gh], [gone("gh", "2025-03-04T10:00:00Z")]),
      "GH has gone missing. It was working on 2025-03-04.",
    ],
    [status([gh], [gone("gh")]), "GH has gone missing."],
    [status([gh, git], [gone("gh"), gone("git")]), "2 tools Plenara was using have gone missing."],
    [status([gh, git]), "GIT missing."],
    [status([git, tmux, gh]), "2 required tools missing."],
    [status([gh]), "GH is not available."],
    [status([gh, jq]), "2 tools are missing or unreachable."],
  ])("summarizes the problems, %#: %s", (current, headline) => {
    expect(dependencyBannerState(current, null)?.headline).toBe(headline);
  });

  it("stays hidden once dismissed, until a problem appears, disappears or changes its level", () => {
    const dismissed = dependencyBannerState(status([gh, jq]), null)?.dismissKey ?? "";
    expect(dismissed).toBe("gh:degraded|jq:degraded");
    expect(dependencyBannerState(status([jq, gh]), dismissed)).toBeNull();
    for (const problems of [[gh], [gh, jq, git], [problem("gh", "blocked"), jq]]) {
      expect(dependencyBannerState(status(problems), dismissed)).not.toBeNull();
    }
  });

  it("shows nothing if nothing is known or missing, or if only teams need the missing tool", () => {
    const unused = { ...gh, isForTeams: true };
    expect(dependencyBannerState(status([unused], [gone("gh")]), null)?.headline).toBe(
      "GH has gone missing.",
    );
    for (const current of [undefined, status([]), status([unused]), { ...status([git]), pending: true }]) {
      expect(dependencyBannerState(current, null)).toBeNull();
    }
  });

  it("doesn't count a silent team cloud as a missing tool", () => {
    const cloud = [problem("brain", "degraded"), problem("cf-token", "degraded")];
    expect(dependencyBannerState(status(cloud, [gone("brain")]), null)).toBeNull();
    expect(dependencyBannerState(status([gh, ...cloud], [gone("brain")]), null)).toMatchObject({
      headline: "GH is not available.",
      dismissKey: "gh:degraded",
    });
  });
});

it.each([
  ["claude mcp add chrome-devtools -- npx -y tools", ["claude mcp add chrome-devtools -- npx -y tools"]],
  ["Install the GitHub CLI (brew install gh), then run `gh auth login`.", ["gh auth login"]],
  ["brew install tmux (macOS) or pacman -S tmux (Arch).", []],
  ["Install Node 20 or newer.", []],
])("finds the commands to copy in %j", (remedy, commands) => {
  expect(commandsIn(remedy)).toEqual(commands);
});
