/*
 * Shows the dialog that logs a card's time to Teamwork. What the user changes lives in one draft,
 * and each render derives the shown target, times, hint and obstacle from it and from the measured
 * time as it was when the dialog opened. Submitting hands the running request to the caller
 * through `onSubmitted` instead of waiting for it, and drops the draft only once that request
 * succeeds. Skipping and resuming are the other ways out, and both are offered only while
 * `isAfterwards` is false. An AI estimate enters through the same `type` function as the user's
 * own typing.
 */
import { useId, useLayoutEffect, useRef, useState } from "react";
import { teamworkTaskOf } from "../../../common/teamwork-task.js";
import { sessionTimeStart } from "../../../common/time/time-log.js";
import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Input, Textarea } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { Switch } from "../../kit/switch.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { resumeCard, useIsResuming } from "../cards/resume-card.js";
import { pageCache } from "../page-cache.js";
import { HoursAndMinutes } from "./hours-and-minutes.js";
import { logToTeamwork } from "./log-to-teamwork.js";
import { orLoggedAlready } from "./logged-already.js";
import { loggedText } from "./logged-text.js";
import { hoursName, measuredTime } from "./open-hours.js";
import {
  type TeamworkTarget,
  TeamworkTargetFields,
  type TeamworkTargetTexts,
  withMadeTask,
} from "./teamwork-target.js";
import { NOTHING_TYPED, shortDuration, type TypedTime, timeFields } from "./typed-time.js";
import type { TrackerFormProps } from "./types.js";
import type { TimedCard } from "./use-timed-card.js";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
/**
 * In minutes. The buttons appear in this order, and a click replaces the duration rather than
 * adding to it.
 */
const QUICK_MINUTES = [120, 60, 45, 30, 15];
/**
 * In characters. A longer hint, such as the reasoning of an estimate, is cut in the row, but its
 * `title` attribute keeps the full text.
 */
const MAX_HINT = 90;

/**
 * A project "Website" of the company "North" reads "North - Website". Without a company, only the
 * project's name is shown.
 */
const TEXTS: TeamworkTargetTexts = {
  project: ({ name, company }) => (company ? `${company} - ${name}` : name),
  chooseProject: "Select a project...",
  tasklist: "Tasklist",
  task: "Task",
  none: "— None (log to project) —",
  newTask: "+ Create a new task from this card",
};

/**
 * Holds only what the user can change. Day, start, end and minutes are computed from `time`
 * together with the measured time, so they aren't stored here.
 */
interface TeamworkFields {
  place: TeamworkTarget;
  time: TypedTime;
  description: string;
  isBillable: boolean;
  isComplete: boolean;
}

const timeDrafts = new DraftKind<TeamworkFields>("time to Teamwork", { startsSomething: true });

