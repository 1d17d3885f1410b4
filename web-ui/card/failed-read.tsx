import { Button } from "../kit/button.js";
import { TextWithSettingsPaths } from "../kit/text-with-settings-paths.js";
import { showFolderTrustPrompt } from "../shell/folder-trust-prompt.js";
import { folderNotTrustedCause } from "../shell/refusal.js";

interface FailedReadProps {
  /** The error message. Null if there is no error. */
  text: string | null;
  error?: unknown;
  onTryAgain: () => unknown;
}

/** Shown instead of data that couldn't be read, or above data that may be outdated. */
export function FailedRead({ text, error, onTryAgain }: FailedReadProps) {
  if (!text) return null;
  const folder = folderNotTrustedCause(error)?.folder;
  return (
    <div role="alert" className="flex flex-wrap items-center gap-x-3 gap-y-1 px-4 py-3">
      <p className="text-blocked wrap-anywhere">
        <TextWithSettingsPaths>{text}</TextWithSettingsPaths>
      </p>
      {folder && (
        <Button type="button" size="sm" onClick={() => showFolderTrustPrompt(folder)}>
          Review
        </Button>
      )}
      <Button type="button" size="sm" variant={folder ? "ghost" : "secondary"} onClick={() => onTryAgain()}>
        Try again
      </Button>
    </div>
  );
}
