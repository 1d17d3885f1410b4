/*
 * Finds out which GitHub account gh is signed in to, and whether a folder's usual remote points to
 * GitHub. Both answers come from matching command output against patterns built on the same
 * configured host. The account is kept in one variable for the whole process, while the remote is
 * read again on each call.
 */
import { homedir } from "node:os";
import { usualRemote } from "../../agents/git/refs.js";
import { ENDPOINTS } from "../../lib/endpoints.js";
import { isFresh } from "../../lib/fresh.js";
import { isGhSignedIn } from "../../lib/process/repo-tools.js";
import { askGit, askRepo } from "../git/ask-git.js";
import { repoLocation } from "../git/repo-location.js";
import { runGh } from "./run-gh.js";

export interface GitHubAuth {
  installed: boolean;
  user: string | null;
  /** Whether `gh` couldn't find out if the user is signed in. */
  isSilent: boolean;
}

export interface GitHubRemote {
  remote: "none" | "github-https" | "github-ssh" | "other";
  /** In the form "owner/name". */
  repo: string | null;
  /** Whether git has a login for GitHub over HTTPS. */
  httpsHelper: boolean;
}

const KEPT_MS = 60_000;
const LIMIT_MS = 8_000;
let kept: { at: number; value: GitHubAuth } | null = null;

/** Returns the GitHub account that is signed in on this machine. Cached for a minute. */
export async function ghAuthStatus(now = Date.now()): Promise<GitHubAuth> {
  if (kept && isFresh(kept.at, KEPT_MS, now)) return kept.value;
  const args = ["auth", "status", "--hostname", ENDPOINTS.githubHost];
  const run = await runGh(args, homedir(), { timeoutMs: LIMIT_MS });
  const installed = run.code !== "ENOENT";
  // Searches both streams, because gh versions differ in where they print the status.
  const user = activeAccount(`${run.stdout}\n${run.stderr}`);
  // A function, so that the second check runs only if gh is installed and no account was found. An
  // exit code of -1 then means a timeout. Otherwise either answer from the second check counts as
  // known, and only its rejection means unknown.
  const isUnknown = async () =>
    run.exitCode === -1 ||
    isGhSignedIn("gh", LIMIT_MS).then(
      () => false,
      () => true,
    );
  const value = { installed, user, isSilent: installed && user === null && (await isUnknown()) };
  kept = { at: now, value };
  return value;
}

/**
 * Escapes the dots, which would otherwise match any character in the patterns below.
 */
const host = ENDPOINTS.githubHost.replaceAll(".", "\\.");

/**
 * Prefers the account marked active, then one without a marker, then the first. With ann marked
 * false and kim marked true, the result is kim.
 */
export function activeAccount(output: string): string | null {
  const found = new RegExp(
    `Logged in to ${host} (?:account|as) (\\S+)[^\\n]*(?:\\n\\s*- Active account: (true|false))?`,
    "g",
  );
  const accounts = [...output.matchAll(found)].map(([, name = "", active]) => ({ name, active }));
  const best =
    accounts.find(({ active }) => active === "true") ??
    accounts.find(({ active }) => active === undefined) ??
    accounts[0];
  return best?.name ?? null;
}

export async function githubRemoteOf(folder: string): Promise<GitHubRemote> {
  const ask = (await repoLocation(folder)) ? askRepo : askGit;
  const read = (args: readonly string[]) => ask(folder, args, 5_000);
  const address = `https://${ENDPOINTS.githubHost}`;
  // The URL match also finds a credential helper that is configured for this host alone, not just
  // a general one.
  const [url, helper] = await Promise.all([
    usualRemote(folder).then((remote) => read(["remote", "get-url", remote])),
    read(["config", "--get-urlmatch", "credential.helper", address]),
  ]);
  const httpsHelper = helper.code === 0 && helper.stdout.trim() !== "";
  // If git can't give the remote's address, the empty text makes `remoteKind` answer "none".
  return { ...remoteKind(url.code === 0 ? url.stdout.trim() : ""), httpsHelper };
}

/**
 * Accepts exactly two path parts, so an address ending in "/a/b/c" doesn't match. The second part
 * matches as little as possible, which leaves ".git" and a final slash outside the captured name.
 */
const GITHUB_URL = new RegExp(
  `^(?:git@${host}:|ssh://git@${host}/|https://(?:[^/@\\s]*@)?${host}/)([^/\\s]+/[^/\\s]+?)(?:\\.git)?/?$`,
  "i",
);

export function remoteKind(url: string): Pick<GitHubRemote, "remote" | "repo"> {
  if (url === "") return { remote: "none", repo: null };
  const repo = GITHUB_URL.exec(url)?.[1];
  if (repo === undefined) return { remote: "other", repo: null };
  // The pattern allows only HTTPS and two SSH forms, so whatever isn't HTTPS here is SSH.
  return { remote: /^https:/i.test(url) ? "github-https" : "github-ssh", repo };
}
