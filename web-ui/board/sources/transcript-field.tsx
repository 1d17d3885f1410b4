/*
 * Offers one text box that can be filled by typing, by the file chooser or by dropping a file. The
 * text itself belongs to the parent and travels through value and onChange; this component only
 * keeps the file name, the error and whether a file is being read. Chooser and drop end in the
 * same read function, so both treat success and failure alike.
 */
import { useId, useRef, useState } from "react";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { Textarea } from "../../kit/input.js";
import { useFileDrop, useStrayDropGuard } from "../../shell/cards/use-file-drop.js";
import { readTranscript } from "./read-transcript.js";

/**
 * This only filters the browser's file chooser, by extension as well as by MIME type. Dropping a
 * file doesn't use it.
 */
const ACCEPTED =
  ".docx,.txt,.md,text/plain,application/vnd.openxmlformats-officedocument.wordprocessingml.document";

interface TranscriptFieldProps {
  value: string;
  onChange: (text: string) => void;
}

/** A field for a long text that the user pastes or loads from a file. */
export function TranscriptField({ value, onChange }: TranscriptFieldProps) {
  // Set once a file has delivered the text. An edit by hand or the clear button resets it, so that
  // the name doesn't label a text the user has changed.
  const [fileName, setFileName] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [isReading, setReading] = useState(false);
  const id = useId();
  // Links the text box to its message, so that screen readers announce the error together with the
  // field.
  const errorId = `${id}-error`;
  const chooser = useRef<HTMLInputElement>(null);
  // Reads a chosen or dropped file and replaces the whole text with the result. If reading fails,
  // onChange isn't called and the present text survives; just the file name goes and the error
  // appears. No file, as with an empty choice, changes nothing.
  const read = async (file: File | undefined) => {
    if (!file) return;
    setError(null);
    setReading(true);
    try {
      onChange(await readTranscript(file));
      setFileName(file.name);
    } catch (reason) {
      setError(errorSentence(reason));
      setFileName(null);
    }
    // Runs after success and failure alike, because the catch block doesn't leave the function.
    // Otherwise the text box would stay read-only and the upload button disabled.
    setReading(false);
  };
  const drop = useFileDrop(([file]) => void read(file));
  useStrayDropGuard();
  return (
    <div className="flex flex-col gap-1.5">
      <div className="flex min-h-7 flex-wrap items-center gap-x-3 gap-y-1">
        <label htmlFor={id} className="text-label font-medium text-muted">
          Transcript
        </label>
        {fileName && (
          <span className="flex min-w-0 items-center gap-1.5 text-label">
            <Icon name="file" className="text-muted" />
            <span className="truncate" title={fileName}>
              {fileName}
            </span>
            <IconButton
              label="Clear loaded file"
              size="xs"
              onClick={() => {
                onChange("");
                setFileName(null);
                setError(null);
              }}
            >
              <Icon name="close" />
            </IconButton>
          </span>
        )}
        <span className="ml-auto flex items-center gap-3">
          <Button
            type="button"
            variant="ghost"
            size="sm"
            disabled={isReading}
            onClick={() => chooser.current?.click()}
          >
            <Icon name="paperclip" />
            {isReading ? "Reading…" : " Upload .docx / .txt"}
          </Button>
          <span className="digits text-label text-faint">{`${value.length.toLocaleString()} chars`}</span>
        </span>
        <input
          ref={chooser}
          type="file"
          accept={ACCEPTED}
          hidden
          onChange={(event) => {
            // Take the file out before the field is cleared, since clearing also empties its file
            // list.
            const [file] = Array.from(event.target.files ?? []);
            // Clear the field. Otherwise the browser wouldn't report it if the user chose the same file again.
            event.target.value = "";
            void read(file);
          }}
        />
      </div>
      <div {...drop.handlers} className="relative">
        <Textarea
          id={id}
          rows={14}
          value={value}
          readOnly={isReading}
          aria-invalid={error ? true : undefined}
          aria-describedby={error ? errorId : undefined}
          placeholder="Paste the full meeting transcript here — or drop a .docx file anywhere in this box."
          onChange={(event) => {
            onChange(event.target.value);
            setFileName(null);
          }}
          className="block"
        />
        {(drop.isOver || isReading) && (
          <div
            className={classNames(
              "pointer-events-none absolute inset-0 flex items-center justify-center gap-2 rounded-control border-2 border-dashed bg-surface-1/90 font-medium",
              isReading ? "border-hairline-strong text-muted" : "border-accent text-accent",
            )}
          >
            {isReading ? (
              <>
                <span aria-hidden="true" className="text-accent motion-safe:animate-pulse">
                  ●
                </span>
                Reading file…
              </>
            ) : (
              "Drop .docx or .txt to import"
            )}
          </div>
        )}
      </div>
      <Failure id={errorId} className="text-label">
        {error}
      </Failure>
    </div>
  );
}
