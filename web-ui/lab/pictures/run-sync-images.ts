/** Captures pictures of boards, and describes the progress on the page. */
export {
  boardsZipName,
  type SyncImagesEvent,
  type SyncImagesState,
  syncButtonLabel,
  syncedMessage,
  syncImagesReducer,
} from "../model/sync-images.js";
export { CaptureError, captureBoards } from "./capture-boards.js";
