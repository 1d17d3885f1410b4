/*
 * Shows the form that logs a card's time on a Marrowby ticket, and can post a comment there or
 * create the ticket first. The time and the comment are separate drafts, each discarded only when
 * its own request has worked. The chosen ticket decides the project, which in turn decides the
 * proposed tags, so these are worked out in that order on each render. Submitting waits for the
 * answer: a refusal keeps the form open with the reason, so that the user can correct the entry
 * and send it again under the same `entryId`. If there is no time but a comment, the same form
 * posts only the comment.
 */
import { useEffect, useRef, useState } from "react";
import { isCommentWaiting, MAX_TICKET_COMMENT_CHARACTERS, projectKeyOf } from "../../../common/tickets.js";
import { localDateString } from "../../../common/time/clock.js";
import { withPeriod } from "../../../common/with-period.js";
import { Button } from "../../kit/button.js";
import { Checkbox } from "../../kit/checkbox.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Field } from "../../kit/field.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft, useTypedField } from "../../kit/forms/use-draft.js";
import { Input, Textarea } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { rpc, server } from "../../kit/rpc.js";
import { MarrowbyProjectPicker } from "../marrowby-project-picker.js";
import { HoursAndMinutes } from "./hours-and-minutes.js";
import { lastTags } from "./last-tags.js";
import { logToMarrowby, postComment, saveTicket, type TimeRefusal } from "./log-to-marrowby.js";
import { loggedText } from "./logged-text.js";
import { hoursName, measuredTime } from "./open-hours.js";
import { type ChosenTicket, CreateTicketButton, TicketField, useTickets } from "./ticket-field.js";
import { NOTHING_TYPED, type TypedTime, timeFields } from "./typed-time.js";
import type { TrackerFormProps } from "./types.js";
import { useMarrowbyProject } from "./use-marrowby-project.js";
import type { OpenTime } from "./use-timed-card.js";
import { validateTimeSpan } from "./validate-time-span.js";

const FRESH_MS = 60_000;
/**
 * The title of a card is cut to this length when a ticket is created from it.
 */
const MAX_SUMMARY = 255;

interface MarrowbyFields {
  /**
   * Null means that no ticket is chosen, even if the card has one.
   */
  ticket: ChosenTicket | null;
  time: TypedTime;
  /**
   * May contain ids of tags that no longer exist. The component filters them before it shows or
   * sends them.
   */
  tagIds: readonly number[];
  description: string;
}

interface CommentFields {
  text: string;
  /**
   * Whether the user wants the comment posted, not whether it has been posted.
   */
  isPosted: boolean;
}

const timeDrafts = new DraftKind<MarrowbyFields>("time to Marrowby", { startsSomething: true });
/** The comment is kept apart from the time, because the time can be logged and its comment refused. */
const commentDrafts = new DraftKind<CommentFields>("ticket comment");

interface Problem {
  text: string;
  /**
   * Further messages, listed below the text, such as the errors of single fields in a refusal.
   */
  fields?: readonly string[];
}

