import { useEffect, useRef } from "react";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { showFolderTrustPrompt, subscribeFolderTrustPrompt } from "../../shell/folder-trust-prompt.js";
import { folderNotTrustedCause } from "../../shell/refusal.js";

/** Shows why a folder or project couldn't be checked, and lets the user check it again. */
export function FailedCheck({ error, onAgain }: { error: unknown; onAgain: () => void }) {
  const folder = folderNotTrustedCause(error)?.folder;
  const again = useRef(onAgain);
  useEffect(() => {
    again.current = onAgain;
  });
  useEffect(() => {
    let isReviewing = false;
    return subscribeFolderTrustPrompt((prompt) => {
      // Check again when the user has closed the question about the folder, because they may have allowed it.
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
