/*
 * Shows the form that logs a session's unlogged time in Teamwork, one month per submit.
 * offeredTime works out what can be logged, the draft holds what the user chose or typed, and
 * timeFields combines the two into the values shown and sent. After a submit the session is read
 * again: if later months remain, the dialog stays open with the next offer, otherwise the draft is
 * discarded and the dialog closes. An error also leads to a new offer, unless it says that the
 * time was logged after all.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import type { FocusCardLink, FocusSession } from "../../../../common/records/focus-session.js";
import { splitMinutes } from "../../../../common/time/clock.js";
import { TIME_CHANGED, TIME_LOGGED } from "../../../../common/time/time-log.js";
import { Button } from "../../../kit/button.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Failure } from "../../../kit/failure.js";
import { Field } from "../../../kit/field.js";
import { DraftKind } from "../../../kit/forms/drafts.js";
import { UnsavedMark } from "../../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { Input, Textarea } from "../../../kit/input.js";
import { Modal } from "../../../kit/modal.js";
import { refusalCause } from "../../../kit/refusal-cause.js";
import { largeAnswer, rpc, server } from "../../../kit/rpc.js";
import { Switch } from "../../../kit/switch.js";
import { showToast } from "../../../kit/toast-store.js";
import { pageCache } from "../../../shell/page-cache.js";
import { HoursAndMinutes } from "../../../shell/time/hours-and-minutes.js";
import { logToTeamwork } from "../../../shell/time/log-to-teamwork.js";
import {
  type TeamworkTarget,
  TeamworkTargetFields,
  type TeamworkTargetTexts,
  withMadeTask,
} from "../../../shell/time/teamwork-target.js";
import { NOTHING_TYPED, type TypedTime, timeFields } from "../../../shell/time/typed-time.js";
import { offeredTime } from "./offered-time.js";

export interface FocusTeamworkLogDialogProps {
  /** The session as it was when the dialog opened. Its unlogged time is offered month by month. */
  session: FocusSession;
  /** The card that the time belongs to, even if the session no longer tracks it. */
  cardContext?: FocusCardLink;
  /**
   * Shows the switch for completing the task once a task is chosen, and lets a submit complete it.
   */
  fromCompletion?: boolean;
  onClose: () => void;
}

const MAX_TITLE = 255;

interface LogFields {
  place: TeamworkTarget;
  time: TypedTime;
  description: string;
  isBillable: boolean;
  isComplete: boolean;
}

const logDrafts = new DraftKind<LogFields>("time of Focus to Teamwork", { startsSomething: true });
const NO_TARGET: TeamworkTarget = { projectId: null, tasklistId: null, task: "none" };

const TEXTS: TeamworkTargetTexts = {
  project: ({ name, company }) => (company ? `${company} — ${name}` : name),
  chooseProject: "Select a project…",
  tasklist: "Tasklist (optional)",
  task: "Task (optional)",
  none: "— None —",
  newTask: "+ Create a new task",
};

const monthName = (time: number) => new Date(time).toLocaleDateString(undefined, { month: "long" });

