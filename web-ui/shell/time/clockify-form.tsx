/*
 * Shows a modal form for a card's time and sends the entry to Clockify. What the user types goes
 * into a draft, and the shown date, times and duration are worked out from that draft and a fixed
 * offer on each render, together with the reason that still blocks logging. Submitting hands the
 * running request to `onSubmitted` without waiting for it. The draft is discarded only when the
 * request has succeeded or the time turned out to be logged already, so a failed attempt keeps
 * what was typed.
 */
import { useState } from "react";
import { localMoment, splitMinutes } from "../../../common/time/clock.js";
import { Button } from "../../kit/button.js";
import { Checkbox } from "../../kit/checkbox.js";
import { Field } from "../../kit/field.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Input, Textarea } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { emptyListText } from "../../kit/read-failure.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../page-cache.js";
import { readStored, writeStored } from "../stored.js";
import { orLoggedAlready } from "./logged-already.js";
import { loggedText } from "./logged-text.js";
import { hoursName } from "./open-hours.js";
import { NOTHING_TYPED, type TypedTime, timeFields } from "./typed-time.js";
import type { TrackerFormProps } from "./types.js";

const HOUR_MS = 3_600_000;
/**
 * As `staleTime`, this lets a form that is reopened within a minute use the cached project list
 * without a new request.
 */
const FRESH_MS = 60_000;
/**
 * Used as the start of the entry when the form has no start time.
 */
const MORNING = "09:00";
/** Stored per board, because nearly all cards of a board belong to the same project. */
const lastProjectKey = (slug: string) => `clockify:lastProject:${slug}`;

interface ClockifyFields {
  /**
   * Holds only what the user typed. Everything else about the time comes from the offer, so it
   * isn't stored.
   */
  time: TypedTime;
  /**
   * Null logs the time without a project. The id may belong to a project that Clockify no longer
   * lists, so read the checked `projectId` in the component instead.
   */
  projectId: string | null;
  description: string;
  isBillable: boolean;
}

const timeDrafts = new DraftKind<ClockifyFields>("time to Clockify", { startsSomething: true });

