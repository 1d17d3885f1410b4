/*
 * Renders the agreed scope as a checklist: project dates, overall progress, match mode, timeline,
 * and a collapsible section for each milestone. `ScopeChecklist` owns which sections are open and
 * groups the links by item, then hands both down to the sections and their rows. Item and
 * milestone states are read from `status`, which can be missing; the timeline is left out then and
 * the rest falls back to neutral states. A click on a phase in the timeline comes back here, opens
 * that section and scrolls to it.
 */
import { useCallback, useMemo, useState } from "react";
import type {
  ScopeItem,
  ScopeLink,
  ScopeMilestone,
  ScopeRecord,
  ScopeState,
} from "../../../common/records/scope.js";
import { formatScopeDate, formatScopeRange } from "../../../common/scope/dates.js";
import { Badge } from "../../kit/badge.js";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { useKeptState } from "../../shell/kept-state.js";
import { type MilestoneState, milestoneStateLabels, milestoneStateTones } from "../../shell/scope/labels.js";
import { isEdited, type ReviewState } from "../../shell/scope/scope-work.js";
import { MatchMode } from "./match-mode.js";
import { ProjectDates } from "./project-dates.js";
import { ScopeItemRow } from "./scope-item-row.js";
import { ScopeTimeline } from "./scope-timeline.js";

interface ScopeChecklistProps {
  slug: string;
  scope: ScopeRecord;
  links: readonly ScopeLink[];
  status: ScopeState["status"];
  /** The user's review of the same document. While it has unsaved edits, the project's dates can't be changed here. */
  review: ReviewState;
}

/**
 * One shared array for items without links. A new `[]` on each render would be a changed prop and
 * make the memoized `ScopeItemRow` render again.
 */
const NO_LINKS: readonly ScopeLink[] = [];
/**
 * Builds the DOM id of a section. `openMilestone` looks the element up by the same id that
 * `MilestoneSection` sets, so both have to use this function.
 */
const sectionId = (milestoneId: string) => `scope-milestone-${milestoneId}`;

/** The agreed items, and how much of each is done. */
export function ScopeChecklist({ slug, scope, links, status, review }: ScopeChecklistProps) {
  const { doc, matchMode } = scope;
  const isReviewEdited = useKeptState(review, isEdited);
  // The phases that the user opened or closed by hand. Finished phases start closed, all others open.
  const [flipped, flip] = useState<ReadonlySet<string>>(new Set());
  const stateOf = (id: string): MilestoneState => status?.milestones[id] ?? "no_dates";
  // A phase is open if "is done" and "was flipped" agree. Not done and not flipped gives false ===
  // false, so it is open; done and not flipped gives true === false, so it is closed. A flip
  // reverses either case.
  const isOpen = (id: string) => (stateOf(id) === "done") === flipped.has(id);
  // Builds a new set instead of changing the old one, because React skips the render if the state
  // is the same object. The updater form needs no outer values, so the callback keeps its identity
  // across renders.
  const toggle = useCallback(
    (id: string) =>
      flip(
        (before) => new Set(before.has(id) ? [...before].filter((other) => other !== id) : [...before, id]),
      ),
    [],
  );
  // Opens a phase whatever its current state, unlike `toggle`. It changes identity only with
  // `status`, so opening or closing a section doesn't by itself render the memoized timeline
  // again.
  const openMilestone = useCallback(
    (id: string) => {
      // Read from `status` directly, since `stateOf` is a new function on each render and would
      // have to be a dependency of the callback.
      const isDone = status?.milestones[id] === "done";
      // The id is taken out first and put back only for a finished phase. By the rule in `isOpen`,
      // a done phase has to be in the set to be open, and any other phase has to be absent. Other
      // phases keep their entries.
      flip((before) => new Set([...[...before].filter((other) => other !== id), ...(isDone ? [id] : [])]));
      // Waits for the next frame, so that the section is rendered open before the browser works
      // out where to scroll. The optional call covers a phase that has no section on the page.
      requestAnimationFrame(() =>
        document.getElementById(sectionId(id))?.scrollIntoView({ behavior: "smooth", block: "start" }),
      );
    },
    [status],
  );
  // Groups the links once for the whole list, in their given order. Because of the memo, an item's
  // array stays the same object until `links` changes, which lets the memoized rows skip renders.
  const linksByItem = useMemo(() => {
    const byItem = new Map<string, ScopeLink[]>();
    for (const link of links) byItem.set(link.itemId, [...(byItem.get(link.itemId) ?? []), link]);
    return byItem;
  }, [links]);

  return (
    <div className="flex flex-col gap-6">
      <div className="flex flex-wrap items-start justify-between gap-x-10 gap-y-4">
        <ProjectDates slug={slug} scope={scope} isReviewEdited={isReviewEdited} />
        <Progress doc={doc} status={status} />
      </div>
      <MatchMode slug={slug} mode={matchMode} />
      {status && <ScopeTimeline doc={doc} links={links} status={status} onOpenMilestone={openMilestone} />}
      {doc.milestones.map((milestone) => (
        <MilestoneSection
          key={milestone.id}
          slug={slug}
          milestone={milestone}
          state={stateOf(milestone.id)}
          items={doc.items.filter(({ milestoneId }) => milestoneId === milestone.id)}
          status={status}
          linksByItem={linksByItem}
          isOpen={isOpen(milestone.id)}
          onToggle={toggle}
        />
      ))}
    </div>
  );
}