/** Asks for a card's time and logs it on its ticket, with a comment if wanted. */
export function MarrowbyLogTimeDialog(props: TrackerFormProps) {
  const { slug, card, session, onSubmitted, onSkipped, onCancel } = props;
  // Any value other than null blocks submitting. Only "logging" also disables Skip and marks the
  // dialog as busy.
  const [busy, setBusy] = useState<"logging" | "creating" | null>(null);
  const [problem, setProblem] = useState<Problem | null>(null);
  // The time stays as it was at the opening, even if `props.time` changes later. Use `opened.time`
  // for everything that is sent.
  const [opened] = useState(() => openingOf(props.time));
  // The ticket of the first attempt that may have been logged despite the refusal. `logToMarrowby`
  // needs it to tell the user if the entry ended up on another ticket than the one chosen now.
  const [triedOn, setTriedOn] = useState<string | null>(null);

  const { marrowbyIssueKey, marrowbyIssueTitle } = card;
  const own = marrowbyIssueKey ? { key: marrowbyIssueKey, title: marrowbyIssueTitle } : null;
  const name = hoursName(card.id, opened.time);
  // Read before `useDraft` is called, because the starting values of the draft need the project,
  // and the project depends on the ticket.
  const typedTicket = useTypedField(timeDrafts.entryOf(name), "ticket");
  // Undefined means that the user hasn't chosen yet, so the card's own ticket applies. Null means
  // that the choice was cleared, and must not bring the card's ticket back.
  const ticket = typedTicket === undefined ? own : typedTicket;
  const project = useMarrowbyProject(slug, ticket?.key ?? null);
  const tags = rpc.marrowby.tags.useQuery(undefined, { staleTime: FRESH_MS });
  const tickets = useTickets(project.key);

  const proposed = session?.timeLogDraft;
  // Proposals of the session come first. Without proposed tags, the tags last used with this
  // project are taken, and without a proposed description, the title of the card.
  const draft = useDraft(timeDrafts, name, {
    ticket: own,
    time: NOTHING_TYPED,
    tagIds: proposed?.tagIds.length ? proposed.tagIds : lastTags(project.key),
    description: proposed?.description || card.title,
  });
  const { description } = draft.value;
  // Until the tags have loaded, this is empty, so the form can't log time yet. Stored ids that
  // Marrowby no longer lists are left out of the entry as well.
  const tagIds = draft.value.tagIds.filter((id) => tags.data?.some((tag) => tag.id === id));
  const written = session?.ticketCommentDraft;
  const { commentedAt } = opened.time;
  const isWaiting = isCommentWaiting(written, commentedAt);
  // Stored under the card and not under its hours, so the comment outlives the time it was written
  // with. The box starts ticked if a comment is waiting or none was posted yet, which avoids
  // posting a second one unasked.
  const commentDraft = useDraft(commentDrafts, card.id, {
    text: written?.text ?? "",
    isPosted: isWaiting || commentedAt === null,
  });
  const { text: comment } = commentDraft.value;
  const hasComment = comment.trim() !== "";
  // An empty comment is never posted, but the tick stays in the draft and applies again as soon as
  // there is text.
  const posts = hasComment && commentDraft.value.isPosted;
  const fields = timeFields(measuredTime(opened.time, opened.now), draft.value.time, true);
  const type = (...typed: Parameters<typeof fields.type>) => draft.change({ time: fields.type(...typed) });
  const { texts } = draft.value.time;
  // Typed text is shown exactly as typed, so that recalculating doesn't overwrite a field during
  // input. The end takes its day from `fields.end`, because it can be later than the start's: 60
  // minutes from 23:30 end at 00:30 on the next day.
  const span = {
    start: texts.start ?? `${fields.day}T${fields.startTime}`,
    end: texts.end ?? `${localDateString(new Date(fields.end))}T${fields.endTime}`,
    minutes: fields.minutes,
    description,
  };
  /** Whether there is no time to log, but a comment that the user should read before it is posted. */
  const isCommentOnly = span.minutes === 0 && hasComment;
  // The form may have been open for a while, so the current time counts, but never a moment before
  // the opening, even if the system clock was set back.
  const problems = isCommentOnly ? [] : validateTimeSpan({ ...span, now: Math.max(opened.now, Date.now()) });
  // A comment that is too long blocks the form only if it would be posted.
  if (posts && comment.trim().length > MAX_TICKET_COMMENT_CHARACTERS) {
    problems.push(`The ticket comment is over ${MAX_TICKET_COMMENT_CHARACTERS} characters.`);
  }
  // Tags belong to the time entry, so a comment alone doesn't need them. It needs the tick
  // instead, because there would be nothing else to submit.
  const missing = isCommentOnly
    ? !posts && 'Tick "Post this comment on the ticket" first.'
    : tagIds.length === 0 && "Choose at least one tag.";
  // The first reason wins: the ticket, then the time or the comment's length, then the tag or the
  // tick. Null means that the form can be submitted.
  const obstacle = (!ticket && "Choose a ticket first.") || problems[0] || missing || null;

  const submit = async () => {
    // `busy` stops a second submission while a request runs or a ticket is being created.
    if (obstacle || !ticket || busy !== null) return;
    setBusy("logging");
    setProblem(null);
    // The form is done whether or not the comment could be posted, because `postComment` reports a
    // failure itself. In that case the comment's draft is kept.
    if (isCommentOnly) {
      const about = { issueKey: ticket.key, slug, cardId: card.id, commentedAt };
      if (await postComment(about, comment.trim(), "alone")) commentDraft.discard();
      onSubmitted({ markTwComplete: false, work: Promise.resolve() });
      return;
    }
    // The span is converted from local time to UTC, and the duration is sent apart from it: 09:00
    // to 11:00 with 90 minutes sends 5400 seconds, so 30 minutes count as a break. The ticket is
    // stored on the card only if it differs from the card's own.
    const refusal = await logToMarrowby(
      {
        issueKey: ticket.key,
        startedAt: new Date(span.start).toISOString(),
        endedAt: new Date(span.end).toISOString(),
        durationSeconds: span.minutes * 60,
        description: description.trim(),
        tagIds,
        entryId: opened.time.entryId,
        slug,
        cardId: card.id,
        loggedAt: opened.time.loggedAt,
      },
      {
        projectKey: projectKeyOf(ticket.key),
        project: project.known,
        newTicket: ticket.key === marrowbyIssueKey ? null : ticket,
        comment: posts ? { text: comment.trim(), commentedAt, onPosted: () => commentDraft.discard() } : null,
        triedOn,
      },
    );
    // Null also covers time that was already logged. `busy` stays set, so the form can't send the
    // entry again, and `work` is already resolved because nothing is left to wait for.
    if (!refusal) {
      draft.discard();
      onSubmitted({ markTwComplete: false, work: Promise.resolve() });
      return;
    }
    setBusy(null);
    // Keeps the first such ticket. If attempts on AB-1 and then AB-2 both end unclear, the value
    // stays AB-1, because the first attempt may already have created the entry there.
    if (refusal.mayBeLogged) setTriedOn((before) => before ?? ticket.key);
    setProblem({
      text: refusalText(refusal),
      fields: Object.values(refusal.fieldErrors ?? {})
        .flat()
        .map(String),
    });
  };

  const create = async (projectKey: string) => {
    setBusy("creating");
    setProblem(null);
    try {
      const summary = card.title.trim().slice(0, MAX_SUMMARY);
      const { key, summary: title } = await server.marrowby.createIssue.mutate({ projectKey, summary });
      // Chosen before it is stored on the card. If storing fails, the new ticket is still
      // selected, and logging the time tries to store it again, so the user needn't create a
      // second one.
      draft.change({ ticket: { key, title } });
      await saveTicket(slug, card.id, { key, title });
    } catch (error) {
      // Reached if creating the ticket fails, but also if only storing it on the card does.
      setProblem({ text: errorSentence(error) });
    }
    setBusy(null);
  };

  // Only the first error is shown, but Retry repeats every failed query. A problem from submitting
  // or creating takes precedence and has no Retry button.
  const failed = [...project.queries, tickets, tags].filter((query) => query.isError);
  return (
    <Modal
      open
      title="Log time · Marrowby"
      isBusy={busy === "logging"}
      onClose={onCancel}
      footer={
        <>
          <UnsavedMark draft={draft} />
          <Button type="button" variant="ghost" size="sm" disabled={busy === "logging"} onClick={onSkipped}>
            Skip
          </Button>
          <Button
            form="log-time-marrowby"
            variant="primary"
            size="sm"
            obstacle={obstacle}
            disabled={busy !== null}
          >
            {isCommentOnly ? "Post comment" : busy === "logging" ? "Logging…" : "Log time"}
          </Button>
        </>
      }
    >
      <form
        id="log-time-marrowby"
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          event.preventDefault();
          void submit();
        }}
      >
        {opened.logged && <p className="text-muted">{opened.logged}</p>}
        <Field label="Project">
          <MarrowbyProjectPicker
            value={project.key}
            pinned={project.pinned}
            disabled={busy !== null}
            onChange={(next) => {
              project.pick(next);
              // A ticket of another project can't stay selected. Clearing the project, or picking
              // the one that the ticket belongs to, keeps the ticket.
              if (next && ticket && projectKeyOf(ticket.key) !== next.key) draft.change({ ticket: null });
            }}
          />
        </Field>
        {project.missing && <p className="text-muted">{project.missing}</p>}
        <TicketField
          projectKey={project.key}
          value={ticket}
          onChange={(next) => draft.change({ ticket: next })}
        />
        {!ticket && project.key && (
          <CreateTicketButton
            projectKey={project.key}
            title={card.title}
            isCreating={busy === "creating"}
            onClick={() => void create(project.key ?? "")}
          />
        )}
        <div className="grid gap-4 sm:grid-cols-2">
          <Field label="Started">
            <Input
              type="datetime-local"
              value={span.start}
              onChange={({ target }) => type("start", target.value)}
            />
          </Field>
          <Field label="Ended">
            <Input
              type="datetime-local"
              value={span.end}
              onChange={({ target }) => type("end", target.value)}
            />
          </Field>
        </div>
        <div className="grid grid-cols-2 gap-4">
          <HoursAndMinutes
            minutes={span.minutes}
            maxHours={16}
            hint={fields.hint ?? "From this session's timer. Lower it for breaks."}
            onChange={(minutes) => type("minutes", minutes)}
          />
        </div>
        <fieldset className="flex min-w-0 flex-col gap-1.5">
          <legend className="mb-1.5 text-label font-medium text-muted">Tags</legend>
          <div className="flex flex-wrap gap-x-5">
            {tags.data?.map(({ id, name }) => (
              <Checkbox
                key={id}
                checked={tagIds.includes(id)}
                onChange={(isChosen) =>
                  draft.change({
                    tagIds: isChosen ? [...tagIds, id] : tagIds.filter((other) => other !== id),
                  })
                }
              >
                {name}
              </Checkbox>
            ))}
          </div>
          <p className="text-label text-faint">At least one. Tags decide whether the time is billable.</p>
        </fieldset>
        <Field
          label="Description"
          hint='First line: the outcome, at most 120 characters. Then up to five lines starting with "- ".'
        >
          <Textarea
            rows={4}
            value={description}
            onChange={({ target }) => draft.change({ description: target.value })}
          />
        </Field>
        <Field label="Ticket comment" hint={commentHint(comment, commentedAt !== null && !isWaiting)}>
          <Textarea
            // If only a comment is waiting and no time, focus it, because it is far down in the form and the user
            // should read it before it is posted.
            autoFocus={isWaiting && opened.time.minutes === 0}
            rows={rowsFor(comment)}
            value={comment}
            onChange={({ target }) => commentDraft.change({ text: target.value })}
          />
        </Field>
        <Checkbox
          checked={posts}
          disabled={!hasComment}
          onChange={(isPosted) => commentDraft.change({ isPosted })}
        >
          Post this comment on the ticket
        </Checkbox>
        {problems.length > 0 && (
          <ul className="text-warn">
            {problems.map((text) => (
              <li key={text}>{text}</li>
            ))}
          </ul>
        )}
        <ProblemBox
          problem={problem ?? (failed[0] ? { text: errorSentence(failed[0].error) } : null)}
          onRetry={problem ? null : () => failed.forEach((query) => void query.refetch())}
        />
      </form>
    </Modal>
  );
}

