/*
 * Shows one time entry as a row and provides the two forms that change an entry's duration or add
 * an entry by hand. Nothing here calls the server: the forms hold the duration in minutes, convert
 * it to milliseconds on submit and hand it to the parent's callbacks. The parent decides whether
 * an entry appears as a row or as an editor, and closes the forms.
 */
import { useState } from "react";
import type { TimeEntry } from "../../../../common/records/focus-session.js";
import { formatElapsed, todayDateString } from "../../../../common/time/clock.js";
import { timeEntryDurationMs, timeEntryLabel } from "../../../../common/time/entries.js";
import { Button } from "../../../kit/button.js";
import { Icon } from "../../../kit/icon.js";
import { IconButton } from "../../../kit/icon-button.js";
import { Input } from "../../../kit/input.js";
import { useTypedText } from "../../../shell/unsent-text.js";
import { DurationFields, minutesOf, msOf } from "./duration-fields.js";

interface TimeEntryRowProps {
  entry: TimeEntry;
  onEdit: () => void;
  onDelete: () => void;
}

/**
 * An entry with a loggedAt shows a mark in place of its buttons, so from here it can be neither
 * edited nor deleted. The buttons of other entries are only made transparent, not removed, so that
 * the keyboard can still reach them, and group-focus-within then shows them.
 */
export function TimeEntryRow({ entry, onEdit, onDelete }: TimeEntryRowProps) {
  // Parts that don't apply are false and drop out before the join, so a manual entry with an
  // override reads as its label, then "manual · edited".
  const label = [
    timeEntryLabel(entry),
    entry.source === "manual" && "manual",
    entry.overrideMs !== null && "edited",
  ];
  return (
    <li className="group flex min-h-9 items-center gap-2 border-b border-hairline pr-1.5 pl-3 last:border-b-0 hover:bg-surface-2">
      <span className="min-w-0 flex-1 truncate">{label.filter(Boolean).join(" · ")}</span>
      <span className="digits font-mono text-label">{formatElapsed(timeEntryDurationMs(entry))}</span>
      {entry.loggedAt ? (
        <span className="text-label text-done">logged ✓</span>
      ) : (
        <span className="flex opacity-0 group-focus-within:opacity-100 group-hover:opacity-100">
          <IconButton label="Edit duration" size="sm" onClick={onEdit}>
            <Icon name="edit" />
          </IconButton>
          <IconButton label="Delete entry" size="sm" onClick={onDelete}>
            <Icon name="trash" />
          </IconButton>
        </span>
      )}
    </li>
  );
}

interface TimeEntryEditorProps {
  entry: TimeEntry;
  pending: boolean;
  onSave: (overrideMs: number) => void;
  onCancel: () => void;
}

export function TimeEntryEditor({ entry, pending, onSave, onCancel }: TimeEntryEditorProps) {
  // The initializer runs only on the first render, so a newer version of the entry doesn't
  // overwrite what the user has changed. The panel gives each editor the entry's id as its key, so
  // another entry starts with its own duration.
  const [minutes, setMinutes] = useState(() => minutesOf(timeEntryDurationMs(entry)));
  return (
    <li className="border-b border-hairline last:border-b-0">
      <form
        className="flex flex-wrap items-center gap-2 p-3"
        onSubmit={(event) => {
          event.preventDefault();
          onSave(msOf(minutes));
        }}
      >
        <span className="w-full truncate">{timeEntryLabel(entry)}</span>
        <DurationFields minutes={minutes} onChange={setMinutes} />
        <span className="ml-auto flex gap-2">
          <Button type="button" variant="ghost" size="sm" disabled={pending} onClick={onCancel}>
            Cancel
          </Button>
          <Button variant="primary" size="sm" disabled={pending || minutes === 0}>
            Save
          </Button>
        </span>
      </form>
    </li>
  );
}

interface ManualTimeEntryFormProps {
  /** The name under which the fields are kept while another panel is open. */
  textKey: string;
  pending: boolean;
  onSave: (date: string, durationMs: number) => void;
  onCancel: () => void;
}

export function ManualTimeEntryForm({ textKey, pending, onSave, onCancel }: ManualTimeEntryFormProps) {
  const [date, setDate] = useTypedText(`${textKey}date`, todayDateString());
  // Kept texts are strings, so the minutes are stored as "90" and become the number 90 again
  // below. The initial "0" keeps Add disabled until a duration is set, as does a date field that
  // the user has cleared.
  const [minutesText, setMinutes] = useTypedText(`${textKey}minutes`, "0");
  const minutes = Number(minutesText);
  return (
    <form
      className="flex flex-wrap items-center gap-2 p-3"
      onSubmit={(event) => {
        event.preventDefault();
        onSave(date, msOf(minutes));
      }}
    >
      <Input
        type="date"
        aria-label="Date"
        value={date}
        onChange={(event) => setDate(event.target.value)}
        className="w-40!"
      />
      <DurationFields minutes={minutes} onChange={(next) => setMinutes(String(next))} />
      <span className="ml-auto flex gap-2">
        <Button type="button" variant="ghost" size="sm" onClick={onCancel}>
          Cancel
        </Button>
        <Button variant="primary" size="sm" disabled={pending || minutes === 0 || date === ""}>
          Add
        </Button>
      </span>
    </form>
  );
}
