/*
 * Draws a chart with one row for each milestone, where the planned period sits above the period in
 * which linked work was done. `ScopeTimeline` collects the dates to show, derives one common range
 * from them and turns dates into percentages of that range. Rows, month lines and markers all use
 * this range, which keeps them aligned. The month lines and markers are passed to `TimelineRow` as
 * children, and a click on a row's name goes back to the parent through `onOpenMilestone`.
 */
import { type CSSProperties, memo, type ReactNode } from "react";
import type { ScopeDocument, ScopeLink, ScopeMilestone, ScopeState } from "../../../common/records/scope.js";
import { formatScopeDate, formatShortScopeRange, isScopeDate } from "../../../common/scope/dates.js";
import { classNames } from "../../kit/class-names.js";
import { toneFillClasses, toneTextClasses } from "../../kit/tone.js";
import { type MilestoneState, milestoneStateLabels, milestoneStateTones } from "../../shell/scope/labels.js";
import {
  linkDatesByMilestone,
  monthTicks,
  positionOf,
  spanOf,
  type TimelineRange,
  timelineRange,
} from "./timeline-sums.js";

interface ScopeTimelineProps {
  doc: ScopeDocument;
  links: readonly ScopeLink[];
  status: NonNullable<ScopeState["status"]>;
  onOpenMilestone: (id: string) => void;
}

/**
 * States without an entry get the neutral outline that `TimelineRow` falls back to.
 */
const outlines: Partial<Record<MilestoneState, string>> = {
  behind: "border-blocked bg-blocked/10",
  at_risk: "border-warn bg-warn/10",
};
/**
 * Bands in the surface color with transparent gaps, laid over a bar's fill so that the fill shows
 * through as stripes. It sets a background image and leaves the background color to the tone
 * class.
 */
const STRIPES =
  "bg-[repeating-linear-gradient(135deg,transparent_0_0.25rem,var(--color-surface-1)_0.25rem_0.375rem)]";

/**
 * Positions are percentages of the track, so the bars follow its width without being measured.
 */
const percent = ({ left, width }: { left: number; width: number }): CSSProperties => ({
  left: `${left}%`,
  width: `${width}%`,
});

/** Compares when each phase was planned with when its work was done. */
export const ScopeTimeline = memo(({ doc, links, status, onOpenMilestone }: ScopeTimelineProps) => {
  // Maps a milestone's id to the dates of its linked work. Milestones without an entry get an
  // empty list below.
  const worked = linkDatesByMilestone(doc, links);
  // Includes today and the work dates besides the planned ones, so work done before the start or
  // after the due date still fits on the chart.
  const range = timelineRange([
    doc.projectStart,
    doc.projectEnd,
    status.today,
    ...doc.milestones.flatMap(({ start, due }) => [start, due]),
    ...Array.from(worked.values()).flat(),
  ]);
  // Without a range there is no scale to place anything on, so the whole section is left out.
  if (!range) return null;
  // The header hides some names if there are many months: 30 ticks give a step of 3, so the names
  // at index 0, 3, 6 and so on are shown. The rows still draw a line for every tick.
  const ticks = monthTicks(range);
  // Project dates can be missing. Such entries, and texts that are not scope dates, are dropped
  // here, because each remaining marker needs a position. Returning the checked `date` also tells
  // TypeScript that it is not null.
  const markers = [
    { date: status.today, title: "Today", className: "bg-accent" },
    { date: doc.projectStart, title: "Project start", className: "bg-muted" },
    { date: doc.projectEnd, title: "Project end", className: "bg-muted" },
  ].flatMap(({ date, ...marker }) => (date && isScopeDate(date) ? [{ ...marker, date }] : []));
  return (
    <section aria-label="Planned vs actual" className="flex flex-col gap-3">
      <div className="flex flex-wrap items-baseline gap-x-5 gap-y-1">
        <h3 className="text-title">Planned vs actual</h3>
        <Legend />
      </div>
      <div className="overflow-x-auto rounded-card border border-hairline bg-surface-1">
        <div className="min-w-160">
          <div className="flex border-b border-hairline">
            <div className="w-52 shrink-0" />
            <div className="relative h-7 flex-1 overflow-hidden text-label text-faint">
              {ticks.map(({ label, position }, index) => (
                <span
                  key={label + String(position)}
                  className={classNames(
                    "absolute top-1.5 pl-1",
                    index % stepOf(ticks.length) !== 0 && "hidden",
                  )}
                  style={{ left: `${position}%` }}
                >
                  {label}
                </span>
              ))}
            </div>
          </div>
          <ul>
            {doc.milestones.map((milestone) => (
              <TimelineRow
                key={milestone.id}
                milestone={milestone}
                state={status.milestones[milestone.id] ?? "no_dates"}
                worked={worked.get(milestone.id) ?? []}
                range={range}
                onOpen={onOpenMilestone}
              >
                {ticks.map(({ position }) => (
                  <span
                    key={position}
                    className="absolute inset-y-0 w-px bg-hairline"
                    style={{ left: `${position}%` }}
                  />
                ))}
                {markers.map(({ date, title, className }) => (
                  <span
                    key={title}
                    title={`${title}, ${formatScopeDate(date)}`}
                    className={classNames("absolute inset-y-0 w-0.5", className)}
                    style={{ left: `${positionOf(range, date)}%` }}
                  />
                ))}
              </TimelineRow>
            ))}
          </ul>
        </div>
      </div>
    </section>
  );
});

