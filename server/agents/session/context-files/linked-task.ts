import { extname, join } from "node:path";
import { quoteLines, quoteRule } from "../../../../common/outside/quote.js";
import { outsideLine } from "../../../../common/outside/words.js";
import type { ProjectMeta } from "../../../../common/records/project.js";
import { mapSideBySide } from "../../../store/trust/side-by-side.js";
import type { SourceTask } from "../../context.js";
import { SESSION_FILES } from "../session-files.js";
import { appendGitExclude, cleanFileName, workspaceFolder, writeWorkspaceFile } from "../workspace-files.js";
import { downloadImage } from "./task-images.js";
import { fetchLinkedTask, type TaskReference, type TaskSourceContext } from "./task-sources.js";

const { linkedTask: TASK_FILE, linkedTaskAssets: ASSETS_FOLDER } = SESSION_FILES;
const REQUESTS_AT_ONCE = 8;

type TaskImage = NonNullable<SourceTask["images"]>[number];

/** False when the task can't be had. Fails when its file can't be written. */
export async function injectLinkedTaskForCard(
  ctx: TaskSourceContext,
  workspace: string,
  project: ProjectMeta,
  reference: TaskReference,
): Promise<boolean> {
  const task = await fetchLinkedTask(ctx, project, reference);
  if (!task) return false;
  await injectLinkedTask(workspace, task);
  return true;
}

/** Gives the agent a task with its thread, and with those of its images that can be had. */
export async function injectLinkedTask(
  workspace: string,
  task: SourceTask,
): Promise<{ downloaded: number; skipped: number }> {
  await appendGitExclude(workspace, [TASK_FILE, `${ASSETS_FOLDER}/`]);
  const images = task.images ?? [];
  const paths = images.length > 0 ? await saveImages(workspace, task.url, images) : new Map<string, string>();
  await writeWorkspaceFile(join(workspace, TASK_FILE), `${linkedTaskMarkdown(task, paths)}\n`);
  return { downloaded: paths.size, skipped: images.length - paths.size };
}

/** Gives the local paths by address. */
async function saveImages(
  workspace: string,
  taskUrl: string,
  images: readonly TaskImage[],
): Promise<Map<string, string>> {
  const paths = new Map<string, string>();
  const folder = await workspaceFolder(workspace, ASSETS_FOLDER).catch(() => null);
  if (!folder) return paths;
  // Side by side, since the agent waits and each may take as long as the limit allows.
  const downloads = await mapSideBySide(images, REQUESTS_AT_ONCE, ({ url }) => downloadImage(url, taskUrl));
  const taken = new Set<string>();
  for (const [index, { url, filename }] of images.entries()) {
    const bytes = downloads[index];
    if (!bytes) continue;
    const name = freeName(cleanFileName(filename), taken);
    try {
      await writeWorkspaceFile(join(folder, name), bytes);
    } catch {
      continue;
    }
    taken.add(name);
    paths.set(url, `${ASSETS_FOLDER}/${name}`);
  }
  return paths;
}

function freeName(name: string, taken: ReadonlySet<string>): string {
  const extension = extname(name);
  const stem = name.slice(0, name.length - extension.length);
  let free = name;
  for (let count = 1; taken.has(free); count += 1) free = `${stem}-${count}${extension}`;
  return free;
}

/** `localPaths` has the downloaded images by their address. */
export function linkedTaskMarkdown(
  task: SourceTask,
  localPaths: ReadonlyMap<string, string> = new Map(),
): string {
  const { comments = [], images = [] } = task;
  const hasWords = task.body.trim() !== "" || comments.length > 0;
  const lines = [
    `# ${outsideLine(task.title)}`,
    "",
    `Source: ${outsideLine(task.url)}`,
    "",
    ...(hasWords ? [quoteRule("in the linked task"), ""] : []),
    ...(task.body.trim() ? quoteLines(task.body) : ["(no description)"]),
    "",
  ];
  if (comments.length > 0) lines.push("## Thread", "");
  for (const { author, createdAt, body } of comments) {
    const when = createdAt ? ` — ${outsideLine(createdAt)}` : "";
    lines.push(`### ${outsideLine(author)}${when}`, "", ...quoteLines(body), "");
  }
  if (images.length > 0) lines.push("## Images", "", ...images.map(imageLine), "");
  return lines.join("\n");

  function imageLine({ url, filename }: TaskImage): string {
    const path = localPaths.get(url);
    return path
      ? `- ${filename}: \`${path}\` (open with the Read tool)`
      : `- ${filename}: ${url} (auth-gated; open in a browser to view)`;
  }
}
