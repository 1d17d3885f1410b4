export { type PublishedDesign, publishDesign, publishName } from "../shell/publish/publish-design.js";
export { PublishPreviewDialog } from "../shell/publish/publish-preview-dialog.js";
export type { PublishRequest } from "../shell/publish/publish-request.js";
export { useRepoBlockedGate } from "../shell/publish/use-repo-blocked-gate.js";
