import { z } from "zod";
import { issueRepository } from "../../../../common/issue-repository.js";
import { outsideHtml } from "../../../../common/outside/html.js";
import { outsideLine } from "../../../../common/outside/words.js";
import type { LinkedTask } from "../../../../common/records/board.js";
import type { ProjectMeta } from "../../../../common/records/project.js";
import { RpcError } from "../../../lib/rpc-error.js";
import type { AgentsContext, SourceTask } from "../../context.js";

export type TaskSourceContext = Pick<AgentsContext, "teamwork" | "taskSources">;
export type TaskReference = Pick<LinkedTask, "provider" | "id"> & Partial<Pick<LinkedTask, "url">>;

type SourceFields = Pick<ProjectMeta, "githubRepo" | "gitlabProject" | "teamworkTasklistId">;

const teamworkTaskSchema = z.object({
  id: z.union([z.string(), z.number()]),
  name: z.string().nullish(),
  description: z.string().nullish(),
});
const taskListSchema = z.object({ tasks: z.array(teamworkTaskSchema) });
const taskSchema = z.object({ task: teamworkTaskSchema });
const commentsSchema = z.object({
  comments: z.array(
    z.object({
      "author-firstname": z.string().nullish(),
      "author-lastname": z.string().nullish(),
      body: z.string().nullish(),
      datetime: z.string().nullish(),
    }),
  ),
});

/** Teamwork returns at most this many tasks at once. */
const PAGE_SIZE = 250;

const NOT_CONNECTED =
  "Teamwork is not configured on this machine. Add credentials in Settings → Connections → Integrations.";

/**
 * Returns the repository, or for Teamwork the task list, that contains a project's tasks. Null if the project's
 * settings name none.
 */
export function projectTaskSource(project: SourceFields, provider: LinkedTask["provider"]): string | null {
  const sources: Record<typeof provider, string | number | undefined> = {
    github: project.githubRepo,
    gitlab: project.gitlabProject,
    teamwork: project.teamworkTasklistId,
  };
  return String(sources[provider] ?? "") || null;
}

export async function listTeamworkTasks(ctx: TaskSourceContext, tasklistId: string): Promise<SourceTask[]> {
  const site = await openTeamwork(ctx);
  const list = encodeURIComponent(tasklistId);
  const tasks: SourceTask[] = [];
  for (let page = 1; ; page += 1) {
    const path = `projects/api/v3/tasklists/${list}/tasks.json?pageSize=${PAGE_SIZE}&page=${page}`;
    const answer = readAnswer(taskListSchema, await site.read(path), "Teamwork");
    tasks.push(...answer.tasks.map((task) => toSourceTask(site.siteUrl, task)));
    if (answer.tasks.length < PAGE_SIZE) return tasks;
  }
}

/** Returns a task with its thread and images. */
export async function fetchTeamworkTask(ctx: TaskSourceContext, taskId: string): Promise<SourceTask> {
  const site = await openTeamwork(ctx);
  const id = encodeURIComponent(taskId);
  const { task } = readAnswer(taskSchema, await site.read(`projects/api/v3/tasks/${id}.json`), "Teamwork");
  const comments = await site.read(`tasks/${id}/comments.json`).then(toComments, () => []);
  const texts = [task.description ?? "", ...comments.map(({ body }) => body)];
  return {
    ...toSourceTask(site.siteUrl, task),
    comments: comments.map((comment) => ({ ...comment, body: outsideHtml(comment.body) })),
    // Search the original texts, because they still have the HTML tags with the images' addresses.
    images: imagesIn(texts),
  };
}

/** Returns the task that is linked to a card. Null if it can't be fetched, because an agent can start without it. */
export async function fetchLinkedTask(
  ctx: TaskSourceContext,
  project: SourceFields,
  { provider, id, url = "" }: TaskReference,
): Promise<SourceTask | null> {
  if (provider === "teamwork") return fetchTeamworkTask(ctx, id).catch(() => null);
  // Prefer the repository in the task's address. The project may use another one by now, where the same number is a
  // different issue.
  const source = issueRepository({ provider, url }) ?? projectTaskSource(project, provider);
  return source ? ctx.taskSources.getTask(provider, source, id).catch(() => null) : null;
}

/** Checks a service's answer against a schema. Unlike the schema, throws a message that users can read. */
export function readAnswer<Answer>(schema: z.ZodType<Answer>, answer: unknown, service: string): Answer {
  const { data, success } = schema.safeParse(answer);
  if (!success) throw new Error(`The answer from ${service} could not be read.`);
  return data;
}

async function openTeamwork({ teamwork }: TaskSourceContext) {
  const config = await teamwork.getTeamworkConfig();
  if (!config) throw new RpcError("PRECONDITION_FAILED", NOT_CONNECTED);
  const { siteUrl, apiKey } = config;
  return { siteUrl, read: (path: string) => teamwork.teamworkFetch(siteUrl, apiKey, path) };
}

function toSourceTask(siteUrl: string, task: z.infer<typeof teamworkTaskSchema>): SourceTask {
  return {
    provider: "teamwork",
    id: String(task.id),
    title: outsideLine(task.name ?? "") || "(untitled task)",
    body: outsideHtml(task.description ?? ""),
    url: `${siteUrl}/#/tasks/${task.id}`,
  };
}

/** Returns the comments. Their texts are still HTML. */
function toComments(reply: unknown): NonNullable<SourceTask["comments"]> {
  return commentsSchema.parse(reply).comments.map((comment) => {
    const name = `${comment["author-firstname"] ?? ""} ${comment["author-lastname"] ?? ""}`.trim();
    return {
      author: outsideLine(name) || "unknown",
      body: comment.body ?? "",
      ...(comment.datetime && { createdAt: comment.datetime }),
    };
  });
}

/**
 * Matches the target of a Markdown image, or the source of an HTML one. A match never reaches the start of the next
 * image, otherwise a text full of unfinished images would take very long.
 */
const IMAGE =
  /!\[(?:(?!!\[)[^\]])*\]\(\s*<?((?:[^\s<>()]|\([^\s<>()]*\))+)>?(?:\s+(?:"[^"]*"|'[^']*'))?\s*\)|<img\b(?:(?!<img)[^>])*?\ssrc\s*=\s*(?:"([^"]*)"|'([^']*)')/gi;

/** Returns the web images in Markdown or HTML texts, each address once. */
export function imagesIn(texts: readonly string[]): NonNullable<SourceTask["images"]> {
  const found = texts.flatMap((text) => [...text.matchAll(IMAGE)]);
  const urls = found
    .map(([, target, quoted, singleQuoted]) => target ?? quoted ?? singleQuoted ?? "")
    // Agents read these addresses outside of the quoted text, so they must not contain a stranger's sentences or line
    // breaks.
    .map((url) => outsideLine(url).replaceAll(" ", "%20"))
    .filter((url) => /^https?:\/\//i.test(url));
  return [...new Set(urls)].map((url, index) => ({ url, filename: imageName(url, index) }));
}

/**
 * Returns a file name for an image. Many addresses have no extension, but an agent only opens a file as an image if it
 * has one.
 */
function imageName(url: string, index: number): string {
  const name = url.split("/").at(-1)?.split("?", 1)[0] ?? "";
  return /\.(?:png|jpe?g|gif|webp|svg)$/i.test(name) ? name : `image-${index}.png`;
}