function refusalText({ kind, message, mayBeLogged }: TimeRefusal): string {
  // Ends the message with a period, because another sentence may follow it.
  const reason = withPeriod(message);
  // Checked before `kind`, because "Nothing was logged" would be wrong if the entry may exist.
  if (mayBeLogged)
    return `${reason} The entry may be there all the same. Try again: Marrowby takes it only once.`;
  return kind === "unreachable" ? `${reason} Nothing was logged; try again.` : message;
}

/**
 * Keeps the values from when the form opened, because an entry that is sent again after a lost answer must have the
 * same `entryId`, whatever the user has corrected.
 */
function openingOf(time: OpenTime) {
  // `now` is kept too, so that the measured time in the fields doesn't move while the user types.
  return { now: Date.now(), time, logged: loggedText(time) };
}

/**
 * Here `isPosted` means that a comment was posted earlier and no newer one is waiting, unlike the
 * field of the same name in `CommentFields`.
 */
function commentHint(comment: string, isPosted: boolean): string {
  if (isPosted) return "A comment was already posted for this session.";
  const hint =
    "Posted on the ticket after the time is logged: what changed, how it was checked, what is left.";
  // Counts without surrounding spaces, as the length check and the posted text do.
  const { length } = comment.trim();
  return length > 0 ? `${hint} ${length} of ${MAX_TICKET_COMMENT_CHARACTERS} characters.` : hint;
}

