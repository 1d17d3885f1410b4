/*
 * Downloads a run's file or exports it to Google Docs, and reports failures as toasts. Both
 * actions run under a key that contains the file's path, so different files don't block each
 * other.
 */
import { downloadBase64File } from "../../../kit/download.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { openExternalLink } from "../../../kit/external-link.js";
import { longCall, server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { openWhenMade } from "../../../shell/open-when-made.js";
import { runOnceAtATime } from "../../../shell/under-way.js";
import type { CardOf } from "../chat/replies.js";

/** Downloads a file of a run. Doesn't use the cache, because up to 50 MB would stay in it. */
export async function downloadRunFile({ slug, cardId }: CardOf, path: string): Promise<void> {
  await runOnceAtATime(`cowork download ${cardId} ${path}`, async () => {
    try {
      const file = await server.coworker.downloadSessionFile.query({ slug, cardId, path });
      downloadBase64File(file.base64, "application/octet-stream", file.filename);
    } catch (error) {
      showToast(errorSentence(error, "Download failed"), "error");
    }
  });
}

/** The names of running exports start with this text. The file's path follows. */
export const savingPrefix = (itemId: string) => `cowork docs ${itemId} `;

export async function saveToGoogleDocs(itemId: string, path: string): Promise<void> {
  // The key starts with `savingPrefix`, so code that knows only the item can find its running
  // exports.
  await runOnceAtATime(`${savingPrefix(itemId)}${path}`, async () => {
    const lead = openWhenMade("The file is in Google Docs.");
    try {
      const saved = await server.coworker.saveRunFileToDocs.mutate({ itemId, path }, longCall);
      // This notice is independent of where the text ended up, so it can appear before a link is
      // opened as well as before the notice about a Word file.
      if (saved.lacksPictures) {
        // Splits at both kinds of slash, so "out/a.md" and "out\a.md" both give "a.md".
        const file = path.split(/[\\/]/).at(-1);
        const text = `The document contains only text, without the pictures of ${file}.`;
        showToast(text, "info", { sticky: true });
      }
      // The answer has either a `url` or the path of a Word file in `docx`. Returning here keeps
      // the code below to the second case.
      if ("url" in saved) return lead(() => void openExternalLink(saved.url));
      const name = saved.docx.split(/[\\/]/).at(-1);
      const why = saved.reason ? ` (${saved.reason})` : "";
      const text = `The Google Doc couldn't be created${why}, so a Word file was saved among the files: ${name}`;
      showToast(text, "info", { sticky: true });
    } catch (error) {
      showToast(errorSentence(error, "Could not save to Google Docs"), "error");
    }
  });
}
