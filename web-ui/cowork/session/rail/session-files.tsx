/*
 * Lists a session's files in the rail, each as a button that downloads it. Markdown and HTML files
 * of a chip run get a second button that saves them to Google Docs. A failure takes the place of
 * the list, and an empty list shows no section. Which saves are under way is looked up with a
 * prefix made from `itemId`, so the rows need no state of their own.
 */
import { Button } from "../../../kit/button.js";
import { Failure } from "../../../kit/failure.js";
import { Icon } from "../../../kit/icon.js";
import { Spinner } from "../../../kit/loading.js";
import { useUnderWay } from "../../../shell/under-way.js";
import { RailSection } from "../../rail-section.js";
import type { CardOf } from "../chat/replies.js";
import type { SessionStatus } from "../session-state.js";
import { downloadRunFile, saveToGoogleDocs, savingPrefix } from "./run-files.js";

interface SessionFilesProps {
  card: CardOf;
  /**
   * Names the item for saves to Google Docs. Downloads go by `card` instead.
   */
  itemId: string;
  files: SessionStatus["files"];
  /** The number of all files. `files` may have fewer. */
  fileCount: number;
  /** Why the files can't be read. Null if they can. */
  failure: string | null;
  /** Whether a chip made the files. Only those can be saved to Google Docs. */
  isChipRun: boolean;
}

export function SessionFiles({ card, itemId, files, fileCount, failure, isChipRun }: SessionFilesProps) {
  // One entry is enough to disable the save button of each row, but only the row whose path is
  // among the entries shows the spinner. While `a.md` is being saved, the button of `b.md` is
  // disabled and keeps its icon.
  const saving = useUnderWay(savingPrefix(itemId));
  // Must come before the check for an empty list, which would otherwise hide the reason when no
  // files could be read.
  if (failure) {
    return (
      <RailSection title="Files">
        <Failure>{failure}</Failure>
      </RailSection>
    );
  }
  if (files.length === 0) return null;
  return (
    <RailSection title={`Files (${fileCount})`}>
      <ul className="flex flex-col gap-0.5">
        {files.map(({ name, path }) => (
          <li key={path} className="flex items-center gap-1">
            <button
              type="button"
              title={`Download ${name}`}
              onClick={() => void downloadRunFile(card, path)}
              className="-ml-1.5 flex min-h-7 min-w-0 flex-1 items-center gap-2 rounded-control px-1.5 text-left transition-colors hover:bg-surface-2"
            >
              <Icon name="download" className="size-3.5 text-faint" />
              <span className="min-w-0 truncate">{name}</span>
            </button>
            {isChipRun && /\.(md|html)$/i.test(name) && (
              <Button
                type="button"
                variant="icon"
                title="Save to Google Docs"
                aria-label={`Save ${name} to Google Docs`}
                className="size-6!"
                disabled={saving.length > 0}
                onClick={() => void saveToGoogleDocs(itemId, path)}
              >
                {saving.includes(path) ? <Spinner /> : <Icon name="file" className="size-3.5" />}
              </Button>
            )}
          </li>
        ))}
      </ul>
      {fileCount > files.length && (
        <p className="text-label text-muted">{`These are the first ${files.length}.`}</p>
      )}
    </RailSection>
  );
}