/** Logs a session's time in Teamwork, with one entry per month. */
export function FocusTeamworkLogDialog(props: FocusTeamworkLogDialogProps) {
  const { session, cardContext, fromCompletion = false, onClose } = props;
  // Kept in state, so a new session prop doesn't change the offer under the user. It changes only
  // through refreshOffer.
  const [offered, setOffered] = useState(() => offeredTime(session));
  // The sentence shown in the form when the server refused because the time had changed.
  const [change, setChange] = useState<string | null>(null);
  // The draft is stored under the session's id. These are the values it starts from when nothing
  // has been changed.
  const draft = useDraft(logDrafts, session.id, {
    place: NO_TARGET,
    time: NOTHING_TYPED,
    description: session.name,
    isBillable: true,
    isComplete: true,
  });
  const { description, isBillable, isComplete } = draft.value;
  // Starts from the session's own task and is replaced by refreshOffer, so a task that was created
  // during a failed submit can still reach the target.
  const [task, setTask] = useState(session.timeTask);
  const teamworkTarget = withMadeTask(draft.value.place, task);
  const fields = timeFields(offered, draft.value.time);
  const type = (...typed: Parameters<typeof fields.type>) => draft.change({ time: fields.type(...typed) });
  const [isBusy, setBusy] = useState(false);
  const cardInput = cardContext && { slug: cardContext.projectSlug, cardId: cardContext.cardId };
  // Without a card the skip token keeps the query from running, and the title falls back to the
  // session's name.
  const { data: card } = rpc.board.getCard.useQuery(cardInput ?? skipToken);
  const { projectId } = teamworkTarget;
  // The first reason wins: nothing left to log, then no project, then a problem in the time
  // fields. A falsy result means that the form can be submitted.
  const obstacle =
    (offered.unlogged.ms === 0 && "All time has been logged.") ||
    (projectId === null ? "Choose a project first." : fields.problem);

  /**
   * Reads the unlogged time again. Also needed after an error, because some of the time may have been logged elsewhere,
   * or the task may have been created.
   */
  const refreshOffer = async () => {
    const { session: now } = await server.focus.get.query({ sessionId: session.id }, largeAnswer);
    // If the session no longer exists, the last offer stays as it is.
    if (!now) return;
    setOffered(offeredTime(now));
    setTask(now.timeTask);
  };

  const submit = async () => {
    // The form's submit event can arrive without a click on the button, so the same conditions are
    // checked here. The null check also narrows projectId for the call below.
    if (obstacle || projectId === null || isBusy) return;
    setBusy(true);
    setChange(null);
    // An empty title or name falls through to the next choice, and the result is cut to 255
    // characters.
    const title = (card?.title || session.name || "Focus session").slice(0, MAX_TITLE);
    // Taken from the offer that the user saw and sent along, so the request names exactly the
    // entries and the amount of time it covers.
    const { entryIds, ms } = offered.unlogged;
    // Stays undefined when the call throws, even if the time was logged. The next month then keeps
    // the task that was already chosen.
    let loggedOn: number | undefined;
    try {
      loggedOn = await logToTeamwork({
        ...teamworkTarget,
        projectId,
        newTask: { title, description },
        card: cardInput,
        minutes: fields.minutes,
        description,
        date: fields.day,
        startTime: fields.startTime,
        isBillable,
        markTaskComplete: fromCompletion && isComplete && !offered.hasMore,
        focusTime: { sessionId: session.id, entryIds: [...entryIds], ms },
      });
      const { hours, minutes } = splitMinutes(fields.minutes);
      showToast(`Logged ${hours}h ${minutes}m to Teamwork`, "success");
    } catch (error) {
      // A TIME_LOGGED refusal means that the time did get logged. It skips this branch and
      // continues as a success with a warning that stays, because offering the same time again
      // could log it twice.
      if (!refusalCause(error, TIME_LOGGED)) {
        // A failed refresh is ignored here, so that the original error is the one reported.
        await refreshOffer().catch(() => undefined);
        // Changed time is explained inside the form, next to the new offer that needs another
        // look. Other errors appear as a toast.
        if (refusalCause(error, TIME_CHANGED)) setChange(errorSentence(error));
        else showToast(errorSentence(error, "Failed to log time"), "error");
        setBusy(false);
        return;
      }
      showToast(errorSentence(error), "warn", { sticky: true });
    }
    void pageCache.focus.get.invalidate({ sessionId: session.id });
    void pageCache.focus.list.invalidate();
    // This is still the offer that was just logged, so hasMore tells whether later months remain.
    // The typed time is cleared because it belonged to the logged month, while description and
    // billable stay.
    if (offered.hasMore) {
      // If a task was created for the first month, also use it for the later months.
      draft.change({
        time: NOTHING_TYPED,
        place: { ...teamworkTarget, task: loggedOn ?? teamworkTarget.task },
      });
      // If the next month can't be read, the dialog closes, since the offer on screen has already
      // been logged.
      await refreshOffer().catch(onClose);
      return setBusy(false);
    }
    // Reached only when no month remains. Cancel and the errors above leave the draft in place.
    draft.discard();
    onClose();
  };
  return (
    <Modal
      open
      title="Log time to Teamwork"
      isBusy={isBusy}
      onClose={onClose}
      footer={
        <>
          <UnsavedMark draft={draft} />
          <Button type="button" variant="ghost" size="sm" disabled={isBusy} onClick={onClose}>
            Cancel
          </Button>
          <Button form="log-focus-time" variant="primary" size="sm" obstacle={obstacle} disabled={isBusy}>
            {isBusy ? "Logging…" : "Log time"}
          </Button>
        </>
      }
    >
      <form
        id="log-focus-time"
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          // Stops the browser's own form submit, which would load a page. The button in the footer
          // is outside this form and reaches it through the form's id.
          event.preventDefault();
          void submit();
        }}
      >
        <Failure>{change}</Failure>
        <TeamworkTargetFields
          value={teamworkTarget}
          onChange={(next) => draft.change({ place: next })}
          openTask="none"
          texts={TEXTS}
        />
        <div className="grid grid-cols-2 gap-4">
          <Field label="Date">
            <Input type="date" value={fields.date} onChange={({ target }) => type("date", target.value)} />
          </Field>
          <Field label="Start">
            <Input
              type="time"
              value={fields.startTime}
              onChange={({ target }) => type("start", target.value)}
            />
          </Field>
          <HoursAndMinutes
            minutes={fields.minutes}
            hint={fields.hint ?? undefined}
            onChange={(next) => type("minutes", next)}
          />
        </div>
        {offered.hasMore && (
          <p className="text-label text-muted">
            {`Only the hours of ${monthName(offered.startedAt)}. Later months follow.`}
          </p>
        )}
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
        {fromCompletion && teamworkTarget.task !== "none" && (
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
