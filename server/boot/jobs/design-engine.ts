import { existsSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gitApp } from "../../agents/git/run-git.js";
import { DNA_CHECKOUT, harnessHome } from "../../api/machine/harness/home.js";
import { withoutRepoSelectors } from "../../lib/git-environment.js";
import { runProcess } from "../../lib/process/run-process.js";

export interface DnaRefresh {
  moved: boolean;
  current?: true;
  from?: string;
  to?: string;
  /** The number of newer commits that aren't known to work. Null if no test results are available. */
  aheadUntested?: number | null;
  /** The reason why the checkout couldn't be updated. */
  skipped?: string;
}

export const NO_DNA_CLONE = "no vendored dna clone";

const FETCH_LIMIT_MS = 60_000;
const CI_LIMIT_MS = 20_000;

/**
 * Updates the harness's design engine to the newest commit that passed its tests, or to the newest of all if no test
 * results are available. Doesn't change a checkout that has uncommitted changes, unpushed commits or another branch
 * than main.
 */
export async function refreshVendoredDna({
  home = harnessHome(),
  greenSha = dnaGreenSha,
}: {
  home?: string;
  greenSha?: () => Promise<string>;
} = {}): Promise<DnaRefresh> {
  const folder = join(home, DNA_CHECKOUT);
  const skip = (skipped: string): DnaRefresh => ({ moved: false, skipped });
  if (!existsSync(join(folder, ".git"))) return skip(NO_DNA_CLONE);
  const env = withoutRepoSelectors(process.env);
  /** Returns the output of a git command. Null if the command fails. */
  const git = async (args: readonly string[], timeoutMs?: number) => {
    const { code, stdout } = await gitApp(folder, args, { env, timeoutMs });
    return code === 0 ? stdout.trimEnd() : null;
  };

  if ((await git(["branch", "--show-current"])) !== "main") {
    return skip("vendor/dna is not on main (pinned to a tag or commit)");
  }
  const status = await git(["status", "--porcelain"]);
  if (status === null) return skip("could not read vendor/dna status");
  const changes = status.split("\n").filter((line) => line.length > 3);
  if (changes.length > 0) {
    return skip(`vendor/dna has uncommitted changes: ${changes.map((line) => line.slice(3)).join(", ")}`);
  }
  const fetch = ["fetch", "--quiet", "--tags", "--prune", "--prune-tags", "origin"];
  if ((await git(fetch, FETCH_LIMIT_MS)) === null) {
    return skip("could not fetch Kelvaro/dna; kept the vendored copy");
  }
  const ahead = await git(["rev-list", "--count", "origin/main..HEAD"]);
  if (ahead === null) return skip("vendor/dna has no origin/main");
  if (Number(ahead) > 0) return skip(`vendor/dna has ${commits(Number(ahead), "local ")} not on origin/main`);

  const tested = await testedCommit(git, await greenSha());
  const to = tested?.commit ?? (await git(["rev-parse", "origin/main"])) ?? "";
  const aheadUntested = tested?.behind ?? null;
  const from = (await git(["rev-parse", "HEAD"])) ?? "";
  if (from === to) return { moved: false, current: true, from, to, aheadUntested };
  if ((await git(["checkout", "--quiet", "-B", "main", to])) === null) {
    return skip(`could not move vendor/dna to ${to.slice(0, 7)}`);
  }
  return { moved: true, from, to, aheadUntested };
}

/**
 * Returns the tested commit, and how many commits `origin/main` is ahead of it. Null if `sha` is empty or isn't on
 * `origin/main`.
 */
async function testedCommit(git: (args: readonly string[]) => Promise<string | null>, sha: string) {
  if (!sha || (await git(["cat-file", "-e", `${sha}^{commit}`])) === null) return null;
  if ((await git(["merge-base", "--is-ancestor", sha, "origin/main"])) === null) return null;
  const behind = Number(await git(["rev-list", "--count", `${sha}..origin/main`])) || 0;
  return { commit: (await git(["rev-parse", sha])) ?? sha, behind };
}

/** Returns the newest commit of the design engine whose tests passed. Empty if that can't be found out. */
export async function dnaGreenSha(): Promise<string> {
  const list = "run list -R Kelvaro/dna --workflow test.yml --branch main --event push --status success -L 1";
  const args = [...list.split(" "), "--json", "headSha", "--jq", ".[0].headSha // empty"];
  const { code, stdout } = await runProcess("gh", args, {
    cwd: tmpdir(),
    env: { ...process.env, GH_PROMPT_DISABLED: "1" },
    timeoutMs: CI_LIMIT_MS,
  });
  const sha = stdout.trim();
  return code === 0 && /^[0-9a-f]{40}$/.test(sha) ? sha : "";
}

/** Returns the result of a refresh as one line for the log. */
export function describeDnaRefresh(refresh: DnaRefresh): string {
  const { moved, current, from = "", to = "", aheadUntested, skipped } = refresh;
  if (!moved && !current) return `dna engine not refreshed: ${skipped}`;
  const version = moved ? `moved ${from.slice(0, 7)} -> ${to.slice(0, 7)}` : `current at ${to.slice(0, 7)}`;
  return `dna engine ${version}${ciNote(aheadUntested)}`;
}

function ciNote(aheadUntested: number | null | undefined): string {
  if (aheadUntested === null || aheadUntested === undefined) {
    return "; CI status unavailable, so origin/main is untested here";
  }
  return aheadUntested > 0
    ? `; origin/main is ${commits(aheadUntested)} ahead and has not yet passed CI`
    : "";
}

function commits(count: number, kind = ""): string {
  return `${count} ${kind}commit${count === 1 ? "" : "s"}`;
}
