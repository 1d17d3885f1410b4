import { useEffect, useRef, useState } from "react";
import { MAX_TICKET_COMMENT_CHARACTERS, projectKeyOf } from "../../../common/tickets.js";
import { localDateString, localTimeString } from "../../../common/time/clock.js";
import { withPeriod } from "../../../common/with-period.js";
import { Button } from "../../kit/button.js";
import { Checkbox } from "../../kit/checkbox.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Field } from "../../kit/field.js";
import { Input, Textarea } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { rpc, server } from "../../kit/rpc.js";
import { MarrowbyProjectPicker } from "../marrowby-project-picker.js";
import { dropUnsentTexts, useTypedText } from "../unsent-text.js";
import { HoursAndMinutes } from "./hours-and-minutes.js";
import { lastTags } from "./last-tags.js";
import { logToMarrowby, postComment, saveTicket, type TimeRefusal } from "./log-to-marrowby.js";
import { loggedText } from "./logged-text.js";
import { type ChosenTicket, CreateTicketButton, TicketField, useTickets } from "./ticket-field.js";
import type { TimeLogAnswers } from "./types.js";
import { useMarrowbyProject } from "./use-marrowby-project.js";
import type { OpenTime, TimedCard, TimedSession } from "./use-timed-card.js";
import { validateTimeSpan } from "./validate-time-span.js";
import { wordsPlace } from "./words-place.js";

const FRESH_MS = 60_000;
const MAX_SUMMARY = 255;

interface MarrowbyFormProps extends TimeLogAnswers {
  slug: string;
  card: TimedCard;
  session: TimedSession | undefined;
  time: OpenTime;
}

/** What the user has changed. Everything else follows the card, its session and the service. */
interface Typed {
  ticket?: ChosenTicket | null;
  start?: string;
  end?: string;
  minutes?: number;
  tagIds?: readonly number[];
  postsComment?: boolean;
}

interface Problem {
  text: string;
  fields?: readonly string[];
}

