import { useState } from "react";
import { teamworkTaskOf } from "../../../common/teamwork-task.js";
import { localDateString, localTimeString, splitMinutes } from "../../../common/time/clock.js";
import { sessionTimeStart } from "../../../common/time/time-log.js";
import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { Input, Textarea } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { Switch } from "../../kit/switch.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { resumeCard, useIsResuming } from "../cards/resume-card.js";
import { pageCache } from "../page-cache.js";
import { dropUnsentTexts, useTypedText } from "../unsent-text.js";
import { HoursAndMinutes } from "./hours-and-minutes.js";
import { logToTeamwork } from "./log-to-teamwork.js";
import { orLoggedAlready } from "./logged-already.js";
import { loggedText } from "./logged-text.js";
import { type TeamworkPlace, TeamworkPlaceFields, type TeamworkPlaceTexts } from "./teamwork-place.js";
import type { TimeLogAnswers } from "./types.js";
import type { OpenTime, TimedCard, TimedSession } from "./use-timed-card.js";
import { wordsPlace } from "./words-place.js";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const QUICK_MINUTES = [120, 60, 45, 30, 15];
const MAX_HINT = 90;

const TEXTS: TeamworkPlaceTexts = {
  project: ({ name, company }) => (company ? `${company} - ${name}` : name),
  chooseProject: "Select a project...",
  tasklist: "Tasklist",
  task: "Task",
  none: "— None (log to project) —",
  newTask: "+ Create a new task from this card",
};

interface TeamworkFormProps extends TimeLogAnswers {
  slug: string;
  card: TimedCard;
  session: TimedSession | undefined;
  time: OpenTime;
}

/** What the user has changed. Everything else follows the card, which may still be loading. */
interface Typed {
  place?: TeamworkPlace;
  date?: string;
  start?: string;
  end?: string;
  minutes?: number;
  hint?: string;
  isBillable?: boolean;
  isComplete?: boolean;
}

/** Asks for a card's time and logs it to Teamwork, on a task where there is one. */
export function TeamworkForm(props: TeamworkFormProps) {
  const { slug, card, session, isAfterwards = false, onSubmitted, onSkipped, onCancel } = props;
  const [now] = useState(Date.now);
  // Taken once: what another window logs meanwhile is noticed by it.
  const [time] = useState(props.time);
  const logged = loggedText(time);
  const [typed, setTyped] = useState<Typed>({});
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const isResuming = useIsResuming(card.id);
  const isShown = useIsShown();
  const { data: project } = rpc.project.get.useQuery({ slug });
  const change = (next: Typed) => setTyped((before) => ({ ...before, ...next }));

  const taskId = teamworkTaskOf(card);
  const measured = time.minutes;
  const place = typed.place ?? {
    projectId: project?.teamworkProjectId ?? null,
    tasklistId: null,
    task: taskId ?? "new",
  };
  const minutes = typed.minutes ?? measured;
  const hint = typed.hint ?? (measured > 0 ? MEASURED_HINT : OPEN_HINT);
  const proposed = session?.timeLogDraft?.description || card.title;
  const [words] = useState(() => wordsPlace(card.id, props.time));
  const [description, setDescription] = useTypedText(`${words}description`, proposed);
  const startedAt = session ? Date.parse(sessionTimeStart(session)) : now - HOUR_MS;
  // Work may have begun before midnight: today at that time is still to come.
  const spanStart = new Date(time.startedAt);
  const date = typed.date ?? localDateString(spanStart);
  const startTime = typed.start ?? localTimeString(spanStart);
  const isComplete = typed.isComplete ?? true;
  const isStopped = isBusy || isResuming;

  const submit = () => {
    const { projectId } = place;
    if (projectId === null || minutes === 0 || isStopped) return;
    const work = logToTeamwork({
      ...place,
      projectId,
      newTask: { title: card.title, description: card.prompt },
      card: { slug, cardId: card.id, ticketId: taskId },
      minutes,
      description,
      date,
      startTime,
      isBillable: typed.isBillable ?? true,
      markTaskComplete: isComplete,
      marksCard: true,
      loggedAt: time.loggedAt,
    }).catch(orLoggedAlready(slug, card.id));
    const tell = () => {
      dropUnsentTexts(words);
      return pageCache.marrowby.ticketSyncNotices.invalidate({ slug });
    };
    void work.then(tell).catch(() => {});
    onSubmitted({ markTwComplete: isComplete, work });
  };
  const skip = async () => {
    setBusy(true);
    if (taskId) await tellNotLogged(taskId, card.title);
    onSkipped();
  };
  const resume = async () => {
    setFailure(null);
    const isResumed = await resumeCard(slug, card.id);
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
            disabled={isStopped || minutes === 0 || place.projectId === null}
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
          event.preventDefault();
          submit();
        }}
      >
        {logged && <p className="text-muted">{logged}</p>}
        {session && <RunTime minutes={Math.floor((now - startedAt) / MINUTE_MS)} />}
        <div className="grid gap-4 sm:grid-cols-2">
          <Field label="Date *">
            <Input type="date" value={date} onChange={({ target }) => change({ date: target.value })} />
          </Field>
          <TeamworkPlaceFields
            value={place}
            onChange={(next) => change({ place: next })}
            openTask="new"
            texts={TEXTS}
          />
        </div>
        {place.projectId !== null && <p className="text-muted">{summaryOf(place.task, card.title)}</p>}
        <div className="grid grid-cols-2 gap-4 sm:grid-cols-4">
          <Field label="Start">
            <Input type="time" value={startTime} onChange={({ target }) => change({ start: target.value })} />
          </Field>
          <Field label="End">
            <Input
              type="time"
              value={typed.end ?? localTimeString(new Date(now))}
              onChange={({ target }) => change({ end: target.value })}
            />
          </Field>
          <HoursAndMinutes minutes={minutes} onChange={(next) => change({ minutes: next })} mark=" *" />
        </div>
        <div className="flex flex-wrap items-center gap-2">
          {QUICK_MINUTES.map((quick) => (
            <Button key={quick} type="button" size="sm" onClick={() => change({ minutes: quick })}>
              {shortDuration(quick)}
            </Button>
          ))}
          <SuggestButton
            card={card}
            claudeMinutes={session ? Math.max(0, Math.floor((now - startedAt) / MINUTE_MS)) : 0}
            onSuggest={change}
          />
          <span className="text-label text-faint" title={hint}>
            {hint.slice(0, MAX_HINT)}
          </span>
        </div>
        <Field label="Description">
          <Textarea rows={3} value={description} onChange={({ target }) => setDescription(target.value)} />
        </Field>
        <Switch
          label="Mark as billable"
          checked={typed.isBillable ?? true}
          onChange={(isBillable) => change({ isBillable })}
        />
        <Switch
          label="Mark Teamwork task complete + move to Done"
          checked={isComplete}
          onChange={(next) => change({ isComplete: next })}
        />
        <Failure>{failure}</Failure>
      </form>
    </Modal>
  );
}

