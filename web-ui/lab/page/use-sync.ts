/*
 * Syncs a Lab in stages: store the edits, draw the boards, upload the pictures, then tell the
 * server to write. Progress and errors of the image stages live in the reducer, while the result
 * of the write lives in `failure` and `warnings`. If the images fail, nothing is written, and
 * `syncWithoutImages` can start the write alone.
 */
import { useReducer, useState } from "react";
import { boardOrder } from "../../../common/lab/board-tree.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { type RpcInputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { uploadBlueprintImage } from "../../shell/uploads.js";
import type { OpenBlueprint } from "../model/open-blueprint.js";
import {
  CaptureError,
  captureBoards,
  syncedMessage,
  syncImagesReducer,
} from "../pictures/run-sync-images.js";

type BoardImage = NonNullable<RpcInputs["blueprint"]["sync"]["images"]>[number];

/**
 * Returns functions that write a Lab into its repository, with a picture of each board. Also returns their progress.
 */
export function useSync(lab: OpenBlueprint) {
  const isShown = useIsShown();
  const [images, dispatch] = useReducer(syncImagesReducer, { kind: "idle" });
  // Contains the Lab's id, so syncs of different Labs don't block each other. The same name
  // identifies the sticky notice.
  const name = `lab-sync/${lab.id}`;
  const isSyncing = useIsUnderWay(name);
  const [failure, setFailure] = useState<string | null>(null);
  const [warnings, setWarnings] = useState<readonly string[]>([]);

  const write = async (uploaded?: readonly BoardImage[]) => {
    const send = () => {
      // If a board was deleted in the meantime, its picture must not be written.
      const boards = lab.get().record?.boards ?? {};
      // Stays undefined for a sync without images. Otherwise, with pictures of A and B and B
      // deleted since, only A is sent.
      const images = uploaded?.filter(({ boardKey }) => Object.hasOwn(boards, boardKey));
      return server.blueprint.sync.mutate({ blueprintId: lab.id, images });
    };
    // Errors of the write are handled here, so the catch in `sync` only sees those from drawing
    // and uploading.
    try {
      const result = await lab.request(send, () => null);
      // Each answer replaces both values, so a success clears an old failure and a failure clears
      // old warnings.
      setFailure(result.ok ? null : result.reason);
      setWarnings(result.ok ? (result.warnings ?? []) : []);
      if (result.ok) showToast(syncedMessage(result.wrote), "success");
      if (isShown()) return;
      // The page that shows the failure and the warnings is closed, so show them in a notice.
      const about = { about: lab.get().record?.name, sticky: true, key: name };
      if (!result.ok) showToast(result.reason, "error", about);
      else if (result.warnings?.length)
        showToast(`Synced with warnings: ${result.warnings.join("; ")}`, "warn", about);
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
  };

  const upload = async (pictures: ReadonlyMap<string, Blob>): Promise<BoardImage[]> => {
    const uploaded: BoardImage[] = [];
    for (const [boardKey, picture] of pictures) {
      // Reported before each upload: three pictures give 0, 1 and 2 of 3, and "uploaded" then ends
      // the stage.
      dispatch({ type: "upload-progress", done: uploaded.length, total: pictures.size });
      const { absolutePath } = await uploadBlueprintImage(lab.id, boardKey, picture);
      uploaded.push({ boardKey, sourcePath: absolutePath });
    }
    return uploaded;
  };

  const sync = async () => {
    // The server writes what it has stored, so stop if the edits couldn't be stored.
    if (!(await lab.store())) return;
    const { record: blueprint } = lab.get();
    if (!blueprint) return;
    const keys = boardOrder(blueprint.boards);
    dispatch({ type: "start", total: keys.length });
    try {
      const onProgress = (done: number, total: number) => dispatch({ type: "capture-progress", done, total });
      // All boards are drawn before the first upload, so a board that can't be drawn means that
      // nothing is uploaded.
      const uploaded = await upload(await captureBoards({ blueprint, keys, onProgress }));
      dispatch({ type: "uploaded" });
      await write(uploaded);
    } catch (error) {
      if (error instanceof CaptureError)
        dispatch({ type: "capture-failed", boardKey: error.boardKey, error });
      else dispatch({ type: "upload-failed", error });
      // If the page that shows this error in a dialog is closed, show a notice instead.
      if (!isShown()) showToast(`The boards of "${blueprint.name}" were not synced.`, "error");
    }
  };

  return {
    images,
    isSyncing,
    failure,
    warnings,
    sync: () => void runOnceAtATime(name, sync),
    dismissWarnings: () => setWarnings([]),
    dismissImages: () => dispatch({ type: "dismiss" }),
    syncWithoutImages: () => {
      dispatch({ type: "dismiss" });
      void runOnceAtATime(name, () => write());
    },
  };
}