/** Asks for a card's time and logs it to Clockify. */
export function ClockifyLogTimeDialog(props: TrackerFormProps) {
  const { slug, card, onSubmitted, onSkipped, onCancel } = props;
  // React calls `Date.now` only for the first render, so the offered start doesn't move while the
  // form is open.
  const [now] = useState(Date.now);
  // Keeps the value from when the form opened, so that the server notices if another window has logged the time since.
  const [time] = useState(props.time);
  // The name contains the hours that were open at the start, so it has to use the frozen `time`
  // and not `props.time`, which may change under the open form.
  const draft = useDraft(timeDrafts, hoursName(card.id, time), {
    time: NOTHING_TYPED,
    projectId: readStored(lastProjectKey(slug)) || null,
    description: card.title,
    isBillable: true,
  });
  const { description, isBillable } = draft.value;
  // Proposes no duration. `offered` identifies the hours that are open now, because a duration that the user types only
  // applies to them.
  const offer = { startedAt: now - HOUR_MS, minutes: 0, now, offered: String(time.minutes) };
  const fields = timeFields(offer, draft.value.time);
  // `fields.type` returns the new typed values and changes nothing itself, so its result has to go
  // into the draft to have an effect.
  const type = (...typed: Parameters<typeof fields.type>) => draft.change({ time: fields.type(...typed) });
  const projects = rpc.time.clockifyProjects.useQuery(undefined, { staleTime: FRESH_MS });
  // Stays undefined until the list has arrived, so a remembered project isn't dropped while
  // loading or after a failed request. With an empty list, `every` is true and the project is
  // dropped.
  const isGone = projects.data?.every(({ id }) => id !== draft.value.projectId);
  const projectId = isGone ? null : draft.value.projectId;
  const logged = loggedText(time);
  // A problem with the time comes before a missing description, because only one reason is shown
  // on the button.
  const obstacle = fields.problem ?? (description.trim() ? null : "Add a description.");

  const submit = () => {
    // Checked here too, because pressing Enter in a field can submit the form without the button.
    if (obstacle) return;
    // The duration is sent as separate hours and minutes. Without a project, the spread adds
    // nothing, so the entry has no `projectId` key at all.
    const entry = {
      date: fields.day,
      ...splitMinutes(fields.minutes),
      startedAt: localMoment(fields.day, fields.startTime || MORNING),
      description: description.trim(),
      billable: isBillable,
      ...(projectId && { projectId }),
      slug,
      cardId: card.id,
      loggedAt: time.loggedAt,
    };
    // Written before the answer arrives, so the choice is remembered for the board even if logging
    // fails.
    writeStored(lastProjectKey(slug), projectId ?? "");
    // `orLoggedAlready` turns the refusal for time that is already logged into a success with a
    // warning. Every other error is thrown again, so `work` rejects.
    const work = server.time.logToClockify
      .mutate(entry, longCall)
      .then(() => showToast("Time logged to Clockify", "success"))
      .catch(orLoggedAlready(slug, card.id));
    // Runs only after `work` has succeeded. The notices of the board are fetched anew, because the
    // logged time may have changed them.
    const report = () => {
      draft.discard();
      return pageCache.marrowby.ticketSyncNotices.invalidate({ slug });
    };
    // The empty handler only silences this side chain. Whoever receives `work` still gets its
    // rejection and has to handle it.
    void work.then(report).catch(() => {});
    onSubmitted({ markTwComplete: false, work });
  };
  return (
    <Modal
      open
      title="Log time · Clockify"
      onClose={onCancel}
      footer={
        <>
          <UnsavedMark draft={draft} />
          <Button type="button" variant="ghost" size="sm" onClick={onSkipped}>
            Skip
          </Button>
          <Button form="log-time-clockify" variant="primary" size="sm" obstacle={obstacle}>
            Log time
          </Button>
        </>
      }
    >
      <form
        id="log-time-clockify"
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          // Without this, the browser would submit the form itself and reload the page.
          event.preventDefault();
          submit();
        }}
      >
        {logged && <p className="text-muted">{logged}</p>}
        <div className="grid grid-cols-2 gap-4">
          <Field label="Date">
            <Input type="date" value={fields.date} onChange={({ target }) => type("date", target.value)} />
          </Field>
          <Field label="Started at" hint="Your local time.">
            <Input
              type="time"
              value={fields.startTime}
              onChange={({ target }) => type("start", target.value)}
            />
          </Field>
          <Duration minutes={fields.minutes} onChange={(minutes) => type("minutes", minutes)} />
        </div>
        <Field
          label="Project (optional)"
          hint={
            projects.error
              ? "Could not reach Clockify for the project list. The entry will still log without one."
              : "Leave empty to log against no project."
          }
        >
          <SearchableSelect
            value={projectId}
            options={(projects.data ?? []).map(({ id, name, clientName }) => ({
              value: id,
              label: clientName ? `${name} — ${clientName}` : name,
            }))}
            placeholder="Search projects…"
            searchPlaceholder="Search projects…"
            emptyLabel={projects.isPending ? "Loading…" : emptyListText(projects, "No projects")}
            onChange={(next) => draft.change({ projectId: next })}
          />
        </Field>
        <Field label="Description">
          <Textarea
            rows={3}
            value={description}
            onChange={({ target }) => draft.change({ description: target.value })}
          />
        </Field>
        <Checkbox checked={isBillable} onChange={(next) => draft.change({ isBillable: next })}>
          Billable
        </Checkbox>
        {(fields.hint ?? fields.problem) && (
          <p className="text-muted">{[fields.hint, fields.problem].filter(Boolean).join(" ")}</p>
        )}
      </form>
    </Modal>
  );
}

/** Two fields for a duration. They also accept values such as "90" minutes or "1.5" hours. */
function Duration({ minutes, onChange }: { minutes: number; onChange: (minutes: number) => void }) {
  // The raw text of both fields, or null until the user types. Without it, "1.5" hours would turn
  // into 1 and 30 while the user is still typing.
  const [typed, setTyped] = useState<{ hours: string; minutes: string } | null>(null);
  const split = splitMinutes(minutes);
  // The typed text counts only while it still amounts to the current duration. After "1.5" and
  // "0", that is 90 minutes; if a changed start or date makes it 60, the fields show the split
  // value again.
  const isTyped = typed !== null && minutesOf(typed) === minutes;
  const texts = isTyped ? typed : { hours: String(split.hours), minutes: String(split.minutes) };
  const change = (part: Partial<typeof texts>) => {
    // Builds on the texts that are shown, so the other field keeps its value. With 45 minutes
    // shown as "0" and "45", typing "1" for the hours gives 105.
    const next = { ...texts, ...part };
    setTyped(next);
    onChange(minutesOf(next));
  };
  return (
    <>
      <Field label="Hours">
        <Input
          type="number"
          min={0}
          step="any"
          value={texts.hours}
          onChange={({ target }) => change({ hours: target.value })}
        />
      </Field>
      <Field label="Minutes">
        <Input
          type="number"
          min={0}
          value={texts.minutes}
          onChange={({ target }) => change({ minutes: target.value })}
        />
      </Field>
    </>
  );
}

function minutesOf({ hours, minutes }: { hours: string; minutes: string }): number {
  // Empty or unreadable text counts as 0, and so does a negative number, so a half-typed value
  // never yields NaN.
  const [whole, rest] = [hours, minutes].map((text) => Math.max(0, Number(text) || 0));
  // Rounds only the sum, so fractions of an hour count: "1.5" and "15" give 105, and "0.33" and
  // "0" give 19.8, rounded to 20.
  return Math.round((whole ?? 0) * 60 + (rest ?? 0));
}
