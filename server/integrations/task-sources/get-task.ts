/*
 * Fetches one issue through the gh or glab command line tool and turns it into a provider-neutral
 * `SourceTask`. `getTask` checks the id, picks the provider's reader, and adds the images found in
 * the texts that the reader returned. The readers check the tool's JSON against the schemas below,
 * which also convert titles, names and texts while parsing. If the tool fails, its error reaches
 * the caller; null is kept for an id of the wrong form.
 */
import { z } from "zod";
import { parseJson } from "../../../common/json.js";
import { outsideMarkdown } from "../../../common/outside/markdown.js";
import { outsideLine } from "../../../common/outside/words.js";
import type { SourceTask, TaskSourceServices } from "../../agents/context.js";
import { imagesIn, readAnswer } from "../../agents/session/context-files/task-sources.js";
import { type RepoProvider, readGitlabPages, runIssueTool } from "./run-issue-tool.js";

const text = z.string().nullish();
/**
 * `nullish` wraps the transform, so null or a missing field skips the conversion instead of
 * failing.
 */
const words = z.string().transform(outsideMarkdown).nullish();
/**
 * Required as it stands, so an issue without a title is refused. Author names add their own
 * `nullish`.
 */
const line = z.string().transform(outsideLine);

const githubIssueSchema = z.object({
  number: z.number(),
  title: line,
  body: words,
  url: z.string(),
  updatedAt: text,
  comments: z
    .array(z.object({ author: z.object({ login: line.nullish() }).nullish(), body: words, createdAt: text }))
    .nullish(),
});

const gitlabIssueSchema = z.object({
  iid: z.union([z.number(), z.string()]),
  title: line,
  description: words,
  web_url: text,
  updated_at: text,
});

const gitlabNoteSchema = z.object({
  system: z.boolean().nullish(),
  author: z.object({ username: line.nullish() }).nullish(),
  body: words,
  created_at: text,
});

/**
 * Both readers are function declarations further down, which are hoisted, so the table can already
 * refer to them.
 */
const READERS: Record<RepoProvider, (source: string, id: string) => Promise<SourceTask>> = {
  github: readGithub,
  gitlab: readGitlab,
};

/** Returns an issue with its comments and images. Null if `id` isn't an issue number. */
export const getTask: TaskSourceServices["getTask"] = async (provider, source, id) => {
  // Refuse anything else, because the command line tool could read it as an option.
  if (!/^\d+$/.test(id)) return null;
  const task = await READERS[provider](source, id);
  // The body comes first, then the comments in their order. Missing comments count as none.
  const texts = [task.body, ...(task.comments ?? []).map(({ body }) => body)];
  return { ...task, images: imagesIn(texts) };
};

async function readGithub(repo: string, id: string): Promise<SourceTask> {
  // These names must cover the required fields of `githubIssueSchema`, because gh prints just the
  // fields it is asked for.
  const fields = "number,title,body,url,updatedAt,comments";
  const output = await runIssueTool("gh", ["issue", "view", id, "--repo", repo, "--json", fields]);
  const issue = readAnswer(githubIssueSchema, parseJson(output), "GitHub");
  return {
    provider: "github",
    id: String(issue.number),
    title: issue.title,
    body: issue.body ?? "",
    url: issue.url,
    ...(issue.updatedAt && { updatedAt: issue.updatedAt }),
    comments: (issue.comments ?? []).map(({ author, body, createdAt }) =>
      commentOf(author?.login, body, createdAt),
    ),
  };
}

async function readGitlab(project: string, id: string): Promise<SourceTask> {
  // The project path has to be a single URL segment: "group/app" becomes "group%2Fapp". `per_page`
  // must equal the page size in `readGitlabPages`, which stops at the first page with fewer than
  // 100 rows; with 50 it would stop after the first page.
  const notesPath = `projects/${encodeURIComponent(project)}/issues/${id}/notes?sort=asc&per_page=100`;
  // glab returns the issue and its notes separately. If either request fails, the whole read
  // fails, so no issue appears with its comments silently missing.
  const [output, rows] = await Promise.all([
    runIssueTool("glab", ["issue", "view", id, "-R", project, "-F", "json"]),
    readGitlabPages(notesPath),
  ]);
  const issue = readAnswer(gitlabIssueSchema, parseJson(output), "GitLab");
  const notes = readAnswer(z.array(gitlabNoteSchema), rows, "GitLab");
  return {
    provider: "gitlab",
    id: String(issue.iid),
    title: issue.title,
    body: issue.description ?? "",
    url: issue.web_url ?? "",
    ...(issue.updated_at && { updatedAt: issue.updated_at }),
    // Leave out the service's own notes, such as "changed the description", because they don't help an agent.
    comments: notes
      .filter(({ system }) => !system)
      .map(({ author, body, created_at: createdAt }) => commentOf(author?.username, body, createdAt)),
  };
}

function commentOf(
  author: string | null | undefined,
  body: string | null | undefined,
  createdAt: string | null | undefined,
): NonNullable<SourceTask["comments"]>[number] {
  // An empty author name also becomes "unknown", hence `||`. An absent time is left out instead of
  // being stored as null.
  return { author: author || "unknown", body: body ?? "", ...(createdAt && { createdAt }) };
}
