import { extname } from "node:path";
import { quoteLine, quoteLines, quoteRule } from "../../../../common/outside/quote.js";
import { outsideLine } from "../../../../common/outside/words.js";
import type { ProjectMeta } from "../../../../common/records/project.js";
import { mapInParallel } from "../../../store/trust/map-in-parallel.js";
import type { SourceTask } from "../../context.js";
import { SESSION_FILES } from "../session-files.js";
import { cleanFileName, placeNewFiles, workspaceFolder } from "../workspace-files.js";
import { downloadImage } from "./task-images.js";
import { fetchLinkedTask, type TaskReference, type TaskSourceContext } from "./task-sources.js";

const { linkedTask: TASK_FILE, linkedTaskAssets: ASSETS_FOLDER } = SESSION_FILES;
const REQUESTS_AT_ONCE = 8;

type TaskImage = NonNullable<SourceTask["images"]>[number];

/**
 * Writes a card's linked task into its workspace. False if the task can't be fetched. Throws if the file can't be
 * written.
 */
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

/** Writes a task into the agent's workspace, with its thread and the images that can be downloaded. */
export async function injectLinkedTask(
  workspace: string,
  task: SourceTask,
): Promise<{ downloaded: number; skipped: number }> {
  const images = task.images ?? [];
  const downloaded = images.length > 0 ? await downloadImages(workspace, task.url, images) : [];
  return placeNewFiles(workspace, [TASK_FILE, ...downloaded.map(({ path }) => path)], async (place) => {
    const paths = new Map<string, string>();
    for (const { url, path, bytes } of downloaded) {
      await place(path, bytes).then(
        () => paths.set(url, path),
        () => undefined,
      );
    }
    await place(TASK_FILE, `${linkedTaskMarkdown(task, paths)}\n`);
    return { downloaded: paths.size, skipped: images.length - paths.size };
  });
}

interface DownloadedImage {
  url: string;
  /** The image's path in the workspace. */
  path: string;
  bytes: Uint8Array;
}

async function downloadImages(
  workspace: string,
  taskUrl: string,
  images: readonly TaskImage[],
): Promise<DownloadedImage[]> {
  const folder = await workspaceFolder(workspace, ASSETS_FOLDER).catch(() => null);
  if (!folder) return [];
  // Download in parallel, because the agent is waiting and each image may take as long as the limit allows.
  const downloads = await mapInParallel(images, REQUESTS_AT_ONCE, ({ url }) => downloadImage(url, taskUrl));
  const taken = new Set<string>();
  return images.flatMap(({ url, filename }, index) => {
    const bytes = downloads[index];
    if (!bytes) return [];
    const name = freeName(cleanFileName(filename), taken);
    taken.add(name);
    return [{ url, path: `${ASSETS_FOLDER}/${name}`, bytes }];
  });
}

function freeName(name: string, taken: ReadonlySet<string>): string {
  const extension = extname(name);
  const stem = name.slice(0, name.length - extension.length);
  let free = name;
  for (let count = 1; taken.has(free); count += 1) free = `${stem}-${count}${extension}`;
  return free;
}

/** Returns a task as Markdown. `localPaths` maps the addresses of downloaded images to their paths. */
export function linkedTaskMarkdown(
  task: SourceTask,
  localPaths: ReadonlyMap<string, string> = new Map(),
): string {
  const { comments = [], images = [] } = task;
  // Quote everything, because none of this comes from the team, and a user or an agent may copy it elsewhere.
  const lines = [
    quoteRule("in the linked task"),
    "",
    quoteLine(`# ${task.title}`),
    "",
    `Source: ${outsideLine(task.url)}`,
    "",
    ...(task.body.trim() ? quoteLines(task.body) : ["(no description)"]),
    "",
  ];
  if (comments.length > 0) lines.push("## Thread", "");
  for (const { author, createdAt, body } of comments) {
    const when = createdAt ? ` — ${createdAt}` : "";
    lines.push(quoteLine(`### ${author}${when}`), "", ...quoteLines(body), "");
  }
  if (images.length > 0) lines.push("## Images", "", ...images.map(imageLine), "");
  return lines.join("\n");

  function imageLine({ url, filename }: TaskImage): string {
    const path = localPaths.get(url);
    return quoteLine(
      path
        ? `- ${filename}: \`${path}\` (open with the Read tool)`
        : `- ${filename}: ${url} (auth-gated; open in a browser to view)`,
    );
  }
}
