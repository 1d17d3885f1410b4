/*
 * Has the server build a Markdown or Word file from an item's current text, then downloads the
 * base64 answer.
 */
import { downloadBase64File } from "../../kit/download.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { type CoworkItem, refreshCowork } from "../../shell/cowork/cowork-items.js";
import { runOnceAtATime } from "../../shell/under-way.js";
import { exportDraft } from "./collect-resources.js";

/** Exports an item again with its current content, and downloads the file. */
export async function exportAgain(item: CoworkItem, kind: "markdown" | "docx"): Promise<void> {
  const { id } = item;
  // Null means the file would hold nothing but the title, so nothing is requested.
  const draft = exportDraft(item);
  if (!draft) return;
  // The key leaves out the kind, so both formats of one item share it.
  await runOnceAtATime(`export ${id}`, async () => {
    try {
      const { base64, mime, filename } = await server.coworker.exportContent.mutate({ id, kind, draft });
      downloadBase64File(base64, mime, filename);
      void refreshCowork();
    } catch (error) {
      showToast(errorSentence(error, "Download failed"), "error");
    }
  });
}
