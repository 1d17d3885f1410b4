import { BLOCKED_UPLOAD_ENDINGS, MAX_UPLOAD_BYTES, tooLargeText } from "../../common/upload-limit.js";

export type UploadTarget =
  { type: "task"; taskId: string } | { type: "project"; slug: string } | { type: "focus"; sessionId: string };

export interface UploadResult {
  absolutePath: string;
  relativePath: string;
}

export function isUploadAllowed(file: Pick<File, "name">): boolean {
  const name = file.name.toLowerCase();
  return !BLOCKED_UPLOAD_ENDINGS.some((ending) => name.endsWith(ending));
}

/** Returns the first file of a file input or a list that may be uploaded. Null if there is none. */
export function firstAllowedFile(
  source: { files: ArrayLike<File> | null } | ArrayLike<File> | null | undefined,
): File | null {
  const files = source && "files" in source ? source.files : source;
  return Array.from(files ?? []).find(isUploadAllowed) ?? null;
}

/** The parts of a drop or a paste that contain files. */
interface Transfer {
  files: ArrayLike<File>;
  items: ArrayLike<Pick<DataTransferItem, "kind" | "getAsFile">>;
}

/** Like `firstAllowedFile`, but for a drop or a paste. Some browsers only provide a pasted picture as an item. */
export function firstAllowedDroppedFile(transfer: Transfer | null | undefined): File | null {
  const items = Array.from(transfer?.items ?? []).filter((item) => item.kind === "file");
  const files = items.flatMap((item) => item.getAsFile() ?? []);
  return firstAllowedFile(transfer) ?? files.find(isUploadAllowed) ?? null;
}

/** Stores a file where the agent can read it. Throws before sending a file that the server would refuse. */
export async function uploadFile(target: UploadTarget, file: File): Promise<UploadResult> {
  assertUploadable(file);
  return sendUpload({ ...targetQuery(target), filename: file.name }, file);
}

export function uploadFileToTask(taskId: string, file: File): Promise<UploadResult> {
  return uploadFile({ type: "task", taskId }, file);
}

export function uploadFileToProject(slug: string, file: File): Promise<UploadResult> {
  return uploadFile({ type: "project", slug }, file);
}

export function uploadFileToFocus(sessionId: string, file: File): Promise<UploadResult> {
  return uploadFile({ type: "focus", sessionId }, file);
}

/** Stores the file with the session's other files instead of its pictures. */
export async function uploadFocusFile(sessionId: string, file: File): Promise<UploadResult> {
  assertUploadable(file);
  return sendUpload({ focus: sessionId, kind: "file", filename: file.name }, file);
}

export function uploadBlueprintImage(
  blueprintId: string,
  boardKey: string,
  picture: Blob,
): Promise<UploadResult> {
  return sendUpload({ blueprint: blueprintId, filename: `${boardKey}.png` }, picture);
}

function assertUploadable(file: File): void {
  if (!isUploadAllowed(file)) {
    throw new Error(`Blocked file type: ${file.name}. Executable files cannot be uploaded.`);
  }
  if (file.size > MAX_UPLOAD_BYTES) throw new Error(tooLargeText(file.name, file.size));
}

function targetQuery(target: UploadTarget): Record<string, string> {
  switch (target.type) {
    case "task":
      return { taskId: target.taskId };
    case "project":
      return { slug: target.slug };
    case "focus":
      return { focus: target.sessionId };
  }
}

async function sendUpload(query: Record<string, string>, body: Blob): Promise<UploadResult> {
  const response = await fetch(`/api/upload-image?${new URLSearchParams(query)}`, {
    method: "POST",
    headers: { "content-type": "application/octet-stream" },
    body,
  });
  const answer = await response.json().catch(() => null);
  if (!response.ok || !answer) throw new Error(answer?.error || `HTTP ${response.status}`);
  return answer;
}
