/*
 * Lists repositories by running gh or glab and reading the printed text line by line. Lines that
 * don't hold a repository name are skipped, so stray output doesn't break the list. A missing tool
 * or a failed command gives `available: false` with a hint.
 */
import { isObject, parseJson } from "../../../common/json.js";
import { ENDPOINTS } from "../../lib/endpoints.js";
import { errorMessage } from "../../lib/log.js";
import { cliHint, isProviderAvailable, type RepoProvider, runIssueTool } from "./run-issue-tool.js";

export interface RepoListing {
  available: boolean;
  repos: { fullName: string; url: string }[];
  hint?: string;
}

const LISTS: Record<RepoProvider, () => Promise<RepoListing["repos"]>> = {
  github: listGithub,
  gitlab: listGitlab,
};

/** Lists the repositories that the user can see. GitHub's are sorted by their last push. Never throws. */
export async function listRepos(provider: RepoProvider): Promise<RepoListing> {
  try {
    if (!(await isProviderAvailable(provider))) {
      return { available: false, repos: [], hint: cliHint(provider) };
    }
    return { available: true, repos: await LISTS[provider]() };
  } catch (error) {
    return { available: false, repos: [], hint: errorMessage(error) || "Could not list repositories." };
  }
}

async function listGithub(): Promise<RepoListing["repos"]> {
  // The `--jq` filter prints one object per line, so the output of several pages can simply follow
  // one another.
  const output = await runIssueTool("gh", [
    "api",
    "--paginate",
    "/user/repos?affiliation=owner,collaborator,organization_member&per_page=100&sort=pushed",
    "--jq",
    ".[] | {fullName: .full_name, url: .html_url}",
  ]);
  // A map keeps the order of insertion and the first entry of each name, so duplicates go without
  // disturbing the order by last push.
  const repos = new Map<string, string>();
  for (const line of output.split("\n")) {
    const row = parseJson(line);
    if (!isObject(row) || typeof row.fullName !== "string" || repos.has(row.fullName)) continue;
    // False or an empty string makes the next line build the address from the name.
    const url = typeof row.url === "string" && row.url;
    repos.set(row.fullName, url || `https://${ENDPOINTS.githubHost}/${row.fullName}`);
  }
  return [...repos].map(([fullName, url]) => ({ fullName, url }));
}

async function listGitlab(): Promise<RepoListing["repos"]> {
  const output = await runIssueTool("glab", ["repo", "list", "--per-page", "200"]);
  return output.split("\n").flatMap((line) => {
    // The name is the first word of a line: "group/app  some text" gives "group/app". Headings and
    // blank lines have no slash in that place and are dropped.
    const fullName = line.trim().split(/\s+/)[0] ?? "";
    return fullName.includes("/") ? [{ fullName, url: `https://${ENDPOINTS.gitlabHost}/${fullName}` }] : [];
  });
}
