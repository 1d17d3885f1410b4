import { useContext } from "react";
import { Badge, MonoText } from "../../kit/badge.js";
import { Icon } from "../../kit/icon.js";
import { Spinner } from "../../kit/loading.js";
import { StatusDot } from "../../kit/status-dot.js";
import { TickBox } from "../../kit/tick-box.js";
import type { CardState } from "../../shell/cards/card-state.js";
import { SessionMemoryBadge } from "../../shell/cards/session-memory-notice.js";
import { useIsStarting } from "../../shell/cards/start-card.js";
import type { ListedCard } from "../../shell/cards/types.js";
import { ScopeBadge } from "../../shell/scope-badge.js";
import { MarksContext } from "../board-marks.js";
import type { CardFacts } from "../card-facts.js";
import { NoticeBadge } from "./notice-badge.js";

interface CardBadgesProps extends Pick<CardFacts, "session" | "notice" | "scope"> {
  card: ListedCard;
  state: CardState;
  blocker: string | undefined;
  isSelected: boolean;
}

/** The first line of a card: its id, and badges for its state and for what needs the user's attention. */
export function CardBadges(props: CardBadgesProps) {
  const { card, session, notice, scope, state, blocker, isSelected } = props;
  const marks = useContext(MarksContext);
  const isStarting = useIsStarting(card.id);
  return (
    <div
      data-help={state.label ? "board#status" : undefined}
      className="flex min-h-5 flex-wrap items-center justify-end gap-1.5"
    >
      {blocker !== undefined && (
        <span role="img" aria-label="Blocked" title={`Blocked by: ${blocker}`} className="flex text-blocked">
          <Icon name="lock" className="size-3!" />
        </span>
      )}
      <MonoText className="mr-auto">{card.id}</MonoText>
      {card.linkedTask?.enhancePending && (
        <Busy title="The imported ticket is being turned into an execution prompt.">Enhancing…</Busy>
      )}
      <SessionMemoryBadge fault={session?.memoryFault} />
      <NoticeBadge notice={notice} />
      {isStarting ? <Busy>Starting…</Busy> : state.label && <StateWord {...state} />}
      <ScopeBadge entry={scope} />
      {isSelected && (
        <TickBox
          checked
          aria-label="Deselect card"
          onClick={(event) => event.stopPropagation()}
          onChange={() => marks.toggle(card.id)}
        />
      )}
    </div>
  );
}

/**
 * Shows the state of the card. It only stands out if the user has to act, because the column already shows the other
 * states.
 */
function StateWord({ tone, pulse, label }: CardState) {
  const dot = <StatusDot tone={tone} pulse={pulse} />;
  if (tone === "blocked") {
    return (
      <Badge tone={tone}>
        {dot}
        {label}
      </Badge>
    );
  }
  return (
    <span className="inline-flex items-center gap-1.5 text-label text-muted">
      {dot}
      {label}
    </span>
  );
}

function Busy({ title, children }: { title?: string; children: string }) {
  return (
    <span title={title} className="inline-flex items-center gap-1.5 text-label text-muted">
      <Spinner className="size-3" />
      {children}
    </span>
  );
}
