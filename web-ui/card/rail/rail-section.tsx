/*
 * Draws one column of the task list: a heading that folds it, and a row for each card. The section
 * arrives already filtered, and the parent holds the fold state. For each row, the section works
 * out plain values such as ownership and waiting, and the row turns them into a mark, a text style
 * and an owner sign.
 */
import { memo } from "react";
import { CountBadge } from "../../kit/badge.js";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { MemberAvatar } from "../../kit/member-avatar.js";
import { StatusDot } from "../../kit/status-dot.js";
import { cardOwnerName, type Me } from "../../shell/card-owner.js";
import { avatarColorClass } from "../../shell/card-texts.js";
import type { ListedCard } from "../../shell/cards/types.js";
import { NEEDS_INPUT } from "../../shell/sessions/session-status.js";
import { cardOwnership, type Ownership, type RailSection, railColumnTone } from "./rail-rules.js";

interface RailSectionViewProps {
  /**
   * Its cards have already passed the filter, so the number in the heading counts the visible
   * cards, not all in the column.
   */
  section: RailSection<ListedCard>;
  isOpen: boolean;
  activeId: string;
  me: Me;
  /** Whether a card's agent is waiting for the user. */
  isWaiting: (cardId: string) => boolean;
  onToggle: () => void;
  onSelect: (cardId: string) => void;
}

export function RailSectionView(props: RailSectionViewProps) {
  const { section, isOpen, activeId, me, isWaiting, onToggle, onSelect } = props;
  const { title, cards } = section;
  return (
    <section>
      <h3>
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={onToggle}
          className="focus-inset flex h-8 w-full items-center gap-1.5 rounded-control px-1.5 text-left text-label font-medium text-muted transition-colors hover:text-ink"
        >
          <Icon name={isOpen ? "chevron-down" : "chevron-right"} className="size-3" />
          <span className="min-w-0 flex-1 truncate">{title}</span>
          <CountBadge>{cards.length}</CountBadge>
        </button>
      </h3>
      {isOpen && cards.length === 0 && <p className="px-6 py-1 text-label text-faint italic">Empty</p>}
      {isOpen &&
        cards.map((card) => (
          <RailRow
            key={card.id}
            card={card}
            isActive={card.id === activeId}
            isWaiting={isWaiting(card.id)}
            ownership={cardOwnership(card, me)}
            onSelect={onSelect}
          />
        ))}
    </section>
  );
}

/**
 * React skips a row only if each of these props is identical to the last one. That is why waiting
 * and ownership arrive as plain values: the parent's `isWaiting` function is a new one on each
 * render, and passing it down would render all rows again.
 */
interface RailRowProps {
  card: ListedCard;
  isActive: boolean;
  isWaiting: boolean;
  ownership: Ownership;
  /**
   * Takes the id, so that one function serves all rows. A closure made for each card would defeat
   * the memoization.
   */
  onSelect: (cardId: string) => void;
}

/**
 * Memoized, because a board can have thousands of cards and is read every few seconds. Only changed rows render again.
 */
const RailRow = memo(function RailRow(props: RailRowProps) {
  const { card, isActive, isWaiting, ownership, onSelect } = props;
  // Null for a column without a colour. The row then has no dot, unless the waiting mark is shown,
  // which takes the dot's place in any column.
  const tone = railColumnTone(card.columnId);
  // The trash outweighs ownership: the user's own card there is muted, not emphasized. An
  // unassigned card elsewhere gets neither style, and the active row ignores both.
  const isDim = card.columnId === "trash" || ownership === "other";
  return (
    <button
      type="button"
      aria-current={isActive ? "true" : undefined}
      data-active={isActive}
      title={isWaiting ? `${card.title} — ${NEEDS_INPUT.label}` : card.title}
      onClick={() => onSelect(card.id)}
      className={classNames(
        "focus-inset flex h-8 w-full items-center gap-2 rounded-control border-l-2 pr-1.5 pl-2 text-left transition-colors [contain-intrinsic-height:2rem] [content-visibility:auto]",
        isActive ? "border-accent bg-accent-soft text-ink" : "border-transparent hover:bg-surface-2",
        !isActive && (isDim ? "text-muted" : ownership === "mine" && "font-medium"),
      )}
    >
      {isWaiting ? <WaitingMark /> : tone && <StatusDot tone={tone} />}
      <span className="min-w-0 flex-1 truncate">{card.title}</span>
      <TaskRailOwnerMark ownership={ownership} name={cardOwnerName(card)} />
    </button>
  );
});

/**
 * An icon instead of a red dot, which colour-blind users couldn't tell from the other dots. It takes up as little width
 * as a dot.
 */
function WaitingMark() {
  // The icon alone has no text, so the hidden label tells screen readers what it means.
  return (
    <span className="-mx-0.75 flex shrink-0 text-blocked">
      <Icon name="help" className="size-3!" />
      <span className="sr-only">{NEEDS_INPUT.label}</span>
    </span>
  );
}

/**
 * Shows "you" for the user's own card, an avatar for somebody else's, and nothing for a card
 * without an owner.
 */
export function TaskRailOwnerMark({ ownership, name }: { ownership: Ownership; name: string | null }) {
  if (ownership === "mine") {
    return (
      <span title="Your card" className="shrink-0 text-label text-faint">
        you
      </span>
    );
  }
  // `cardOwnership` gives "unassigned" exactly when the owner's name is null. The test of the name
  // also covers an empty one, and narrows the type for the avatar.
  if (ownership === "unassigned" || !name) return null;
  return (
    <span title={`${name}'s card`} className="inline-flex shrink-0">
      <MemberAvatar name={name} size="xs" fallbackClassName={avatarColorClass(name)} />
    </span>
  );
}
