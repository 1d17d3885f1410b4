import { extname, join } from "node:path";
import type { ProjectMeta } from "../../../../common/records/project.js";
import { mapSideBySide } from "../../../store/trust/side-by-side.js";
import type { SourceTask } from "../../context.js";
import { appendGitExclude, cleanFileName, workspaceFolder, writeWorkspaceFile } from "../workspace-files.js";
import { fetchLinkedTask, type TaskReference, type TaskSourceContext } from "./task-sources.js";

const TASK_FILE = "LINKED-TASK.md";
const ASSETS_FOLDER = "linked-task-assets";
const IMAGE_TIMEOUT_MS = 20_000;
/** The address may be anybody's, and what is read stays in memory until all are there. */
const MAX_IMAGE_BYTES = 25_000_000;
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
  const paths = images.length > 0 ? await saveImages(workspace, images) : new Map<string, string>();
  await writeWorkspaceFile(join(workspace, TASK_FILE), `${linkedTaskMarkdown(task, paths)}\n`);
  return { downloaded: paths.size, skipped: images.length - paths.size };
}

/** Gives the local paths by address. */
async function saveImages(workspace: string, images: readonly TaskImage[]): Promise<Map<string, string>> {
  const paths = new Map<string, string>();
  const folder = await workspaceFolder(workspace, ASSETS_FOLDER).catch(() => null);
  if (!folder) return paths;
  // Side by side, since the agent waits and each may take as long as the limit allows.
  const downloads = await mapSideBySide(images, REQUESTS_AT_ONCE, ({ url }) => downloadImage(url));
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

async function downloadImage(url: string): Promise<Uint8Array | null> {
  try {
    const response = await fetch(url, { signal: AbortSignal.timeout(IMAGE_TIMEOUT_MS) });
    const isImage = /^image\//i.test(response.headers.get("content-type") ?? "");
    if (!response.ok || !isImage) {
      await response.body?.cancel();
      return null;
    }
    return await readImage(response);
  } catch {
    return null;
  }
}

/** Null for one that is empty or too large. */
async function readImage({ body }: Response): Promise<Uint8Array | null> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  // Leaving the loop ends the transfer.
  for await (const chunk of body ?? []) {
    length += chunk.length;
    if (length > MAX_IMAGE_BYTES) return null;
    chunks.push(chunk);
  }
  return length > 0 ? Buffer.concat(chunks) : null;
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
  const lines = [`# ${task.title}`, "", `Source: ${task.url}`, "", task.body || "(no description)", ""];
  if (comments.length > 0) lines.push("## Thread", "");
  for (const { author, createdAt, body } of comments) {
    lines.push(`### ${author}${createdAt ? ` — ${createdAt}` : ""}`, "", body, "");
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
