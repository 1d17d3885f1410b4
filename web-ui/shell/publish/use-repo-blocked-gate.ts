import { useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";

export interface RepoBlockedGate {
  /** Why the design couldn't be stored in the shared repository. Empty if it could. */
  repoBlocked: string;
  repoBlockedCanOverride: boolean;
  /** Whether visitors already see a site of the design. It then only changes when the design is published again. */
  isSiteLive: boolean;
  /** Returns true if the dialog shows this error. */
  onPublishError: (error: unknown) => boolean;
  onPublishSuccess: () => void;
  onDialogDismiss: () => void;
  shouldKeepDialogOpen: (error: unknown) => boolean;
}

const OPEN = { repoBlocked: "", repoBlockedCanOverride: false, isSiteLive: false };

/**
 * Keeps the publish dialog open if the design couldn't be stored in the shared repository. Offers to publish
 * nevertheless, if the design can be added to the repository later.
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

/**
 * Whether the user may publish although the design isn't in the shared repository. Only if write access was missing,
 * because only then is the design added to the repository later.
 */
export function canOverrideRepoBlock(error: unknown): boolean {
  return Object(causeOf(error).push).code === "no-access";
}

const causeOf = (error: unknown): { push?: unknown; isLive?: unknown } =>
  Object(Object(Object(error).data).cause);
