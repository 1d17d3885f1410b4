import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import type { FocusCardLink, FocusSession } from "../../../../common/records/focus-session.js";
import { splitMinutes } from "../../../../common/time/clock.js";
import { Button } from "../../../kit/button.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Failure } from "../../../kit/failure.js";
import { Field } from "../../../kit/field.js";
import { DraftKind } from "../../../kit/forms/drafts.js";
import { UnsavedMark } from "../../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { Input, Textarea } from "../../../kit/input.js";
import { Modal } from "../../../kit/modal.js";
import { rpc, server } from "../../../kit/rpc.js";
import { Switch } from "../../../kit/switch.js";
import { showToast } from "../../../kit/toast-store.js";
import { pageCache } from "../../../shell/page-cache.js";
import { HoursAndMinutes } from "../../../shell/time/hours-and-minutes.js";
import { logToTeamwork } from "../../../shell/time/log-to-teamwork.js";
import {
  type TeamworkPlace,
  TeamworkPlaceFields,
  type TeamworkPlaceTexts,
} from "../../../shell/time/teamwork-place.js";
import { changedOffer, changeText, logInTurn, type OfferedTime, offeredTime } from "./offered-time.js";

export interface FocusTeamworkLogDialogProps {
  /** As it was when the dialog opened: all its time that is not logged yet is offered. */
  session: FocusSession;
  /** The card that the time belongs to, also when the session tracks it no longer. */
  cardContext?: FocusCardLink;
  fromCompletion?: boolean;
  /** Gets true when the time could not be logged, so that nobody throws it away. */
  onClose: (hasFailed?: boolean) => void;
}

const MAX_TITLE = 255;

interface LoggedHours {
  /** The ids of those that it is about. */
  entries: string;
  date: string;
  startTime: string;
  minutes: number;
}

const hoursOf = ({ unlogged, date, time, minutes }: OfferedTime): LoggedHours => ({
  entries: unlogged.entryIds.join(" "),
  date,
  startTime: time,
  minutes,
});

interface LogFields {
  place: TeamworkPlace;
  hours: LoggedHours;
  description: string;
  isBillable: boolean;
  isComplete: boolean;
}

const logDrafts = new DraftKind<LogFields>("focus-teamwork-log");
const NO_PLACE: TeamworkPlace = { projectId: null, tasklistId: null, task: "none" };

const TEXTS: TeamworkPlaceTexts = {
  project: ({ name, company }) => (company ? `${company} — ${name}` : name),
  chooseProject: "Select a project…",
  tasklist: "Tasklist (optional)",
  task: "Task (optional)",
  none: "— None —",
  newTask: "+ Create a new task",
};

