/*
 * Draws the two kinds of row in the change list: a file with its status letter, line counts and
 * step buttons, and a section heading with an optional button for all of its files. Both run their
 * steps with the session and the editors, and don't wait for the result. While the agent is
 * working, the step buttons get an obstacle, but a file can still be opened.
 */
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { type Tone, toneTextClasses } from "../../kit/tone.js";
import { fileNameOf, folderOf } from "../model/tab-keys.js";
import type { FileRow, SectionRow } from "./change-rows.js";
import type { EditedTexts } from "./edited-texts.js";

/**
 * A status letter without an entry is drawn in the neutral tone.
 */
const tones: Partial<Record<string, Tone>> = {
  M: "warn",
  T: "warn",
  A: "running",
  "?": "running",
  D: "blocked",
  U: "blocked",
  R: "review",
  C: "review",
};

/**
 * Used in the label for screen readers; a status without an entry is left out of it. Untracked
 * files are drawn with the letter U, as conflicts are, so the word and the tone tell the two
 * apart.
 */
const statusWords: Partial<Record<string, string>> = {
  M: "modified",
  T: "modified",
  A: "new",
  "?": "new",
  D: "deleted",
  U: "in conflict",
  R: "renamed",
  C: "copied",
};

const WORKING = "Claude is working";

interface ChangedFileRowProps {
  sessionId: string;
  editors: EditedTexts;
  row: FileRow;
  /** Whether the agent is working in the folder. */
  locked: boolean;
  /** Whether the Tab key reaches this row. */
  isHeld: boolean;
  /**
   * Runs on a click on the letter or the name. The step buttons stand beside that button, not
   * inside it, so using one doesn't open the file.
   */
  onOpen: () => void;
}

export function ChangedFileRow({ sessionId, editors, row, locked, isHeld, onOpen }: ChangedFileRowProps) {
  const { file, steps } = row;
  const { path, status, from, added, removed, isRepository } = file;
  const folder = folderOf(path);
  // With -1, the Tab key passes over the file button and its step buttons alike, so that a long
  // list doesn't take a Tab press for every row.
  const tabIndex = isHeld ? 0 : -1;
  // The counts make way for the buttons on hover or keyboard focus. A row without steps keeps its
  // counts, because nothing would take their place.
  const whileUnused = steps.length > 0 && "group-hover:hidden group-has-focus-visible:hidden";
  return (
    // biome-ignore lint/a11y/useSemanticElements: this groups a file with its buttons.
    <div
      role="group"
      aria-label={path}
      className="group relative flex h-full items-center pr-1 hover:bg-surface-2"
    >
      <button
        type="button"
        data-row=""
        tabIndex={tabIndex}
        title={from === undefined ? path : `${from} → ${path}`}
        aria-label={[fileNameOf(path), isRepository && "repository", folder, statusWords[status]]
          .filter(Boolean)
          .join(", ")}
        onClick={onOpen}
        className="focus-inset flex h-full min-w-0 flex-1 items-center gap-2 pl-3 text-left"
      >
        <span
          className={classNames(
            "w-3 shrink-0 text-center font-mono text-label font-semibold",
            toneTextClasses[tones[status] ?? "neutral"],
          )}
        >
          {status === "?" ? "U" : status}
        </span>
        <span className="min-w-0 truncate">
          {fileNameOf(path)}
          {isRepository && <span className="ml-1.5 text-label text-muted">repository</span>}
          {folder && <span className="ml-1.5 text-label text-faint">{folder}</span>}
        </span>
      </button>
      {added !== null && removed !== null && (
        <span className={classNames("shrink-0 px-1.5 font-mono text-label text-muted", whileUnused)}>
          <span className="text-running">+{added}</span> <span className="text-blocked">-{removed}</span>
        </span>
      )}
      {/* Unused buttons are transparent instead of hidden, because the Tab key skips hidden elements. */}
      <span
        className={classNames(
          "absolute inset-y-0 right-1 flex items-center opacity-0",
          "group-hover:static group-hover:opacity-100 group-has-focus-visible:static group-has-focus-visible:opacity-100",
        )}
      >
        {steps.map(({ label, title, danger, run }) => (
          <Button
            key={label}
            type="button"
            variant="ghost"
            size="sm"
            tabIndex={tabIndex}
            title={title}
            obstacle={locked ? WORKING : null}
            onClick={() => void run({ sessionId, editors }, file)}
            className={classNames("focus-inset min-h-6! px-1.5!", danger && "text-blocked! not-first:ml-2")}
          >
            {label}
          </Button>
        ))}
      </span>
    </div>
  );
}

interface ChangeSectionRowProps {
  sessionId: string;
  editors: EditedTexts;
  row: SectionRow;
  locked: boolean;
  isHeld: boolean;
}

/**
 * The step runs once with the section's whole list, not once for each file. Without a step, the
 * heading has no element marked `data-row`, in line with `isStop` in the change list.
 */
export function ChangeSectionRow({ sessionId, editors, row, locked, isHeld }: ChangeSectionRowProps) {
  const { title, files, step } = row;
  return (
    <div className="flex h-full items-center gap-2 pr-1 pl-3">
      <h4 className="digits min-w-0 flex-1 truncate text-label font-semibold text-muted">
        {`${title} (${files.length})`}
      </h4>
      {step && (
        <Button
          type="button"
          variant="ghost"
          size="sm"
          data-row=""
          tabIndex={isHeld ? 0 : -1}
          title={step.title}
          obstacle={locked ? WORKING : null}
          onClick={() => void step.run({ sessionId, editors }, files)}
          className="focus-inset min-h-6! px-1.5!"
        >
          {step.label}
        </Button>
      )}
    </div>
  );
}
