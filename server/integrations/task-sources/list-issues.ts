/*
 * Lists the open issues of one repository as short rows without their texts. `listIssues` first
 * checks that the provider's tool is installed, then runs the matching lister. The listers drop
 * single rows that they can't use, but an answer that isn't a list at all throws. Errors end in
 * `listIssues`, where `hintOf` words them for the user, so callers look at `available` instead of
 * catching.
 */
import { isObject } from "../../../common/json.js";
import { outsideLine } from "../../../common/outside/words.js";
import type { SourceTask } from "../../agents/context.js";
import { errorMessage } from "../../lib/log.js";
import {
  cliHint,
  isProviderAvailable,
  NoListError,
  parseList,
  type RepoProvider,
  readGitlabPages,
  runIssueTool,
} from "./run-issue-tool.js";

/** A task as a list needs it. Without its text, because all texts together can be megabytes. */
export type ListedTask = Pick<SourceTask, "provider" | "id" | "title" | "url" | "updatedAt">;

/**
 * `available: true` with no tasks means that the listing worked but gave no usable rows. When it
 * is false, `hint` is set.
 */
export interface IssueListing {
  available: boolean;
  tasks: ListedTask[];
  /** What the user can do if nothing can be listed. */
  hint?: string;
}

const LISTS: Record<RepoProvider, (source: string) => Promise<ListedTask[]>> = {
  github: listGithub,
  gitlab: listGitlab,
};

/** Lists the open issues of a GitHub repository ("owner/name") or of a GitLab project (its path). Never throws. */
export async function listIssues(provider: RepoProvider, source: string): Promise<IssueListing> {
  try {
    if (!(await isProviderAvailable(provider))) {
      return { available: false, tasks: [], hint: cliHint(provider) };
    }
    // Awaited inside the `try`, so that a rejected lister becomes a hint instead of reaching the
    // caller.
    return { available: true, tasks: await LISTS[provider](source) };
  } catch (error) {
    return { available: false, tasks: [], hint: hintOf(error, provider, source) };
  }
}

function hintOf(error: unknown, provider: RepoProvider, source: string): string {
  // The message of a `NoListError` is a raw piece of the tool's output, so it gets its own wording
  // below. Other errors show their message, or the general sentence if it is empty.
  if (!(error instanceof NoListError)) return errorMessage(error) || "Could not list issues.";
  if (provider === "github") return "Could not read the issue list from gh (unexpected output).";
  const command = `glab api projects/${encodeURIComponent(source)}/issues?state=opened`;
  return `Could not read the issue list from glab (unexpected output). Try \`${command}\` in a terminal to see what it returned.`;
}

async function listGithub(repo: string): Promise<ListedTask[]> {
  const fields = "number,title,url,updatedAt";
  // gh stops at 30 issues by default, so the limit is set far higher.
  const args = ["issue", "list", "--repo", repo, "--state", "open", "--limit", "100000", "--json", fields];
  return parseGhIssues(await runIssueTool("gh", args));
}

/**
 * Throws `NoListError` if the text isn't a JSON array. For example, an array with a complete issue
 * 7 and an issue 8 without a title gives one task with the id "7".
 */
export function parseGhIssues(text: string): ListedTask[] {
  return parseList(text).flatMap((row: unknown): ListedTask[] => {
    if (!isObject(row)) return [];
    const { number, title, url, updatedAt } = row;
    if (typeof number !== "number" || typeof title !== "string" || typeof url !== "string") return [];
    return [{ provider: "github", id: String(number), title: outsideLine(title), url, ...timeOf(updatedAt) }];
  });
}

async function listGitlab(project: string): Promise<ListedTask[]> {
  // The path must already contain a query, because `readGitlabPages` appends `&page=1` and so on.
  const rows = await readGitlabPages(
    `projects/${encodeURIComponent(project)}/issues?state=opened&per_page=100`,
  );
  return rows.flatMap((row): ListedTask[] => {
    if (!isObject(row)) return [];
    const { iid, title, web_url: url, updated_at: updatedAt } = row;
    // Unlike for GitHub, a missing address doesn't drop the row; it becomes an empty string.
    if ((typeof iid !== "number" && typeof iid !== "string") || typeof title !== "string") return [];
    return [
      {
        provider: "gitlab",
        id: String(iid),
        title: outsideLine(title),
        url: typeof url === "string" ? url : "",
        ...timeOf(updatedAt),
      },
    ];
  });
}

/**
 * Returns an object to spread, so that a row without a time has no `updatedAt` key.
 */
function timeOf(updatedAt: unknown): { updatedAt?: string } {
  return typeof updatedAt === "string" ? { updatedAt } : {};
}
