import { errorSentence } from "../../kit/error-sentence.js";
import { insertAtCursor } from "../../shell/insert-text.js";
import { uploadFileToProject } from "../../shell/uploads.js";
import type { PromptAttachment } from "./form-state.js";
import type { TaskDraft } from "./task-draft.js";

const DONE_SHOWN_MS = 2000;

/** Uploads files one after another, and inserts each path where the user is writing. */
export function attachFiles(draft: TaskDraft, slug: string, files: readonly File[]): void {
  if (files.length === 0) {
    addUploadError(draft, "Drop a file to attach");
    return;
  }
  const { promptCount } = draft.form;
  draft.report({ uploadErrors: [] });
  draft.uploads = draft.uploads.then(async () => {
    for (const file of files) {
      if (draft.form.promptCount === promptCount) await attachFile(draft, slug, file);
    }
  });
}

async function attachFile(draft: TaskDraft, slug: string, file: File): Promise<void> {
  const { promptCount } = draft.form;
  const isWanted = () => draft.form.promptCount === promptCount;
  draft.report({ upload: { name: file.name, isDone: false } });
  try {
    const { absolutePath } = await uploadFileToProject(slug, file);
    if (!isWanted()) return;
    const { promptField: field, form } = draft;
    const words = ` ${absolutePath} `;
    const prompt = field ? insertAtCursor(field, words) : form.prompt + words;
    draft.change({ prompt, attachments: [...form.attachments, attachmentOf(file, absolutePath)] });
    const upload = { name: file.name, isDone: true };
    draft.report({ upload });
    setTimeout(() => draft.progress.upload === upload && draft.report({ upload: null }), DONE_SHOWN_MS);
  } catch (error) {
    if (!isWanted()) return;
    draft.failedUploads += 1;
    // This error stays when the next file is uploaded, otherwise nobody would read it.
    addUploadError(draft, errorSentence(error, ""));
  }
}

function addUploadError(draft: TaskDraft, message: string): void {
  const sentence = message ? `Upload failed: ${message}` : "Upload failed";
  // Show each message only once, because several files may fail for the same reason.
  const uploadErrors = [...new Set([...draft.progress.uploadErrors, sentence])];
  draft.report({ upload: null, uploadErrors });
}

/**
 * Waits for all uploads. Returns false if one has failed in the meantime, because the prompt then lacks a file that it
 * should name.
 */
export async function uploadsSucceed(draft: TaskDraft): Promise<boolean> {
  const failed = draft.failedUploads;
  let last: Promise<void>;
  do {
    last = draft.uploads;
    await last;
  } while (last !== draft.uploads);
  return draft.failedUploads === failed;
}

export function removeAttachment(draft: TaskDraft, attachment: PromptAttachment): void {
  const { prompt, attachments } = draft.form;
  draft.change({
    prompt: withoutPath(prompt, attachment.absolutePath),
    attachments: attachments.filter((other) => other !== attachment),
  });
}

/** Removes only the path and one of the spaces that were inserted with it. The user's indentation stays. */
export function withoutPath(prompt: string, path: string): string {
  const spaced = ` ${path} `;
  return prompt.includes(spaced) ? prompt.replace(spaced, () => " ") : prompt.replace(path, () => "");
}

function attachmentOf(file: File, absolutePath: string): PromptAttachment {
  return {
    id: `${Date.now()}-${Math.random().toString(36).slice(2, 8)}`,
    name: file.name,
    absolutePath,
    file,
  };
}
