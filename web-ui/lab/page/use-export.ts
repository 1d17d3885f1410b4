/*
 * Turns boards into files for download: one board as PNG or SVG, or all of them as PNGs in a zip.
 * Both exports go through `run`, which reports errors and clears the progress, and through
 * `capture`, which draws the current record.
 */
import { useState } from "react";
import { boardOrder } from "../../../common/lab/board-tree.js";
import { downloadBlob } from "../../kit/download.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { showToast } from "../../kit/toast-store.js";
import type { OpenBlueprint } from "../model/open-blueprint.js";
import { boardsZipName, CaptureError, captureBoards } from "../pictures/run-sync-images.js";

interface Progress {
  done: number;
  total: number;
}

/** Returns functions that save pictures of the boards on the user's computer. The pictures also show unsaved edits. */
export function useExport(lab: OpenBlueprint) {
  const [progress, setProgress] = useState<Progress | null>(null);

  const capture = async (keys: readonly string[], format: "png" | "svg") => {
    // Read at the time of the click, not during rendering, so the pictures show the latest edits.
    const { record: blueprint } = lab.get();
    if (!blueprint) return null;
    // The first report comes only after a board is finished, so show 0 right away.
    setProgress({ done: 0, total: keys.length });
    return captureBoards({
      blueprint,
      keys,
      format,
      onProgress: (done, total) => setProgress({ done, total }),
    });
  };

  const run = async (work: () => Promise<void>) => {
    // Errors end here as a notice, so the progress is cleared after a failure too, and callers can
    // ignore the promise.
    await work().catch((error) => showToast(failureText(error), "error"));
    setProgress(null);
  };

  return {
    progress,
    exportBoard: (key: string, format: "png" | "svg") =>
      void run(async () => {
        const picture = (await capture([key], format))?.get(key);
        // Also reached when the Lab has no record, because `capture` then returns null.
        if (!picture) throw new Error(`No capture for board ${key}`);
        downloadBlob(picture, `${key}.${format}`);
      }),
    exportAll: () =>
      void run(async () => {
        const { record } = lab.get();
        // Without a record this is null, and nothing is downloaded.
        const pictures = record && (await capture(boardOrder(record.boards), "png"));
        if (pictures) downloadBlob(await zipOf(pictures), boardsZipName(record.name));
      }),
  };
}

function failureText(error: unknown): string {
  const where = error instanceof CaptureError ? `Export failed on board ${error.boardKey}: ` : "";
  return `${where}${errorSentence(error)}`;
}

/** Doesn't compress the pictures, because they already are. */
async function zipOf(pictures: ReadonlyMap<string, Blob>): Promise<Blob> {
  // Loaded on demand, so the zip library is only fetched once somebody exports all boards.
  const { zipSync } = await import("fflate");
  const files: Record<string, Uint8Array> = {};
  for (const [key, picture] of pictures) files[`${key}.png`] = new Uint8Array(await picture.arrayBuffer());
  return new Blob([zipSync(files, { level: 0 })], { type: "application/zip" });
}