const MEASURED_HINT = "From this session's timer, rounded up to 5 minutes. Lower it for breaks.";
const OPEN_HINT = "Enter hours/minutes, or use Suggest to ask Claude.";

async function tellNotLogged(ticketId: number, title: string): Promise<void> {
  const what = `Card "${title}" was marked done from Plenara without a time entry.`;
  const body = `@project-managers Time was NOT logged for this completed task. ${what}`;
  await server.teamwork.postTaskComment.mutate({ ticketId, body, notify: true }).catch(() => undefined);
}

function summaryOf(task: TeamworkPlace["task"], title: string): string {
  if (task === "none") return "Logging directly to the project — no task will be created.";
  if (task !== "new") return `Logging against existing task #${task}.`;
  return `A new Teamwork task will be created from "${title}" and time logged on it.`;
}

function RunTime({ minutes }: { minutes: number }) {
  if (minutes <= 0) return null;
  return (
    <p className="flex items-center gap-2 text-muted">
      {`Claude ran for ${minutes}m`}
      <span className="digits rounded-pill bg-surface-2 px-2 text-label">{shortDuration(minutes)}</span>
    </p>
  );
}

/** "0m", "45m", "2h" or "1h 5m". */
function shortDuration(all: number): string {
  const { hours, minutes } = splitMinutes(all);
  return [hours > 0 && `${hours}h`, (minutes > 0 || hours === 0) && `${minutes}m`].filter(Boolean).join(" ");
}

interface SuggestButtonProps {
  card: TimedCard;
  claudeMinutes: number;
  onSuggest: (change: Pick<Typed, "minutes" | "hint">) => void;
}

function SuggestButton({ card, claudeMinutes, onSuggest }: SuggestButtonProps) {
  const [isAsking, setAsking] = useState(false);
  const ask = async () => {
    setAsking(true);
    const { title, prompt } = card;
    try {
      const answer = await server.teamwork.estimateHumanTime.mutate(
        { title, prompt, claudeMinutes },
        longCall,
      );
      const { hours, minutes, reasoning } = answer;
      onSuggest({
        minutes: hours * 60 + minutes,
        hint: reasoning || `AI estimate: ${hours}h ${minutes}m`,
      });
    } catch {
      onSuggest({ hint: "AI estimate failed; enter time manually." });
    }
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
