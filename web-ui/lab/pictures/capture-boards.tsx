import { startTransition } from "react";
import { createRoot } from "react-dom/client";
import type { Blueprint } from "../../../common/records/blueprint.js";
import { BoardView } from "../canvas/board-view.js";
import { drawPicture, PICTURE_SIZE, type PictureFormat } from "./draw-picture.js";

type Boards = Pick<Blueprint, "boards" | "customTypes">;

interface CaptureOptions {
  /** The boards to draw. Edits that are made during the run don't appear in the pictures. */
  blueprint: Boards;
  /** The keys of the boards, in the order in which they are drawn. */
  keys: readonly string[];
  format?: PictureFormat;
  onProgress?: (done: number, total: number) => void;
  /** Stops the run. `onProgress` isn't called any more, and the promise rejects with the signal's reason. */
  signal?: AbortSignal;
}

/** Says which board could not be drawn. Has the message of its cause. */
export class CaptureError extends Error {
  constructor(
    readonly boardKey: string,
    override readonly cause: unknown,
  ) {
    super(cause instanceof Error ? cause.message : String(cause));
  }
}

/** Returns pictures of boards by their keys, in the page's current palette. */
export async function captureBoards(options: CaptureOptions): Promise<Map<string, Blob>> {
  const { blueprint, keys, format = "png", onProgress, signal } = options;
  const pictures = new Map<string, Blob>();
  for (const [index, key] of keys.entries()) {
    const picture = await captureBoard(blueprint, key, format).catch((error) => {
      throw new CaptureError(key, error);
    });
    signal?.throwIfAborted();
    pictures.set(key, picture);
    onProgress?.(index + 1, keys.length);
  }
  return pictures;
}

async function captureBoard(blueprint: Boards, boardKey: string, format: PictureFormat): Promise<Blob> {
  const container = document.createElement("div");
  container.inert = true;
  container.ariaHidden = "true";
  container.style.cssText =
    "position: fixed; top: 0; left: 0; z-index: -1; opacity: 0; pointer-events: none; " +
    // Clip the board, because the browser then lays it out without painting it.
    "width: 0; height: 0; overflow: clip";
  document.body.append(container);
  const root = createRoot(container);
  try {
    await new Promise<void>((done) => {
      const view = <BoardView {...PICTURE_SIZE} blueprint={blueprint} boardKey={boardKey} onInit={done} />;
      // Render in small steps, so that the page stays responsive.
      startTransition(() => root.render(view));
    });
    // Wait until the view has zoomed out to show the whole board.
    await nextFrame();
    await nextFrame();
    const canvas = container.querySelector<HTMLElement>(".react-flow");
    if (!canvas) throw new Error("Canvas element not found");
    return await drawPicture(canvas, format);
  } finally {
    root.unmount();
    container.remove();
  }
}

function nextFrame(): Promise<unknown> {
  return new Promise(requestAnimationFrame);
}
