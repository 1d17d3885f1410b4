/*
 * Shows a session's time entries and lets the user edit, delete and add them, pause the timer and
 * open the dialog that logs time to Teamwork. The session comes in as a prop and isn't copied into
 * state: the calls that change entries or the timer pass their result to keepSession. Which entry
 * is being edited is local state, whereas the open form for a new entry is remembered outside the
 * component. The parts that count along with the clock are separate components with their own
 * ticking time, so a tick doesn't render the list again.
 */
import { useEffect, useState } from "react";
import type { FocusSession } from "../../../../common/records/focus-session.js";
import { formatElapsed, localMoment } from "../../../../common/time/clock.js";
import {
  entriesTotalMs,
  runSpanSince,
  timeEntryDurationMs,
  unloggedTime,
} from "../../../../common/time/entries.js";
import { Button } from "../../../kit/button.js";
import { classNames } from "../../../kit/class-names.js";
import { confirmDialog } from "../../../kit/dialog-queue.js";
import { Icon } from "../../../kit/icon.js";
import { rpc } from "../../../kit/rpc.js";
import { TextWithSettingsPaths } from "../../../kit/text-with-settings-paths.js";
import { useAction } from "../../../kit/use-action.js";
import { KeptState, useKeptState } from "../../../shell/kept-state.js";
import { dropUnsentTexts, hasUnsentText } from "../../../shell/unsent-text.js";
import { keepSession } from "../../session/session-cache.js";
import { FocusTeamworkLogDialog } from "./focus-teamwork-log-dialog.js";
import { ManualTimeEntryForm, TimeEntryEditor, TimeEntryRow } from "./time-entry-row.js";

const TICK_MS = 1_000;
/** The start time of work that the user adds by hand. */
const NOON = "12:00";

/** The open forms by session, so that a form is still open after the user has viewed another panel. */
const openForms = new KeptState<Record<string, boolean | undefined>>({});

interface TimerPanelProps {
  session: FocusSession;
  running: boolean;
}

export function TimerPanel({ session, running }: TimerPanelProps) {
  const { id: sessionId, timeEntries, activeTimeEntryId, cardLink } = session;
  // At most one entry has an editor. After a save, the update below clears this only if it still
  // holds the saved entry's id. If the user has opened entry B while the save of entry A was
  // running, B's editor stays open.
  const [editedId, setEditedId] = useState<string | null>(null);
  const [isLogging, setLogging] = useState(false);
  // The session's id is part of the key, so each session keeps its own half-filled form. The form
  // adds "date" or "minutes" to the end, and this shared beginning is what hasUnsentText and
  // dropUnsentTexts get.
  const textKey = `focus ${sessionId} time `;
  // After a reload, a form with unsaved values opens by itself.
  const isAdding = useKeptState(openForms, (all) => all[sessionId]) ?? hasUnsentText(textKey);
  const closeForm = () => {
    // Store false instead of removing the value. With undefined, isAdding would fall back to
    // hasUnsentText, whereas false closes the form whatever texts are kept.
    openForms.change({ [sessionId]: false });
    dropUnsentTexts(textKey);
  };
  const update = useAction(rpc.focus.updateTimeEntry, { onDone: keepSession });
  const remove = useAction(rpc.focus.deleteTimeEntry, { onDone: keepSession });
  const add = useAction(rpc.focus.addTimeEntry, {
    onDone: (saved) => {
      keepSession(saved);
      // Close the form, otherwise the user could add the same entry a second time.
      closeForm();
    },
  });
  const { data: teamwork } = rpc.teamwork.isConfigured.useQuery();
  const unloggedMs = unloggedTime(timeEntries, activeTimeEntryId).ms;
  // With no active entry the id is null, which equals no entry's id, so this is false. Together
  // with unloggedMs it decides about the log button: at 0 ms without a running entry the button is
  // disabled, and at 0 ms with one it gets an obstacle that asks for a pause.
  const isRunning = timeEntries.some(({ id }) => id === activeTimeEntryId);
  // The active entry is left out, so it can't be edited or deleted here. The rest is sorted by
  // start, newest first: for a start in January and b in February, the result is 1 - 0 = 1, which
  // puts b first. The filter returns a new array, so sorting in place doesn't touch the session's
  // own array.
  const listed = timeEntries
    .filter(({ id }) => id !== activeTimeEntryId)
    .sort((a, b) => Number(a.start < b.start) - Number(a.start > b.start));

  const deleteEntry = async (entry: (typeof listed)[number]) => {
    const duration = formatElapsed(timeEntryDurationMs(entry));
    const isSure = await confirmDialog(`Delete this ${duration} entry? This can't be undone.`, {
      title: "Delete time entry?",
      confirmLabel: "Delete",
      danger: true,
    });
    // The id comes from the row that was pressed, so new data that arrives while the dialog is
    // open can't redirect the deletion to another entry.
    if (isSure) remove.run({ sessionId, entryId: entry.id });
  };
  return (
    <>
      {running && session.lastSpawnedAt && <RunningClock session={session} />}
      <div className="min-h-0 flex-1 overflow-y-auto">
        <ul>
          {listed.map((entry) =>
            entry.id === editedId ? (
              <TimeEntryEditor
                key={entry.id}
                entry={entry}
                pending={update.isBusy}
                onCancel={() => setEditedId(null)}
                onSave={(overrideMs) =>
                  update.run({ sessionId, entryId: entry.id, overrideMs }, () =>
                    setEditedId((now) => (now === entry.id ? null : now)),
                  )
                }
              />
            ) : (
              <TimeEntryRow
                key={entry.id}
                entry={entry}
                onEdit={() => setEditedId(entry.id)}
                onDelete={() => void deleteEntry(entry)}
              />
            ),
          )}
        </ul>
        {isAdding ? (
          <ManualTimeEntryForm
            textKey={textKey}
            pending={add.isBusy}
            onCancel={closeForm}
            onSave={(date, durationMs) =>
              add.run({ sessionId, date, startedAt: localMoment(date, NOON), durationMs })
            }
          />
        ) : (
          <button
            type="button"
            onClick={() => openForms.change({ [sessionId]: true })}
            className="m-3 h-8.5 w-[calc(100%-1.5rem)] rounded-control border border-dashed border-hairline-strong text-muted hover:text-ink"
          >
            + Add manual entry
          </button>
        )}
      </div>
      <footer className="flex shrink-0 flex-col gap-2 border-t border-hairline p-3">
        <SummaryRow label="Unlogged" value={formatElapsed(unloggedMs)} />
        <Lifetime session={session} running={running} />
        {teamwork?.configured ? (
          <Button
            type="button"
            disabled={unloggedMs === 0 && !isRunning}
            obstacle={unloggedMs === 0 && isRunning ? "Pause the timer to log what it has counted." : null}
            onClick={() => setLogging(true)}
          >
            Log to Teamwork
          </Button>
        ) : (
          <p className="text-muted">
            <TextWithSettingsPaths>
              Connect Teamwork in Settings → Connections → Integrations to log time.
            </TextWithSettingsPaths>
          </p>
        )}
      </footer>
      {isLogging && (
        <FocusTeamworkLogDialog session={session} cardContext={cardLink} onClose={() => setLogging(false)} />
      )}
    </>
  );
}

