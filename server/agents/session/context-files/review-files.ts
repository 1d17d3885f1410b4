import { join } from "node:path";
import { z } from "zod";
import { notesData } from "../../../../common/design-link.js";
import { errorMessage } from "../../../lib/log.js";
import { cloudFetch } from "../../../store/cloud/cloud-fetch.js";
import { withoutTrailingSlashes } from "../../../store/cloud/platform-cloud-config.js";
import type { CloudAccess } from "../../../store/context.js";
import { mapSideBySide } from "../../../store/trust/side-by-side.js";
import { appendGitExclude, cleanFileName, workspaceFolder, writeWorkspaceFile } from "../workspace-files.js";

const LIST_FILE = "REVIEW-FILES.md";
const FOLDER = "review-files";
const REQUEST_TIMEOUT_MS = 20_000;
const REQUESTS_AT_ONCE = 8;
const ID_CHARACTERS = 8;

const reviewFileSchema = z.object({
  id: z.string(),
  name: z.string(),
  comment_id: z.unknown().optional(),
  /** The comment that began the thread. */
  thread_id: z.unknown().optional(),
});
/** A file on a client's review comment, as the team cloud lists it. */
export type ReviewFile = z.infer<typeof reviewFileSchema>;

export interface ReviewFileClient {
  listFiles(commentIds: readonly string[]): Promise<ReviewFile[]>;
  fetchFile(id: string): Promise<Response>;
}

/** The review comments that a card was made from, out of its notes. */
export function reviewThreadIdsOf(notes: string | null | undefined): string[] {
  const ids = notesData(notes).reviewThreadIds;
  return Array.isArray(ids) ? ids.filter((id) => typeof id === "string" && id !== "") : [];
}

export function cloudReviewFiles(cloud: CloudAccess, timeoutMs = REQUEST_TIMEOUT_MS): ReviewFileClient {
  const address = `${withoutTrailingSlashes(cloud.workersUrl)}/api/review-files`;
  const ask = (url: string) => cloudFetch(cloud, url, { signal: AbortSignal.timeout(timeoutMs) });
  return {
    async listFiles(commentIds) {
      const response = await ask(`${address}?commentIds=${commentIds.map(encodeURIComponent).join(",")}`);
      if (!response.ok) throw new Error(`HTTP ${response.status}`);
      const files = z.array(reviewFileSchema).safeParse(await response.json());
      if (!files.success) throw new Error("The team cloud's answer is no list of files");
      return files.data;
    },
    fetchFile: (id) => ask(`${address}/${encodeURIComponent(id)}`),
  };
}

/** Where the agent finds a review file. */
export function reviewFileLocalName({ id, name }: Pick<ReviewFile, "id" | "name">): string {
  return `${FOLDER}/${cleanFileName(`${id.slice(0, ID_CHARACTERS)}-${name}`)}`;
}

export function filesLine(files: readonly Pick<ReviewFile, "id" | "name">[]): string | null {
  return files.length > 0 ? `Files: ${files.map(reviewFileLocalName).join(", ")}` : null;
}

/** Gives the agent the files of review comments, or says why they are missing. Never fails. */
export async function injectReviewFiles(
  workspace: string,
  commentIds: readonly string[],
  client: ReviewFileClient,
): Promise<{ copied: number }> {
  try {
    return { copied: await copyReviewFiles(workspace, commentIds, client) };
  } catch {
    return { copied: 0 };
  }
}

async function copyReviewFiles(
  workspace: string,
  commentIds: readonly string[],
  client: ReviewFileClient,
): Promise<number> {
  let files: ReviewFile[];
  try {
    files = await client.listFiles(commentIds);
  } catch (error) {
    await writeList(workspace, [
      `The files on this task's review comments could not be fetched (${errorMessage(error)}).`,
      "Open them from the Requests panel on the board.",
    ]);
    return 0;
  }
  if (files.length === 0) return 0;

  await hideFromGit(workspace);
  await workspaceFolder(workspace, FOLDER);
  let copied = 0;
  // Side by side, since the agent waits and each may take as long as the limit allows.
  const lines = await mapSideBySide(files, REQUESTS_AT_ONCE, async (file) => {
    const suffix = file.comment_id === file.thread_id ? "" : " (on a reply)";
    const path = reviewFileLocalName(file);
    try {
      const response = await client.fetchFile(file.id);
      if (!response.ok) throw new Error(`HTTP ${response.status}`);
      await writeWorkspaceFile(join(workspace, path), new Uint8Array(await response.arrayBuffer()));
      copied += 1;
      return `- \`${path}\`${suffix}`;
    } catch (error) {
      return `- ${file.name} could not be fetched${suffix} (${errorMessage(error)}).`;
    }
  });
  await writeList(workspace, [
    "Downloaded from the client's review comments this task was made from. Read them directly.",
    "",
    ...lines,
  ]);
  return copied;
}

function hideFromGit(workspace: string): Promise<void> {
  return appendGitExclude(workspace, [`${FOLDER}/`, LIST_FILE]);
}

async function writeList(workspace: string, lines: readonly string[]): Promise<void> {
  await hideFromGit(workspace);
  const text = ["# Files from the client review", "", ...lines].join("\n");
  await writeWorkspaceFile(join(workspace, LIST_FILE), `${text}\n`);
}