/** Returns `n` so that only every n-th month shows its name, because there is only room for 12 names. */
const stepOf = (months: number) => Math.ceil(months / 12);

interface TimelineRowProps {
  milestone: ScopeMilestone;
  state: MilestoneState;
  /**
   * Has to be in ascending order, because the row takes the first and last entry as the ends of
   * the work bar.
   */
  worked: readonly string[];
  /**
   * The range of the whole chart, not of this milestone; bars of different rows could not be
   * compared otherwise.
   */
  range: TimelineRange;
  onOpen: (id: string) => void;
  /** The lines for months and important dates. */
  children: ReactNode;
}

/**
 * The children come before the bars in the markup, so the bars are painted over the month lines
 * and markers. Planned and actual bars are independent: a phase without a timeframe can still show
 * its work.
 */
function TimelineRow({ milestone, state, worked, range, onOpen, children }: TimelineRowProps) {
  const { id, name, start, due } = milestone;
  // Both dates have to be present, valid and in order before a planned bar is drawn. A phase that
  // starts and ends on the same day passes. A start after the due date would give a negative
  // width, so the row shows "No timeframe" instead.
  const hasDates = !!start && !!due && isScopeDate(start) && isScopeDate(due) && start <= due;
  // Colors both the state's label and the work bar. Bars of phases that are not done also get
  // stripes, and those without dates are faded as well.
  const tone = milestoneStateTones[state];
  // With a single date both ends are the same day. With no work both are undefined and the bar is
  // left out.
  const [first, last] = [worked[0], worked.at(-1)];
  return (
    <li className="flex border-t border-hairline first:border-t-0">
      <button
        type="button"
        title={`Show ${name} on the checklist`}
        onClick={() => onOpen(id)}
        className="focus-inset w-52 shrink-0 border-r border-hairline px-3 py-2 text-left transition-colors hover:bg-surface-2"
      >
        <span className="block truncate font-medium">{name}</span>
        <span className="block truncate text-label text-faint">
          {hasDates && `${formatShortScopeRange(start, due)} · `}
          <span className={toneTextClasses[tone]}>{milestoneStateLabels[state]}</span>
        </span>
      </button>
      <div className="relative min-h-13 flex-1 overflow-hidden">
        {children}
        {hasDates ? (
          <span
            title={`${name}: ${formatScopeDate(start)} – ${formatScopeDate(due)}`}
            className={classNames(
              "absolute top-2.5 h-3.5 rounded-control border",
              outlines[state] ?? "border-hairline-strong bg-surface-2",
            )}
            style={percent(spanOf(range, start, due))}
          />
        ) : (
          <span className="absolute top-2 left-2 text-label text-faint">No timeframe</span>
        )}
        {first && last && (
          <span
            title={`${worked.length} linked work, ${formatScopeDate(first)} – ${formatScopeDate(last)}`}
            className={classNames(
              "absolute top-7.5 h-2 rounded-pill",
              toneFillClasses[tone],
              state === "no_dates" && "opacity-60",
              state !== "done" && STRIPES,
            )}
            style={percent(spanOf(range, first, last))}
          />
        )}
      </div>
    </li>
  );
}

/**
 * Explains the colors and shapes of the chart. The samples repeat class names from the markers and
 * bars by hand, so a change to those styles has to be made here too.
 */
function Legend() {
  const entries = [
    {
      label: "Planned (scope dates)",
      className: "h-2.5 w-5 rounded-control border border-hairline-strong bg-surface-2",
    },
    { label: "Work done", className: "h-2 w-5 rounded-pill bg-done" },
    { label: "Work still open", className: `h-2 w-5 rounded-pill bg-review ${STRIPES}` },
    { label: "Today", className: "h-3 w-0.5 bg-accent" },
    { label: "Project start and end", className: "h-3 w-0.5 bg-muted" },
  ];
  return (
    <ul className="flex flex-wrap gap-x-4 gap-y-1 text-label text-muted">
      {entries.map(({ label, className }) => (
        <li key={label} className="flex items-center gap-1.5">
          <span aria-hidden="true" className={className} />
          {label}
        </li>
      ))}
    </ul>
  );
}
