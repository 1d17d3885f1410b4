/*
 * Reads the brain's events page by page and shows them with filters, a pager and a detail pane.
 * The filter and the position live in `useCursorPages`, whose `input` drives the query. The events
 * that come back feed the rows and `useFactAllows`, which holds the answers to "Allow" for the
 * rows and for the banner above them. Code that changes the filter or the page must first make
 * `allows` forget its answers.
 */
import { keepPreviousData } from "@tanstack/react-query";
import { useState } from "react";
import { type BrainLogEventFilter, brainLogActionSchema } from "../../../../common/records/brain-log.js";
import { LinkButton } from "../../../kit/link-button.js";
import { ListWithDetail } from "../../../kit/list-with-detail.js";
import { emptyListText } from "../../../kit/read-failure.js";
import { cloudRead, rpc } from "../../../kit/rpc.js";
import { ReadState } from "../../../shell/read-state.js";
import { AllOptionSelect, NO_MATCHES } from "../all-option-select.js";
import { brainActionLabels, eventTimeLabel } from "../labels.js";
import { scopeName } from "../scopes.js";
import { useCursorPages } from "../use-cursor-pages.js";
import { OffPageAllowAnswers } from "./allow-fact.js";
import { BrainLogEntryDetail } from "./entry-detail.js";
import { BrainLogEventRow } from "./event-row.js";
import { actorText, eventTitleLine } from "./event-texts.js";
import { BrainLogFilters, BrainLogPager } from "./log-filters.js";
import { EventSourceLine } from "./source-label.js";
import { useFactAllows } from "./use-fact-allows.js";

/**
 * Built from the schema, so the filter offers exactly the actions that the schema accepts. The
 * chosen value is parsed with the same schema, and one that it doesn't know becomes undefined,
 * which means no action filter.
 */
const ACTIONS = brainLogActionSchema.options.map((action) => ({
  value: action,
  label: brainActionLabels[action],
}));
/**
 * Defined outside the component, so each render passes the same object.
 */
const START: BrainLogEventFilter = {};

/** Lists everything that has happened to facts, newest first. */
export function BrainLogActivityTab() {
  const pages = useCursorPages(START);
  // The previous page stays visible while the next one loads. Meanwhile the list is dimmed and the
  // pager gets null for its count and its cursor, so it can't move on with a cursor of the old
  // page.
  const query = rpc.brainLog.events.useQuery(pages.input, {
    ...cloudRead,
    placeholderData: keepPreviousData,
  });
  // Supplies the names for the person filter. An answer counts as fresh for a minute, so opening
  // the tab again within that time doesn't ask the server again.
  const access = rpc.brainLog.access.useQuery(undefined, { staleTime: 60_000 });
  const projects = rpc.brain.projects.useQuery(undefined, cloudRead).data;
  // Null means that the detail pane is closed.
  const [openId, open] = useState<string | null>(null);
  // Empty until the first answer arrives, so the code below must cope with no events.
  const events = query.data?.events ?? [];
  // The time of the oldest event on the page. Dates that can't be parsed are filtered out, because
  // a single NaN would make the whole minimum NaN. The current time is always among the arguments,
  // since `Math.min` without any gives Infinity. With events at 09:00 and 11:00 and a clock at
  // 12:00 the result is 09:00, and with no events it is 12:00.
  const earliest = Math.min(...events.map(({ at }) => Date.parse(at)).filter(Number.isFinite), Date.now());
  // Can be null, hence the optional calls on it below.
  const allows = useFactAllows(events, earliest);
  const { filter } = pages;
  // `OffPageAllowAnswers` lists the answers whose facts aren't among the current events. Answers
  // kept across a filter change would therefore turn up above a list that they have nothing to do
  // with.
  const change = (part: BrainLogEventFilter) => {
    allows?.forget();
    pages.change(part);
  };
  // `projects` is undefined until its query has answered, so names can change once it has.
  const nameOf = (slug: string | null) => scopeName(projects, slug);
  return (
    <ListWithDetail
      className="flex flex-col gap-4"
      detail={
        openId === null ? null : (
          <BrainLogEntryDetail
            id={openId}
            onClose={() => open(null)}
            onGone={(ids) => allows?.forget(ids)}
            onErase={() => allows?.forget()}
          />
        )
      }
    >
      <BrainLogFilters filter={filter} onChange={change} searchLabel="Search the activity">
        <AllOptionSelect
          label="Result"
          all="All results"
          options={ACTIONS}
          value={filter.action}
          onChange={(action) => change({ action: brainLogActionSchema.safeParse(action).data })}
        />
        <AllOptionSelect
          label="Person"
          all="Anyone"
          options={(access.data?.people ?? []).map((name) => ({ value: name, label: name }))}
          emptyLabel={access.data?.peopleFailure ?? emptyListText(access, NO_MATCHES)}
          value={filter.person}
          onChange={(person) => change({ person })}
        />
      </BrainLogFilters>
      {filter.run && (
        <p className="text-muted">
          Only one run is shown.{" "}
          <LinkButton onClick={() => change({ run: undefined })}>Show all runs</LinkButton>
        </p>
      )}
      <OffPageAllowAnswers allows={allows} facts={events} onOpen={open} />
      <ReadState query={query} waiting="Loading.">
        {() =>
          events.length === 0 ? (
            <p className="py-6 text-center text-muted">Nothing matches.</p>
          ) : (
            <ul className={query.isPlaceholderData ? "opacity-60" : ""}>
              {events.map((event) => (
                <BrainLogEventRow
                  key={event.id}
                  fact={event}
                  title={eventTitleLine(event)}
                  by={`${actorText(event)} · ${nameOf(event.project)} · ${eventTimeLabel(event)}`}
                  nameOf={nameOf}
                  allows={allows}
                  onOpen={open}
                >
                  <EventSourceLine event={event} />
                  {event.runId && !filter.run && (
                    <p>
                      <LinkButton onClick={() => change({ run: event.runId ?? undefined })}>
                        Show only this run
                      </LinkButton>
                    </p>
                  )}
                </BrainLogEventRow>
              ))}
            </ul>
          )
        }
      </ReadState>
      <BrainLogPager
        page={pages.page}
        shown={query.isPlaceholderData ? null : events.length}
        next={query.isPlaceholderData ? null : (query.data?.next ?? null)}
        onNext={(cursor) => {
          // The facts of this page won't be on the next one, so their answers would otherwise move
          // into the banner.
          allows?.forget();
          pages.goNext(cursor);
        }}
        onBack={() => {
          // Going back replaces the facts just as going forward does.
          allows?.forget();
          pages.goBack();
        }}
      />
    </ListWithDetail>
  );
}
