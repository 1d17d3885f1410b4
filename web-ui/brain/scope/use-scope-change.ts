import { useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { rowFocusKeeper } from "../../shell/row-focus.js";
import { refreshScope } from "../../shell/scope/scope-work.js";

interface ScopeChange {
  isBusy: boolean;
  error: string | null;
  /** Runs a change and then reloads the scope, even after a failure, because a colleague may have changed it too. */
  run(change: () => Promise<unknown>, button?: HTMLElement): Promise<void>;
}

export function useScopeChange(slug: string): ScopeChange {
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  return {
    isBusy,
    error,
    async run(change, button) {
      const keepFocus = button && rowFocusKeeper(button);
      setBusy(true);
      setError(null);
      try {
        await change();
      } catch (reason) {
        setError(errorSentence(reason));
      }
      await refreshScope(slug);
      setBusy(false);
      if (keepFocus) requestAnimationFrame(keepFocus);
    },
  };
}
