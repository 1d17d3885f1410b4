/** Everything that the page needs to capture pictures of boards and to show the progress. */
export {
  boardsZipName,
  type SyncImagesEvent,
  type SyncImagesState,
  syncButtonLabel,
  syncedMessage,
  syncImagesReducer,
} from "../model/sync-images.js";
export { CaptureError, captureBoards } from "./capture-boards.js";