/** Asks for a card's time and logs it to Teamwork, on a task if there is one. */
export function TeamworkLogTimeDialog(props: TrackerFormProps) {
  const { slug, card, session, isAfterwards = false, onSubmitted, onSkipped, onCancel } = props;
  // `useState` calls `Date.now` once, on the first render. A fixed moment keeps the run time and
  // the values derived from the measured time from shifting between renders while the user types.
  const [now] = useState(Date.now);
  // Keeps the value from when the form opened, so that the server notices if another window has logged the time since.
  const [time] = useState(props.time);
  const logged = loggedText(time);
  const [advice, setAdvice] = useState<string | null>(null);
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const isResuming = useIsResuming(card.id);
  const isShown = useIsShown();
  // Until this query has data, the project ID below falls back to null, which is the state in
  // which the form asks for a project.
  const { data: project } = rpc.project.get.useQuery({ slug });

  const taskId = teamworkTaskOf(card);
  /** Whether Teamwork's project managers are told if no time is logged. */
  const isTold = taskId !== undefined && !isAfterwards;
  // Links the button that completes without logging to the sentence about the project managers, so
  // that screen readers announce the consequence. Both uses depend on `isTold`, because the
  // sentence exists only then.
  const tellsId = useId();
  // The name contains `loggedAt`, so hours that follow a logged entry start with a draft of their
  // own. The description falls back to the card's title for an empty text too, not just for a
  // missing one, hence `||` instead of `??`.
  const draft = useDraft(timeDrafts, hoursName(card.id, time), {
    place: { projectId: project?.teamworkProjectId ?? null, tasklistId: null, task: taskId ?? "new" },
    time: NOTHING_TYPED,
    description: session?.timeLogDraft?.description || card.title,
    isBillable: true,
    isComplete: true,
  });
  const { description, isBillable, isComplete } = draft.value;
  // Derived on each render and not written back to the draft. If the draft says "new" for project
  // 3 and `time.task` is task 7 in project 3, the form shows and submits task 7. With another
  // project chosen, it stays "new".
  const teamworkTarget = withMadeTask(draft.value.place, time.task);
  const fields = timeFields(measuredTime(time, now), draft.value.time);
  const { minutes } = fields;
  // Works from the `fields` of this render, so a copy kept from an earlier render would start from
  // outdated times.
  const type = (...typed: Parameters<typeof fields.type>) => draft.change({ time: fields.type(...typed) });
  // The answer to the latest estimate wins over the hint of the time fields, and stays until
  // another answer replaces it. The two fixed texts come last, depending on whether any time was
  // measured.
  const hint = advice ?? fields.hint ?? (time.minutes > 0 ? MEASURED_HINT : OPEN_HINT);
  const startedAt = session ? Date.parse(sessionTimeStart(session)) : now - HOUR_MS;
  const isStopped = isBusy || isResuming;
  // A missing project is named before a problem with the time, so the user sees one obstacle at a
  // time.
  const obstacle = teamworkTarget.projectId === null ? "Choose a project first." : fields.problem;

  const submit = () => {
    const { projectId } = teamworkTarget;
    // `obstacle` covers a missing project already, but the explicit null check is what lets
    // TypeScript treat `projectId` as a number in the call below.
    if (projectId === null || obstacle || isStopped) return;
    // `loggedAt` is the value from when the form opened, not a fresh one. Reading it again here
    // would hide that another window has logged the time meanwhile.
    const work = logToTeamwork({
      ...teamworkTarget,
      projectId,
      newTask: { title: card.title, description: card.prompt },
      card: { slug, cardId: card.id },
      minutes,
      description,
      date: fields.day,
      startTime: fields.startTime,
      isBillable,
      markTaskComplete: isComplete,
      loggedAt: time.loggedAt,
    }).catch(orLoggedAlready(slug, card.id));
    // Runs only if `work` succeeds. After a failure the draft remains, so the user's input is
    // still there for another attempt.
    const report = () => {
      draft.discard();
      return pageCache.marrowby.ticketSyncNotices.invalidate({ slug });
    };
    // The empty catch only keeps this side chain from raising an unhandled rejection. The caller
    // receives `work` itself and still sees its failure.
    void work.then(report).catch(() => {});
    onSubmitted({ markTwComplete: isComplete, work });
  };
  const skip = async () => {
    // Disables the buttons while the comment is being posted, so that a second click can't post it
    // twice.
    setBusy(true);
    if (taskId) await reportNotLogged(taskId, card.title);
    onSkipped();
  };
  const resume = async () => {
    setFailure(null);
    const isResumed = await resumeCard(slug, card.id);
    // The dialog may have gone while the call was running. Then neither `onCancel` nor the failure
    // text has a place any more.
    if (!isShown()) return;
    if (isResumed) onCancel();
    else setFailure("Failed to resume session");
  };
  return (
    <Modal
      open
      size="lg"
      title="Log time"
      isBusy={isStopped}
      onClose={onCancel}
      footer={
        <div className="flex flex-1 flex-wrap items-center justify-end gap-2">
          {isTold && (
            <p id={tellsId} className="w-full text-label text-faint">
              Complete without logging tells the project managers on the Teamwork task.
            </p>
          )}
          {draft.isChanged && (
            <span className="flex w-full items-center gap-2">
              <UnsavedMark draft={draft} />
            </span>
          )}
          {!isAfterwards && (
            <>
              <Button
                type="button"
                variant="ghost"
                size="sm"
                className="mr-auto"
                title="Reopen this session — use this if you clicked Complete by mistake"
                disabled={isStopped}
                onClick={() => void resume()}
              >
                Resume session
              </Button>
              <Button
                type="button"
                variant="ghost"
                size="sm"
                aria-describedby={isTold ? tellsId : undefined}
                disabled={isStopped}
                onClick={() => void skip()}
              >
                Complete without logging
              </Button>
            </>
          )}
          <Button type="button" variant="ghost" size="sm" disabled={isStopped} onClick={onCancel}>
            Cancel
          </Button>
          <Button
            form="log-time-teamwork"
            variant="primary"
            size="sm"
            obstacle={obstacle}
            disabled={isStopped}
          >
            {isBusy ? "Logging..." : "Log time"}
          </Button>
        </div>
      }
    >
      <form
        id="log-time-teamwork"
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          // Without this, the browser would submit the form itself and reload the page.
          event.preventDefault();
          submit();
        }}
      >
        {logged && <p className="text-muted">{logged}</p>}
        {session && <RunTime minutes={Math.floor((now - startedAt) / MINUTE_MS)} />}
        <div className="grid gap-4 sm:grid-cols-2">
          <Field label="Date *">
            <Input type="date" value={fields.date} onChange={({ target }) => type("date", target.value)} />
          </Field>
          <TeamworkTargetFields
            value={teamworkTarget}
            onChange={(next) => draft.change({ place: next })}
            openTask="new"
            texts={TEXTS}
          />
        </div>
        {teamworkTarget.projectId !== null && (
          <p className="text-muted">{summaryOf(teamworkTarget.task, card.title)}</p>
        )}
        <div className="grid grid-cols-2 gap-4 sm:grid-cols-4">
          <Field label="Start">
            <Input
              type="time"
              value={fields.startTime}
              onChange={({ target }) => type("start", target.value)}
            />
          </Field>
          <Field label="End">
            <Input type="time" value={fields.endTime} onChange={({ target }) => type("end", target.value)} />
          </Field>
          <HoursAndMinutes minutes={minutes} onChange={(next) => type("minutes", next)} mark=" *" />
        </div>
        <div className="flex flex-wrap items-center gap-2">
          {QUICK_MINUTES.map((quick) => (
            <Button key={quick} type="button" size="sm" onClick={() => type("minutes", quick)}>
              {shortDuration(quick)}
            </Button>
          ))}
          <SuggestButton
            card={card}
            claudeMinutes={session ? Math.max(0, Math.floor((now - startedAt) / MINUTE_MS)) : 0}
            onSuggest={({ minutes: suggested, hint: reason }) => {
              // A failed estimate brings a hint but no minutes, so the time stays as it is. The
              // comparison with undefined lets an estimate of 0 through.
              setAdvice(reason);
              if (suggested !== undefined) type("minutes", suggested);
            }}
          />
          <span className="text-label text-faint" title={hint}>
            {hint.slice(0, MAX_HINT)}
          </span>
        </div>
        <Field label="Description">
          <Textarea
            rows={3}
            value={description}
            onChange={({ target }) => draft.change({ description: target.value })}
          />
        </Field>
        <Switch
          label="Mark as billable"
          checked={isBillable}
          onChange={(next) => draft.change({ isBillable: next })}
        />
        <Switch
          label="Mark Teamwork task complete + move to Done"
          checked={isComplete}
          onChange={(next) => draft.change({ isComplete: next })}
        />
        <Failure>{failure}</Failure>
      </form>
    </Modal>
  );
}

