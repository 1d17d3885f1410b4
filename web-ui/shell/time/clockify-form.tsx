import { useState } from "react";
import { localDateString, localTimeString } from "../../../common/time/clock.js";
import { Button } from "../../kit/button.js";
import { Checkbox } from "../../kit/checkbox.js";
import { Field } from "../../kit/field.js";
import { Input, Textarea } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { emptyListText } from "../../kit/read-failure.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../page-cache.js";
import { dropUnsentTexts, useTypedText } from "../unsent-text.js";
import { orLoggedAlready } from "./logged-already.js";
import { loggedText } from "./logged-text.js";
import type { TimeLogAnswers } from "./types.js";
import type { OpenTime, TimedCard } from "./use-timed-card.js";
import { wordsPlace } from "./words-place.js";

const HOUR_MS = 3_600_000;
const FRESH_MS = 60_000;

interface ClockifyFormProps extends TimeLogAnswers {
  slug: string;
  card: TimedCard;
  time: OpenTime;
}

/** Asks for a card's time and logs it to Clockify. */
export function ClockifyLogTimeDialog(props: ClockifyFormProps) {
  const { slug, card, time, onSubmitted, onSkipped, onCancel } = props;
  // Just after midnight that was yesterday.
  const [start] = useState(() => new Date(Date.now() - HOUR_MS));
  const [date, setDate] = useState(() => localDateString(start));
  const [startTime, setStart] = useState(() => localTimeString(start));
  const [hours, setHours] = useState("0");
  const [minutes, setMinutes] = useState("0");
  const [words] = useState(() => wordsPlace(card.id, props.time));
  const [description, setDescription] = useTypedText(`${words}description`, card.title);
  const [billable, setBillable] = useState(true);
  const [projectId, setProject] = useState<string | null>(null);
  const projects = rpc.time.clockifyProjects.useQuery(undefined, { staleTime: FRESH_MS });
  const duration = Math.round(amountOf(hours) * 60 + amountOf(minutes));
  const logged = loggedText(time);
  const canLog = duration > 0 && description.trim() !== "";

  const submit = () => {
    if (!canLog) return;
    const entry = {
      date,
      hours: amountOf(hours),
      minutes: amountOf(minutes),
      startTime,
      description: description.trim(),
      billable,
      ...(projectId && { projectId }),
      slug,
      cardId: card.id,
      loggedAt: time.loggedAt,
    };
    const work = server.time.logToClockify
      .mutate(entry, longCall)
      .then(() => showToast("Time logged to Clockify", "success"))
      .catch(orLoggedAlready(slug, card.id));
    const tell = () => {
      dropUnsentTexts(words);
      return pageCache.marrowby.ticketSyncNotices.invalidate({ slug });
    };
    void work.then(tell).catch(() => {});
    onSubmitted({ markTwComplete: false, work });
  };
  return (
    <Modal
      open
      title="Log time · Clockify"
      onClose={onCancel}
      footer={
        <>
          <Button type="button" variant="ghost" size="sm" onClick={onSkipped}>
            Skip
          </Button>
          <Button form="log-time-clockify" variant="primary" size="sm" disabled={!canLog}>
            Log time
          </Button>
        </>
      }
    >
      <form
        id="log-time-clockify"
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          event.preventDefault();
          submit();
        }}
      >
        {logged && <p className="text-muted">{logged}</p>}
        <div className="grid grid-cols-2 gap-4">
          <Field label="Date">
            <Input type="date" value={date} onChange={({ target }) => setDate(target.value)} />
          </Field>
          <Field label="Started at" hint="Your local time.">
            <Input type="time" value={startTime} onChange={({ target }) => setStart(target.value)} />
          </Field>
          <Field label="Hours">
            <Input type="number" min={0} value={hours} onChange={({ target }) => setHours(target.value)} />
          </Field>
          <Field label="Minutes">
            <Input
              type="number"
              min={0}
              value={minutes}
              onChange={({ target }) => setMinutes(target.value)}
            />
          </Field>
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
            onChange={setProject}
          />
        </Field>
        <Field label="Description">
          <Textarea rows={3} value={description} onChange={({ target }) => setDescription(target.value)} />
        </Field>
        <Checkbox checked={billable} onChange={setBillable}>
          Billable
        </Checkbox>
        {duration === 0 && <p className="text-muted">Enter a duration before logging.</p>}
      </form>
    </Modal>
  );
}

function amountOf(text: string): number {
  return Math.max(0, Number(text) || 0);
}
