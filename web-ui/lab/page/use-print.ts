/*
 * Draws all boards of a blueprint for printing and tracks how far that is. The state goes from
 * "none" to "rendering", then to "printing" with the finished pictures, and stays there until the
 * caller calls `finish`. A failure shows a notice and returns to "none".
 */
import { useEffect, useRef, useState } from "react";
import { boardOrder } from "../../../common/lab/board-tree.js";
import type { Blueprint } from "../../../common/records/blueprint.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { showToast } from "../../kit/toast-store.js";
import { CaptureError, captureBoards } from "../pictures/run-sync-images.js";

type Printing =
  | { step: "none" }
  | { step: "rendering"; done: number; total: number }
  /** The pictures, by board key. */
  | { step: "printing"; pictures: ReadonlyMap<string, Blob> };

/** Returns a function that prints every board, each followed by the boards inside it. */
export function usePrint(blueprint: Blueprint) {
  const [printing, setPrinting] = useState<Printing>({ step: "none" });
  const run = useRef<AbortController>(null);
  // Leaving the page stops the run, so the remaining boards aren't drawn for nothing.
  useEffect(() => () => run.current?.abort(), []);

  const print = async () => {
    const controller = new AbortController();
    const { signal } = controller;
    run.current = controller;
    const keys = boardOrder(blueprint.boards);
    const onProgress = (done: number, total: number) => setPrinting({ step: "rendering", done, total });
    onProgress(0, keys.length);
    try {
      const pictures = await captureBoards({ blueprint, keys, onProgress, signal });
      setPrinting({ step: "printing", pictures });
    } catch (error) {
      // The run is aborted only when the component unmounts, so there is neither a state to reset
      // nor a failure to report.
      if (signal.aborted) return;
      const board = error instanceof CaptureError ? ` on board ${error.boardKey}` : "";
      showToast(`Print render failed${board}: ${errorSentence(error)}`, "error");
      setPrinting({ step: "none" });
    }
  };
  return { printing, print: () => void print(), finish: () => setPrinting({ step: "none" }) };
}
