import type { ComponentType } from "react";

/*
 * Stands in for `web-ui/shell/publish/`: `PublishPreviewDialog` and `useRepoBlockedGate`.
 */

export interface PublishRequest {
  title: string;
  mode: "new" | "replace";
  source: "worktree" | "repo";
  clientSlug: string;
  reviewPassword: string;
  publishWithoutRepo: boolean;
  author: string;
}

export interface PublishPreviewDialogProps {
  defaultTitle: string;
  currentVersion: number | undefined;
  publishedClientSlug: string | undefined;
  isPending: boolean;
  showClientFields: boolean;
  repoBlockedReason: string;
  canOverride: boolean;
  onConfirm: (request: PublishRequest) => void;
  onCancel: () => void;
}

export const PublishPreviewDialog: ComponentType<PublishPreviewDialogProps> = () => null;

export interface RepoBlockedGate {
  repoBlocked: string;
  repoBlockedCanOverride: boolean;
  /** True when it takes the error, and the dialog tells it. */
  onPublishError: (error: unknown) => boolean;
  onPublishSuccess: () => void;
  onDialogDismiss: () => void;
  shouldKeepDialogOpen: (error: unknown) => boolean;
}

export function useRepoBlockedGate(): RepoBlockedGate {
  return {
    repoBlocked: "",
    repoBlockedCanOverride: false,
    onPublishError: () => false,
    onPublishSuccess: () => {},
    onDialogDismiss: () => {},
    shouldKeepDialogOpen: () => false,
  };
}