/** Returns the current time. While the agent is running, the component that uses this renders again every second. */
function useNow(running: boolean): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!running) return;
    // Take the time at once, because the stored one can be old: while the agent wasn't running
    // nothing updated it, and the first tick comes only after a second.
    setNow(Date.now());
    const timer = setInterval(() => setNow(Date.now()), TICK_MS);
    return () => clearInterval(timer);
  }, [running]);
  return now;
}

function RunningClock({ session }: { session: FocusSession }) {
  const { id: sessionId, timeEntries, activeTimeEntryId, lastSpawnedAt, timerPaused } = session;
  // Passes true, because the panel renders this component only while the agent runs. The ticks go
  // on during a pause, since the total includes paused time.
  const now = useNow(true);
  const pause = useAction(rpc.focus.pauseTimer, { onDone: keepSession });
  const resume = useAction(rpc.focus.resumeTimer, { onDone: keepSession });
  const span = runSpanSince(timeEntries, activeTimeEntryId, lastSpawnedAt, now);
  // This return has to stay below the hooks, because React needs the same hooks in the same order
  // on each render.
  if (!span) return null;
  const press = timerPaused ? resume : pause;
  return (
    <div className="flex shrink-0 items-center gap-4 border-b border-hairline p-3">
      <Button
        type="button"
        size="sm"
        title={timerPaused ? "Start the timer again" : "Pause the timer while you are away"}
        disabled={pause.isBusy || resume.isBusy}
        onClick={() => press.run({ sessionId })}
      >
        <Icon name={timerPaused ? "play" : "pause"} />
        {timerPaused ? "Play" : "Pause"}
      </Button>
      <Readout
        label="Total"
        title="Clock time since Claude started, paused time included"
        value={formatElapsed(span.totalMs)}
      />
      <Readout
        label={timerPaused ? "Worked · paused" : "Worked"}
        title="Time that goes into time entries, without pauses and longer breaks"
        value={formatElapsed(span.workedMs)}
        isPaused={timerPaused}
      />
    </div>
  );
}

interface ReadoutProps {
  label: string;
  title: string;
  value: string;
  isPaused?: boolean;
}

function Readout({ label, title, value, isPaused }: ReadoutProps) {
  return (
    <span title={title} className={classNames("flex flex-col", isPaused && "text-warn")}>
      <span className={classNames("text-label", !isPaused && "text-muted")}>{label}</span>
      <span className="digits font-mono font-semibold">{value}</span>
    </span>
  );
}

function Lifetime({ session, running }: TimerPanelProps) {
  // Ticks only while the agent runs. Afterwards, the last time read stays in use.
  const now = useNow(running);
  const total = entriesTotalMs(session.timeEntries, session.activeTimeEntryId, now);
  return <SummaryRow label="Lifetime" value={formatElapsed(total)} />;
}

function SummaryRow({ label, value }: { label: string; value: string }) {
  return (
    <p className="flex items-baseline justify-between gap-4 rounded-control border border-hairline px-2.5 py-1.5">
      <span className="text-muted">{label}</span>
      <span className="digits font-mono">{value}</span>
    </p>
  );
}
