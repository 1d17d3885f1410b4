import { tmpdir } from "node:os";
import { parseJson } from "../../../common/json.js";
import type { LinkedTask } from "../../../common/records/board.js";
import type { RepoTool } from "../../lib/process/repo-tools.js";
import { isRepoToolInstalled } from "../../lib/process/repo-tools.js";
import { runProcess } from "../../lib/process/run-process.js";

/** The sources whose tasks are the issues of a repository. */
export type RepoProvider = Exclude<LinkedTask["provider"], "teamwork">;

const TOOLS: Record<RepoProvider, { name: RepoTool; hint: string }> = {
  github: { name: "gh", hint: "Install the GitHub CLI (gh) and run `gh auth login`." },
  gitlab: { name: "glab", hint: "Install the GitLab CLI (glab) and run `glab auth login`." },
};

const LIMITS = { timeoutMs: 60_000, maxBytes: 64 * 1024 * 1024 };
const PAGE_SIZE = 100;

/** Returns what the tool printed. Throws its error message if it failed. */
export async function runIssueTool(tool: RepoTool, args: readonly string[]): Promise<string> {
  // Run the tool outside of any repository, because it would also read that repository's settings. The arguments say
  // which repository is meant.
  const result = await runProcess(tool, args, { ...LIMITS, cwd: tmpdir() });
  const { code, stdout, stderr, timedOut, truncated } = result;
  if (timedOut) throw new Error(`${tool} did not answer within ${LIMITS.timeoutMs / 1_000} seconds.`);
  if (truncated) throw new Error(`${tool} answered more than can be read.`);
  if (code !== 0) throw new Error(stderr.trim() || `${tool} ended with code ${code}.`);
  return stdout;
}

/** Thrown if the tool's response isn't a list. The message is the beginning of that response. */
export class NoListError extends Error {
  override name = "NoListError";
}

/** Returns all rows of a list in GitLab. Reads page by page, because glab would join the pages into invalid JSON. */
export async function readGitlabPages(path: string): Promise<unknown[]> {
  const rows: unknown[] = [];
  for (let page = 1; ; page += 1) {
    const text = await runIssueTool("glab", ["api", `${path}&page=${page}`]);
    const found = parseList(text);
    rows.push(...found);
    if (found.length < PAGE_SIZE) return rows;
  }
}

export function parseList(text: string): unknown[] {
  const value = parseJson(text);
  if (!Array.isArray(value)) throw new NoListError(text.slice(0, 200));
  return value;
}

export function isProviderAvailable(provider: RepoProvider): Promise<boolean> {
  return isRepoToolInstalled(TOOLS[provider].name);
}

export function cliHint(provider: RepoProvider): string {
  return TOOLS[provider].hint;
}