/** Writes a session's time to Teamwork, as one entry. */
export function FocusTeamworkLogDialog(props: FocusTeamworkLogDialogProps) {
  const { session, cardContext, fromCompletion = false, onClose } = props;
  const [offered, setOffered] = useState(() => offeredTime(session));
  const [change, setChange] = useState<string | null>(null);
  const offeredHours = hoursOf(offered);
  const draft = useDraft(logDrafts, session.id, {
    place: NO_PLACE,
    hours: offeredHours,
    description: session.name,
    isBillable: true,
    isComplete: true,
  });
  const { place, description, isBillable, isComplete } = draft.value;
  // What was typed for other hours must not be billed for these.
  const hours = draft.value.hours.entries === offeredHours.entries ? draft.value.hours : offeredHours;
  const { date, startTime, minutes } = hours;
  const changeHours = (part: Partial<LoggedHours>) => draft.change({ hours: { ...hours, ...part } });
  const [isBusy, setBusy] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  const cardInput = cardContext && { slug: cardContext.projectSlug, cardId: cardContext.cardId };
  const { data: card } = rpc.board.getCard.useQuery(cardInput ?? skipToken);
  const { projectId } = place;
  const canLog = !isBusy && projectId !== null && minutes > 0 && offered.unlogged.ms > 0;

  const offerAnew = (now: OfferedTime) => {
    setOffered(now);
    setChange(changeText(now));
    // What the user chose themselves stays.
    const chosen = {
      ...(date !== offered.date && { date }),
      ...(startTime !== offered.time && { startTime }),
    };
    if (Object.keys(chosen).length > 0) draft.change({ hours: { ...hoursOf(now), ...chosen } });
    else draft.discard(["hours"]);
  };

  const submit = async () => {
    if (!canLog) return;
    setBusy(true);
    setChange(null);
    await logInTurn(session.id, () => log(projectId));
    setBusy(false);
  };

  const log = async (projectId: number) => {
    try {
      const change = await changedOffer(session.id, offered);
      if (change) {
        offerAnew(change);
        setFailed(change.unlogged.ms > 0);
        return;
      }
      const title = (card?.title || session.name || "Focus session").slice(0, MAX_TITLE);
      const entry = {
        ...place,
        projectId,
        newTask: { title, description },
        card: cardInput,
        minutes,
        description,
        date: date.trim() || offered.date,
        startTime,
        isBillable,
        markTaskComplete: fromCompletion && isComplete,
        marksCard: false,
        focusTime: { sessionId: session.id, entryIds: [...offered.unlogged.entryIds] },
      };
      // Should the entry be refused, the next try goes to the same task.
      await logToTeamwork(entry, (task) => draft.change({ place: { ...place, task } }));
    } catch (error) {
      showToast(errorSentence(error, "Failed to log time"), "error");
      setFailed(true);
      return;
    }
    draft.discard();
    await markLogged(session.id, offered.unlogged.entryIds, minutes);
    onClose();
  };
  return (
    <Modal
      open
      title="Log time to Teamwork"
      isBusy={isBusy}
      onClose={() => onClose(hasFailed)}
      footer={
        <>
          <UnsavedMark draft={draft} />
          <Button
            type="button"
            variant="ghost"
            size="sm"
            disabled={isBusy}
            onClick={() => onClose(hasFailed)}
          >
            Cancel
          </Button>
          <Button form="log-focus-time" variant="primary" size="sm" disabled={!canLog}>
            {isBusy ? "Logging…" : "Log time"}
          </Button>
        </>
      }
    >
      <form
        id="log-focus-time"
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          event.preventDefault();
          void submit();
        }}
      >
        <Failure>{change}</Failure>
        <TeamworkPlaceFields
          value={place}
          onChange={(next) => draft.change({ place: next })}
          openTask="none"
          texts={TEXTS}
        />
        <div className="grid grid-cols-2 gap-4">
          <Field label="Date">
            <Input type="date" value={date} onChange={({ target }) => changeHours({ date: target.value })} />
          </Field>
          <Field label="Start">
            <Input
              type="time"
              value={startTime}
              onChange={({ target }) => changeHours({ startTime: target.value })}
            />
          </Field>
          <HoursAndMinutes minutes={minutes} onChange={(next) => changeHours({ minutes: next })} />
        </div>
        <Field label="Description">
          <Textarea
            rows={3}
            value={description}
            onChange={({ target }) => draft.change({ description: target.value })}
          />
        </Field>
        <Switch
          label="Billable"
          checked={isBillable}
          onChange={(next) => draft.change({ isBillable: next })}
        />
        {fromCompletion && place.task !== "none" && (
          <Switch
            label="Mark Teamwork task complete"
            checked={isComplete}
            onChange={(next) => draft.change({ isComplete: next })}
          />
        )}
      </form>
    </Modal>
  );
}

/** The time is logged by now, so a failure here must not make anybody log it again. */
async function markLogged(sessionId: string, entryIds: readonly string[], logged: number): Promise<void> {
  try {
    await server.focus.markEntriesLogged.mutate({ sessionId, entryIds: [...entryIds] });
    const { hours, minutes } = splitMinutes(logged);
    showToast(`Logged ${hours}h ${minutes}m to Teamwork`, "success");
  } catch {
    const advice = "don't log this time again.";
    showToast(`Time was logged to Teamwork, but marking the entries failed — ${advice}`, "error");
  }
  void pageCache.focus.get.invalidate({ sessionId });
  void pageCache.focus.list.invalidate();
}