function Progress({ doc: { items }, status }: { doc: ScopeRecord["doc"]; status: ScopeState["status"] }) {
  // Without a status there are no states to count, so the text reads 0 of the document's items.
  const complete = Object.values(status?.items ?? {}).filter((state) => state === "complete").length;
  // The check for an empty list avoids 0 / 0, which would put NaN into the bar's width. With 3 of
  // 8 items complete, 37.5 is rounded to 38.
  const percent = items.length === 0 ? 0 : Math.round((complete / items.length) * 100);
  const project = status?.project;
  return (
    <div className="flex min-w-0 flex-1 basis-72 flex-col gap-2 pt-1">
      <p className="flex items-center gap-2.5">
        <span className="digits font-medium">{`${complete} of ${items.length} items complete`}</span>
        {project && project !== "no_dates" && (
          <Badge tone={milestoneStateTones[project]}>{milestoneStateLabels[project]}</Badge>
        )}
      </p>
      <div
        role="progressbar"
        aria-label="Items complete"
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={percent}
        className="h-2 overflow-hidden rounded-pill bg-surface-2"
      >
        <div className="h-full rounded-pill bg-done" style={{ width: `${percent}%` }} />
      </div>
    </div>
  );
}

interface MilestoneSectionProps {
  slug: string;
  milestone: ScopeMilestone;
  state: MilestoneState;
  items: readonly ScopeItem[];
  status: ScopeState["status"];
  linksByItem: ReadonlyMap<string, readonly ScopeLink[]>;
  isOpen: boolean;
  onToggle: (id: string) => void;
}

function MilestoneSection(props: MilestoneSectionProps) {
  const { slug, milestone, state, items, status, linksByItem, isOpen, onToggle } = props;
  const { id, name, start, due } = milestone;
  // An item that the status doesn't know counts as not started. The header counts and the rows
  // both use this function, so they can't disagree.
  const statusOf = (item: ScopeItem) => status?.items[item.id] ?? "not_started";
  const complete = items.filter((item) => statusOf(item) === "complete").length;
  const inProgress = items.filter((item) => statusOf(item) === "in_progress").length;
  // A late phase also names its due date in the badge. Without a due date it falls back to the
  // plain label, like the other states.
  const label =
    state === "behind" && due ? `Behind · due ${formatScopeDate(due)}` : milestoneStateLabels[state];
  return (
    <section
      id={sectionId(id)}
      aria-label={name}
      className="rounded-card border border-hairline bg-surface-1"
    >
      <h3>
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => onToggle(id)}
          className="focus-inset flex w-full flex-wrap items-center gap-x-3 gap-y-1 rounded-card px-4 py-3 text-left transition-colors hover:bg-surface-2"
        >
          <Icon
            name="chevron-right"
            className={classNames("size-3 text-muted transition-transform", isOpen && "rotate-90")}
          />
          <span className="min-w-0 font-semibold wrap-anywhere">{name}</span>
          {start && due && <span className="text-label text-muted">{formatScopeRange(start, due)}</span>}
          <Badge tone={milestoneStateTones[state]}>{label}</Badge>
          <span className="digits ml-auto text-label text-muted">
            {`${complete} of ${items.length} complete${inProgress > 0 ? ` · ${inProgress} in progress` : ""}`}
          </span>
        </button>
      </h3>
      {isOpen && (
        <ul>
          {items.map((item) => (
            <ScopeItemRow
              key={item.id}
              slug={slug}
              item={item}
              status={statusOf(item)}
              links={linksByItem.get(item.id) ?? NO_LINKS}
            />
          ))}
        </ul>
      )}
    </section>
  );
}
