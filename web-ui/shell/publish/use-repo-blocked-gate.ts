import { useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";

export interface RepoBlockedGate {
  /** Why the design did not get into the shared repository; empty when nothing stood in its way. */
  repoBlocked: string;
  repoBlockedCanOverride: boolean;
  /** Whether clients' visitors see a site of the design, which only a later publish can change then. */
  isSiteLive: boolean;
  /** True when it takes the error: the dialog then tells it. */
  onPublishError: (error: unknown) => boolean;
  onPublishSuccess: () => void;
  onDialogDismiss: () => void;
  shouldKeepDialogOpen: (error: unknown) => boolean;
}

const OPEN = { repoBlocked: "", repoBlockedCanOverride: false, isSiteLive: false };

/**
 * Keeps the publish dialog open when the shared repository did not take the design, and offers to publish without it
 * where that can be made up for later.
 */
export function useRepoBlockedGate(): RepoBlockedGate {
  const [state, setState] = useState(OPEN);
  const clear = () => setState(OPEN);
  return {
    ...state,
    onPublishError: (error) => {
      const message = errorSentence(error, "");
      const isBlocked = isRepoBlockedError(message);
      setState(
        isBlocked
          ? {
              repoBlocked: message,
              repoBlockedCanOverride: canOverrideRepoBlock(error),
              isSiteLive: causeOf(error).isLive === true,
            }
          : OPEN,
      );
      return isBlocked;
    },
    onPublishSuccess: clear,
    onDialogDismiss: clear,
    shouldKeepDialogOpen: (error) => isRepoBlockedError(errorSentence(error, "")),
  };
}

export function isRepoBlockedError(message: string): boolean {
  return message.toLowerCase().includes("did not reach the shared repo");
}

/** Only a repository that the user may not write to gets the design later by itself. */
export function canOverrideRepoBlock(error: unknown): boolean {
  return Object(causeOf(error).push).code === "no-access";
}

const causeOf = (error: unknown): { push?: unknown; isLive?: unknown } =>
  Object(Object(Object(error).data).cause);
