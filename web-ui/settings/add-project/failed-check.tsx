import { useEffect, useRef } from "react";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { showFolderTrustPrompt, subscribeFolderTrustPrompt } from "../../shell/folder-trust-prompt.js";
import { folderNotTrustedCause } from "../../shell/refusal.js";

/** Why a check came to nothing, and the ways on from there. */
export function FailedCheck({ error, onAgain }: { error: unknown; onAgain: () => void }) {
  const folder = folderNotTrustedCause(error)?.folder;
  const again = useRef(onAgain);
  useEffect(() => {
    again.current = onAgain;
  });
  useEffect(() => {
    let isReviewing = false;
    return subscribeFolderTrustPrompt((prompt) => {
      // Whoever comes back from there may have allowed the folder.
      if (isReviewing && !prompt) again.current();
      isReviewing = prompt !== null;
    });
  }, []);
  return (
    <div role="alert" className="flex flex-wrap items-center gap-x-3 gap-y-2">
      <p className="min-w-0 text-blocked wrap-anywhere">{errorSentence(error)}</p>
      <span className="flex gap-2">
        {folder && (
          <Button type="button" size="sm" onClick={() => showFolderTrustPrompt(folder)}>
            Review
          </Button>
        )}
        <Button type="button" size="sm" variant={folder ? "ghost" : "secondary"} onClick={onAgain}>
          Check again
        </Button>
      </span>
    </div>
  );
}