function rowsFor(text: string): number {
  // Assumes about 60 characters per row, and counts an empty line as one. Lines of 130, 0 and 20
  // characters give 3 + 1 + 1 = 5 rows.
  const rows = text.split("\n").reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / 60)), 0);
  // Stays between 3 and 12 rows, so an empty comment still gets 3.
  return Math.min(12, Math.max(3, rows));
}

function ProblemBox({ problem, onRetry }: { problem: Problem | null; onRetry: (() => void) | null }) {
  // The effect depends on the text, because the caller creates a new object for a failed query on
  // each render, which would scroll the form again and again.
  const text = problem?.text;
  const box = useRef<HTMLDivElement>(null);
  // Scroll to the problem, because the form is longer than the dialog.
  useEffect(() => {
    if (text) box.current?.scrollIntoView({ block: "nearest" });
  }, [text]);
  // Has to come after the hooks, because React needs the same hooks in each render.
  if (!problem) return null;
  return (
    <div ref={box} role="alert" className="flex flex-wrap items-center gap-x-3 gap-y-1 text-blocked">
      <p className="wrap-anywhere">{problem.text}</p>
      {onRetry && (
        <Button type="button" size="sm" onClick={onRetry}>
          Retry
        </Button>
      )}
      {!!problem.fields?.length && (
        <ul className="w-full">
          {problem.fields.map((text) => (
            <li key={text}>{text}</li>
          ))}
        </ul>
      )}
    </div>
  );
}
