/*
 * Tests the refresh of the vendored design engine with real git repositories, and the lookup of
 * the tested commit with a faked `gh`. Before each test, a checkout is made with an origin, and a
 * second repository pushes two commits there that the checkout hasn't fetched. `refresh` then runs
 * the update with a chosen tested commit and returns the result, its log line and the checkout's
 * HEAD afterwards.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import {
  answerTool,
  git,
  makeRepo,
  openSandbox,
  type Sandbox,
  toolCalls,
} from "../../../test/bench/index.js";
import { describeDnaRefresh, dnaGreenSha, refreshVendoredDna } from "./design-engine.js";

let sandbox: Sandbox;
let home: string;
let checkout: string;
/** The newer commits in the design engine's repository, which the checkout doesn't have yet. */
let newer: string[];

beforeEach(async () => {
  sandbox = openSandbox({ apply: true });
  home = join(sandbox.home, ".plenara/harness");
  checkout = await makeRepo({ sandbox, origin: true, at: join(home, "vendor/dna") });
  const work = await makeRepo({ sandbox, at: join(sandbox.root, "work") });
  // Puts this repository on top of the origin's `main`. Otherwise the plain push below would be
  // rejected as not a fast-forward.
  await git(work, "pull", "--quiet", "--rebase", await git(checkout, "remote", "get-url", "origin"), "main");
  newer = [];
  for (const name of ["a", "b"]) {
    await git(work, "commit", "--quiet", "--allow-empty", "-m", name);
    newer.push(await git(work, "rev-parse", "HEAD"));
  }
  await git(work, "push", "--quiet", await git(checkout, "remote", "get-url", "origin"), "HEAD:main");
});

const refresh = async (tested = "") => {
  const result = await refreshVendoredDna({ home, greenSha: async () => tested });
  return { result, line: describeDnaRefresh(result), head: await git(checkout, "rev-parse", "HEAD") };
};
const short = (sha: string | undefined) => String(sha).slice(0, 7);

describe("refreshVendoredDna", () => {
  it("moves to the newest commit that passed its tests", async () => {
    const before = await git(checkout, "rev-parse", "HEAD");
    // Of the two new commits only the first counts as tested, so `origin/main` stays 1 commit
    // ahead. The second refresh finds HEAD already there and reports `current` instead of a move.
    const { line, head } = await refresh(newer[0]);
    expect(head).toBe(newer[0]);
    expect(line).toBe(
      `dna engine moved ${short(before)} -> ${short(head)}; origin/main is 1 commit ahead and has not yet passed CI`,
    );
    expect((await refresh(newer[0])).result).toMatchObject({ moved: false, current: true, aheadUntested: 1 });
  });

  it("moves to the newest commit if no test results are available", async () => {
    // This hash is well-formed but names no commit in the repository, so the tested commit is
    // discarded and `origin/main` is used. The number of untested commits is then null, which
    // leads to the note about CI.
    const { line, head } = await refresh("f".repeat(40));
    expect(head).toBe(newer[1]);
    expect(line).toContain("; CI status unavailable, so origin/main is untested here");
  });

  it.each([
    [
      "uncommitted changes",
      "vendor/dna has uncommitted changes: README.md",
      () => {
        // Git's short status puts two state characters and a space before the path, and the
        // refresh cuts off these 3 characters to get `README.md`.
        writeFileSync(join(checkout, "README.md"), "mine");
      },
    ],
    [
      "a commit of its own",
      "vendor/dna has 1 local commit not on origin/main",
      () => git(checkout, "commit", "--quiet", "--allow-empty", "-m", "mine"),
    ],
    [
      "another branch",
      "vendor/dna is not on main (pinned to a tag or commit)",
      () => git(checkout, "checkout", "--quiet", "--detach"),
    ],
    [
      "an origin that is gone",
      "could not fetch Kelvaro/dna; kept the vendored copy",
      () => git(checkout, "remote", "set-url", "origin", "/nowhere"),
    ],
  ])("doesn't change a checkout with %s", async (_, skipped, prepare) => {
    await prepare();
    const before = await git(checkout, "rev-parse", "HEAD");
    // The newest commit is given as tested, so HEAD would move if the refresh didn't stop at the
    // prepared obstacle.
    const { result, head, line } = await refresh(newer[1]);
    expect(result).toEqual({ moved: false, skipped });
    expect(head).toBe(before);
    expect(line).toBe(`dna engine not refreshed: ${skipped}`);
  });
});

// The last case prints a valid hash but exits with 1, so the exit code has to be checked as well
// as the output.
it.each([
  ["a commit", { stdout: `${"a1".repeat(20)}\n` }, "a1".repeat(20)],
  ["no run yet", { stdout: "\n" }, ""],
  ["a failure", { exit: 1, stdout: "a1".repeat(20) }, ""],
])("dnaGreenSha handles %s", async (_, answer, expected) => {
  answerTool(sandbox, { tool: "gh", ...answer });
  expect(await dnaGreenSha()).toBe(expected);
  expect(toolCalls(sandbox, "gh")[0]?.args.slice(0, 4)).toEqual(["run", "list", "-R", "Kelvaro/dna"]);
});
