/*
 * Draws the button of a project in the flat view, along with the marks that the rows of the tree
 * view share with it. All of it is computed from the project record and its notes, without state
 * or reads of its own. The first line holds the name and the most pressing facts, and a second
 * line appears only if there is work or a person to show. The hover and open-menu styles react to
 * an ancestor with the group name "row", such as the one MenuRow renders.
 */
import { Badge } from "../../../kit/badge.js";
import { classNames } from "../../../kit/class-names.js";
import { counted } from "../../../kit/counted.js";
import { useDragHint } from "../../../kit/drag/drag-context.js";
import { Icon } from "../../../kit/icon.js";
import { ToneStripe } from "../../../kit/surface-card.js";
import { NEEDS_INPUT } from "../../sessions/session-status.js";
import type { Project } from "./records.js";
import type { ProjectNotes } from "./sidebar-data.js";
import { CloudProjectIcon } from "./sidebar-icons.js";

export interface ProjectRowProps {
  project: Project;
  notes: ProjectNotes;
  isActive: boolean;
  onSelect: () => void;
}

/** The button of a project in the flat view. It leaves its right corner free for the menu button. */
export function ProjectButton({ project, notes, isActive, onSelect }: ProjectRowProps) {
  const { name, repoPath, cloudSynced } = project;
  // The release gives way to the needsInput badge, so the two never share the line. It also hides
  // while the row is hovered, has its menu open or holds a visible focus, because the menu button
  // then shows in that corner.
  const { needsInput, inProgress, review, people, isMine, release } = notes;
  const hint = useDragHint();
  // People alone are enough: with no cards in progress or review but one name in the list, the
  // second line holds just the people count.
  const hasSecondLine = inProgress > 0 || review > 0 || people.length > 0;
  return (
    <button
      type="button"
      data-drag-grip=""
      aria-describedby={hint}
      aria-current={isActive ? "true" : undefined}
      onClick={onSelect}
      className={classNames(
        "focus-inset flex min-h-8 w-full flex-col justify-center gap-1 rounded-control px-2 py-1.5 text-left transition-colors",
        isActive ? "bg-accent-soft" : "group-hover/row:bg-surface-2 group-data-open/row:bg-surface-2",
      )}
    >
      <WorkStripe notes={notes} />
      <span className="flex w-full items-center gap-1.5 group-hover/row:pr-6 group-data-open/row:pr-6 group-has-focus-visible/row:pr-6">
        {cloudSynced && <CloudMark isMine={isMine} />}
        <span title={name} className={classNames("min-w-0 flex-1 truncate", isActive && "font-medium")}>
          {name}
        </span>
        {needsInput && <NeedsInput />}
        {!repoPath && (
          <Badge
            tone="warn"
            className="font-medium!"
            title="Browse-only — no local repo. Tasks can be authored but not started from this machine."
          >
            browse
          </Badge>
        )}
        {release && !needsInput && (
          <span
            title={`Newest release on main: ${release}`}
            className={classNames(
              "max-w-20 shrink-0 truncate font-mono text-[0.6875rem] group-hover/row:hidden group-data-open/row:hidden group-has-focus-visible/row:hidden",
              isActive ? "text-ink" : "text-faint",
            )}
          >
            {release}
          </span>
        )}
      </span>
      {hasSecondLine && (
        <span
          className={classNames(
            "flex w-full flex-wrap items-center gap-1",
            cloudSynced && "@min-[15rem]:pl-5.5",
          )}
        >
          <WorkBadges notes={notes} isActive={isActive} />
          {people.length > 0 && <People names={people} isActive={isActive} />}
        </span>
      )}
    </button>
  );
}

/**
 * The colour and the tooltip tell whether the user has work in the project. The accessible label
 * is the same in both cases.
 */
export function CloudMark({ isMine }: { isMine: boolean }) {
  return (
    <span
      role="img"
      aria-label="Cloud project"
      title={isMine ? "Cloud project, your work in progress or review" : "Cloud project"}
      className={classNames("inline-flex shrink-0", isMine ? "text-running" : "text-accent")}
    >
      <CloudProjectIcon />
    </span>
  );
}

/** This badge is next to the name, so that the row doesn't grow when an agent asks something. */
export function NeedsInput() {
  // Tone and label come from the session status, so the badge uses the same word and colour as
  // that status, and WorkStripe the same tone.
  return (
    <Badge tone={NEEDS_INPUT.tone} className="px-1.5! py-0! font-medium!">
      {NEEDS_INPUT.label}
    </Badge>
  );
}

/**
 * Shows one stripe at most, so the order of the checks is the order of priority. With needsInput
 * false, 3 cards in progress and 1 in review, the stripe is that of review, while WorkBadges still
 * shows both counts. Without any of the three, there is no stripe.
 */
export function WorkStripe({ notes: { needsInput, inProgress, review } }: { notes: ProjectNotes }) {
  if (needsInput) return <ToneStripe tone={NEEDS_INPUT.tone} />;
  if (review > 0) return <ToneStripe tone="review" />;
  return inProgress > 0 ? <ToneStripe tone="running" /> : null;
}

export function WorkBadges({ notes, isActive }: { notes: ProjectNotes; isActive: boolean }) {
  // The order here is the order on the screen. Zero counts are dropped, so 0 in progress and 2 in
  // review give the single badge "2 review". If both are zero, nothing is rendered, so the callers
  // decide whether the line around the badges is needed. The word is also the React key and has to
  // be unique.
  const counts = [
    { count: notes.inProgress, word: "in progress" },
    { count: notes.review, word: "review" },
  ];
  return counts
    .filter(({ count }) => count > 0)
    .map(({ count, word }) => (
      // On the tint of the active row, only the ink colour is readable.
      <Badge
        key={word}
        tone={isActive ? "accent" : "neutral"}
        className={classNames("px-1.5! font-medium!", isActive && "text-ink!")}
      >
        {`${count} ${word}`}
      </Badge>
    ));
}

/**
 * The img role makes the icon and the number one unit for a screen reader, which reads the label
 * instead of a bare number. The names themselves are only in the tooltip.
 */
function People({ names, isActive }: { names: readonly string[]; isActive: boolean }) {
  return (
    <span
      role="img"
      aria-label={`${counted(names.length, "person", "people")} working`}
      title={`Working on in-progress or review cards: ${names.join(", ")}`}
      className={classNames(
        "digits ml-auto flex shrink-0 items-center gap-1 text-label",
        isActive ? "text-ink" : "text-muted",
      )}
    >
      <Icon name="users" className="size-3.5!" />
      {names.length}
    </span>
  );
}
