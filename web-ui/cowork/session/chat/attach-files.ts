/*
 * Uploads files for a card and writes their paths into its unsent reply. The work runs under a
 * name made from the card's id, so `useIsAttaching` reports uploads of that card alone.
 */
import { errorSentence } from "../../../kit/error-sentence.js";
import { showToast } from "../../../kit/toast-store.js";
import { insertAtCursor } from "../../../shell/insert-text.js";
import { runOnceAtATime, useIsUnderWay } from "../../../shell/under-way.js";
import { keepUnsentText, unsentText } from "../../../shell/unsent-text.js";
import { isUploadAllowed, uploadFileToTask } from "../../../shell/uploads.js";
import { replyKey } from "./replies.js";

const uploadName = (cardId: string) => `cowork upload ${cardId}`;

export function useIsAttaching(cardId: string): boolean {
  return useIsUnderWay(uploadName(cardId));
}

/** Uploads files for a card's agent, and adds their paths to the reply: at the cursor, or at the end. */
export async function attachFiles(
  cardId: string,
  files: readonly File[],
  fieldNow: () => HTMLTextAreaElement | null,
): Promise<void> {
  const textKey = replyKey(cardId);
  await runOnceAtATime(uploadName(cardId), async () => {
    try {
      // One upload at a time, so the paths follow the order of the files. A file that isn't
      // allowed is skipped, but a failed upload ends the loop: if the second of three fails, the
      // first path stays and the third isn't tried.
      for (const file of files) {
        if (!isUploadAllowed(file)) {
          showToast(`${file.name}: unsupported file type`, "error");
          continue;
        }
        const { absolutePath } = await uploadFileToTask(cardId, file);
        // Looked up after each upload, because the field may have gone or been replaced while the
        // file was under way.
        const field = fieldNow();
        const words = ` ${absolutePath} `;
        keepUnsentText(textKey, field ? insertAtCursor(field, words) : unsentText(textKey) + words);
      }
    } catch (error) {
      showToast(errorSentence(error, "Upload failed"), "error");
    }
  });
}