/** Asks for a card's time and logs it on its ticket, with a comment if wanted. */
export function MarrowbyLogTimeDialog(props: MarrowbyFormProps) {
  const { slug, card, session, onSubmitted, onSkipped, onCancel } = props;
  const [typed, setTyped] = useState<Typed>({});
  const [busy, setBusy] = useState<"logging" | "creating" | null>(null);
  const [problem, setProblem] = useState<Problem | null>(null);
  const [opened] = useState(() => openingOf(props.time));
  const [triedOn, setTriedOn] = useState<string | null>(null);
  const change = (next: Typed) => setTyped((before) => ({ ...before, ...next }));

  const { marrowbyIssueKey, marrowbyIssueTitle } = card;
  const own = marrowbyIssueKey ? { key: marrowbyIssueKey, title: marrowbyIssueTitle } : null;
  const ticket = typed.ticket === undefined ? own : typed.ticket;
  const project = useMarrowbyProject(slug, ticket?.key ?? null);
  const tags = rpc.marrowby.tags.useQuery(undefined, { staleTime: FRESH_MS });
  const tickets = useTickets(project.key);

  const draft = session?.timeLogDraft;
  const outcome = draft?.description || card.title;
  const [words] = useState(() => wordsPlace(card.id, props.time));
  const [description, setDescription] = useTypedText(`${words}description`, outcome);
  const proposedTags = draft?.tagIds.length ? draft.tagIds : lastTags(project.key);
  const tagIds = (typed.tagIds ?? proposedTags).filter((id) => tags.data?.some((tag) => tag.id === id));
  const written = session?.ticketCommentDraft?.text ?? "";
  const [comment, setComment] = useTypedText(`${words}comment`, written);
  const hasComment = comment.trim() !== "";
  const posts = hasComment && (typed.postsComment ?? !session?.ticketCommentPosted);
  const span = {
    start: typed.start ?? opened.start,
    end: typed.end ?? opened.end,
    minutes: typed.minutes ?? opened.minutes,
    description,
  };
  /** The time was logged by itself, and what the agent wrote waits for somebody who reads it. */
  const isCommentOnly = opened.logged !== null && span.minutes === 0 && hasComment;
  const problems = isCommentOnly ? [] : validateTimeSpan({ ...span, now: opened.now });
  if (posts && comment.trim().length > MAX_TICKET_COMMENT_CHARACTERS) {
    problems.push(`The ticket comment is over ${MAX_TICKET_COMMENT_CHARACTERS} characters.`);
  }
  const isFilled = isCommentOnly ? posts : tagIds.length > 0;
  const canLog = ticket !== null && problems.length === 0 && isFilled && busy === null;

  const submit = async () => {
    if (!canLog) return;
    setBusy("logging");
    setProblem(null);
    if (isCommentOnly) {
      const about = { issueKey: ticket.key, slug, cardId: card.id };
      if (await postComment(about, comment.trim(), "alone")) dropUnsentTexts(words);
      onSubmitted({ markTwComplete: false, work: Promise.resolve() });
      return;
    }
    const refusal = await logToMarrowby(
      {
        issueKey: ticket.key,
        startedAt: new Date(span.start).toISOString(),
        endedAt: new Date(span.end).toISOString(),
        durationSeconds: span.minutes * 60,
        description: description.trim(),
        tagIds,
        entryId: opened.entryId,
        slug,
        cardId: card.id,
        loggedAt: opened.loggedAt,
      },
      {
        projectKey: projectKeyOf(ticket.key),
        project: project.known,
        newTicket: ticket.key === marrowbyIssueKey ? null : ticket,
        comment: posts ? comment.trim() : null,
        triedOn,
      },
    );
    if (!refusal) {
      dropUnsentTexts(words);
      onSubmitted({ markTwComplete: false, work: Promise.resolve() });
      return;
    }
    setBusy(null);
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
      change({ ticket: { key, title } });
      await saveTicket(slug, card.id, { key, title });
    } catch (error) {
      setProblem({ text: errorSentence(error) });
    }
    setBusy(null);
  };

  const failed = [...project.queries, tickets, tags].filter((query) => query.isError);
  return (
    <Modal
      open
      title="Log time · Marrowby"
      isBusy={busy === "logging"}
      onClose={onCancel}
      footer={
        <>
          <Button type="button" variant="ghost" size="sm" disabled={busy === "logging"} onClick={onSkipped}>
            Skip
          </Button>
          <Button form="log-time-marrowby" variant="primary" size="sm" disabled={!canLog}>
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
              if (next && ticket && projectKeyOf(ticket.key) !== next.key) change({ ticket: null });
            }}
          />
        </Field>
        {project.missing && <p className="text-muted">{project.missing}</p>}
        <TicketField projectKey={project.key} value={ticket} onChange={(next) => change({ ticket: next })} />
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
              onChange={({ target }) => change({ start: target.value })}
            />
          </Field>
          <Field label="Ended">
            <Input
              type="datetime-local"
              value={span.end}
              onChange={({ target }) => change({ end: target.value })}
            />
          </Field>
        </div>
        <div className="grid grid-cols-2 gap-4">
          <HoursAndMinutes
            minutes={span.minutes}
            maxHours={16}
            hint="From this session's timer. Lower it for breaks."
            onChange={(minutes) => change({ minutes })}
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
                  change({ tagIds: isChosen ? [...tagIds, id] : tagIds.filter((other) => other !== id) })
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
          <Textarea rows={4} value={description} onChange={({ target }) => setDescription(target.value)} />
        </Field>
        <Field label="Ticket comment" hint={commentHint(comment, !!session?.ticketCommentPosted)}>
          <Textarea
            rows={rowsFor(comment)}
            value={comment}
            onChange={({ target }) => setComment(target.value)}
          />
        </Field>
        <Checkbox
          checked={posts}
          disabled={!hasComment}
          onChange={(postsComment) => change({ postsComment })}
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
  const reason = withPeriod(message);
  if (mayBeLogged)
    return `${reason} The entry may be there all the same. Try again: Marrowby takes it only once.`;
  return kind === "unreachable" ? `${reason} Nothing was logged; try again.` : message;
}

/** Taken once: an entry that is sent again after a lost answer must have the same name, whatever was corrected. */
function openingOf(time: OpenTime) {
  const now = Date.now();
  return {
    now,
    start: localDateTime(new Date(time.startedAt)),
    end: localDateTime(new Date(now)),
    minutes: time.minutes,
    entryId: time.entryId,
    logged: loggedText(time),
    loggedAt: time.loggedAt,
  };
}

function localDateTime(date: Date): string {
  return `${localDateString(date)}T${localTimeString(date)}`;
}

function commentHint(comment: string, isPosted: boolean): string {
  if (isPosted) return "A comment was already posted for this session.";
  const hint =
    "Posted on the ticket after the time is logged: what changed, how it was checked, what is left.";
  const { length } = comment.trim();
  return length > 0 ? `${hint} ${length} of ${MAX_TICKET_COMMENT_CHARACTERS} characters.` : hint;
}

function rowsFor(text: string): number {
  const rows = text.split("\n").reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / 60)), 0);
  return Math.min(12, Math.max(3, rows));
}

function ProblemBox({ problem, onRetry }: { problem: Problem | null; onRetry: (() => void) | null }) {
  const text = problem?.text;
  const box = useRef<HTMLDivElement>(null);
  // The form is longer than the dialog, and its button stands below.
  useEffect(() => {
    if (text) box.current?.scrollIntoView({ block: "nearest" });
  }, [text]);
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
