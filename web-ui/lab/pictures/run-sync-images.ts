/** Pictures of boards, and what the page says while they are made and sent. */
export {
  boardsZipName,
  type SyncImagesEvent,
  type SyncImagesState,
  syncButtonLabel,
  syncedMessage,
  syncImagesReducer,
} from "../model/sync-images.js";
export { CaptureError, captureBoards } from "./capture-boards.js";
