/*
 * Draws one card of the Done column as a compact surface with its title, id and age, plus a
 * running line and a notice when they apply. Clicks and the Enter key both go to pressCard, which
 * decides from the modifier keys and the shared marks whether the press selects, links or opens
 * the card. The card also reads the marks to draw its ring, and reports to them when the mouse
 * enters or leaves.
 */
import { memo, useContext } from "react";
import { MonoText } from "../../kit/badge.js";
import { classNames } from "../../kit/class-names.js";
import { useOpenHint } from "../../kit/drag/drag-context.js";
import { StatusDot } from "../../kit/status-dot.js";
import { SurfaceCard } from "../../kit/surface-card.js";
import type { ListedCard } from "../../shell/cards/types.js";
import { useBoard } from "../board-context.js";
import { MarksContext, useMarks } from "../board-marks.js";
import type { TicketNotice } from "../board-records.js";
import { CardTitle } from "./card-title.js";
import { NoticeBadge } from "./notice-badge.js";
import { pressCard } from "./press-card.js";
import { UpdatedAgo } from "./updated-ago.js";

interface DoneCardProps {
  card: ListedCard;
  /** Shown on completed cards too, because most notices about unlogged time are about them. */
  notice: TicketNotice | undefined;
  /** Whether the card's agent is still working. This is possible if the card was only moved to Done. */
  isRunning: boolean;
}

/** A card in Done. Shows only what helps the user to find the card again. */
export const DoneCard = memo(function DoneCard({ card, notice, isRunning }: DoneCardProps) {
  const board = useBoard();
  // The handlers pass this object on, and pressCard reads its state when the press happens, not
  // when the card was drawn.
  const marks = useContext(MarksContext);
  const hint = useOpenHint();
  // The source of a link that is being made and a selected card get the same ring.
  const isMarked = useMarks(({ selected, source }) => source === card.id || selected.includes(card.id));
  // An empty title falls back to the id too, so the card still has a label for screen readers.
  const name = card.title || card.id;
  return (
    <SurfaceCard
      role="group"
      tabIndex={0}
      aria-label={name}
      aria-describedby={hint}
      data-chosen={isMarked}
      interactive={false}
      onClick={(event) => pressCard(event, card, board, marks)}
      onKeyDown={(event) => {
        // Key events bubble, so an Enter pressed on an element inside the card arrives here too.
        // Only one on the card itself counts.
        if (event.key !== "Enter" || event.target !== event.currentTarget) return;
        event.preventDefault();
        pressCard(event, card, board, marks);
      }}
      onMouseEnter={() => marks.hover(card.id)}
      onMouseLeave={() => marks.leave(card.id)}
      className={classNames(
        "flex cursor-pointer flex-col gap-0.5 px-2.5 py-2 select-none",
        "[contain-intrinsic-size:auto_3.5rem] [content-visibility:auto]",
        isMarked ? "ring-2 ring-accent" : "group-data-linking/board:ring-1 ring-accent/40",
      )}
    >
      <CardTitle className="block truncate text-muted">{name}</CardTitle>
      <p className="flex items-baseline justify-between gap-3">
        <MonoText>{card.id}</MonoText>
        <UpdatedAgo updatedAt={card.updatedAt} />
      </p>
      {isRunning && (
        <p className="flex items-center gap-1.5 text-label text-muted">
          <StatusDot tone="running" pulse />
          Running
        </p>
      )}
      {notice && (
        <p className="mt-1 flex">
          <NoticeBadge notice={notice} />
        </p>
      )}
    </SurfaceCard>
  );
});