const MEASURED_HINT = "From this session's timer, rounded up to 5 minutes. Lower it for breaks.";
const OPEN_HINT = "Enter hours/minutes, or use Suggest to ask Claude.";

/**
 * Swallows a failed post, so that `skip` goes on to `onSkipped` even when Teamwork can't be
 * reached.
 */
async function reportNotLogged(ticketId: number, title: string): Promise<void> {
  const what = `Card "${title}" was marked done from Plenara without a time entry.`;
  const body = `@project-managers Time was NOT logged for this completed task. ${what}`;
  await server.teamwork.postTaskComment.mutate({ ticketId, body, notify: true }).catch(() => undefined);
}

/**
 * Expects the target after `withMadeTask`, so that a task made by an earlier attempt is announced
 * as existing. Once "none" and "new" are ruled out, `task` is a number.
 */
function summaryOf(task: TeamworkTarget["task"], title: string): string {
  if (task === "none") return "Logging directly to the project — no task will be created.";
  if (task !== "new") return `Logging against existing task #${task}.`;
  return `A new Teamwork task will be created from "${title}" and time logged on it.`;
}

function RunTime({ minutes }: { minutes: number }) {
  // A session that began 59 seconds before the form opened gives 0 minutes, and a start later than
  // `now` gives a negative number. Neither is worth a line.
  if (minutes <= 0) return null;
  return (
    <p className="flex items-center gap-2 text-muted">
      {`Claude ran for ${minutes}m`}
      <span className="digits rounded-pill bg-surface-2 px-2 text-label">{shortDuration(minutes)}</span>
    </p>
  );
}

interface SuggestButtonProps {
  card: TimedCard;
  /**
   * Is 0 if the card has no session.
   */
  claudeMinutes: number;
  onSuggest: (advice: { minutes?: number; hint: string }) => void;
}

function SuggestButton({ card, claudeMinutes, onSuggest }: SuggestButtonProps) {
  const [isAsking, setAsking] = useState(false);
  // Always call the latest `onSuggest`. The one from when the user asked Claude would revert what they have typed
  // since.
  const suggest = useRef(onSuggest);
  // Has no dependency list, so it runs after every render of this button and before the browser
  // paints.
  useLayoutEffect(() => {
    suggest.current = onSuggest;
  });
  const ask = async () => {
    setAsking(true);
    const { title, prompt } = card;
    try {
      const answer = await server.teamwork.estimateHumanTime.mutate(
        { title, prompt, claudeMinutes },
        longCall,
      );
      const { hours, minutes, reasoning } = answer;
      // An answer of 1 hour and 30 minutes becomes 90. An empty reasoning is replaced by the
      // estimate in words.
      suggest.current({
        minutes: hours * 60 + minutes,
        hint: reasoning || `AI estimate: ${hours}h ${minutes}m`,
      });
    } catch {
      suggest.current({ hint: "AI estimate failed; enter time manually." });
    }
    // Reached after success and failure alike, because the catch above doesn't throw again.
    setAsking(false);
  };
  return (
    <Button
      type="button"
      size="sm"
      disabled={isAsking}
      title="Ask Claude to estimate the human-equivalent time from the task title, prompt, and the session runtime."
      onClick={() => void ask()}
    >
      {isAsking ? "Asking Claude…" : "Suggest with AI"}
    </Button>
  );
}
