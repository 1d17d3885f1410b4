import { useRef, useState } from "react";
import { REVIEW_COLUMN } from "../../../common/records/columns.js";
import { writtenNotes } from "../../../common/reviews/card-request.js";
import { classNames } from "../../kit/class-names.js";
import { Failure } from "../../kit/failure.js";
import { ClashNote } from "../../kit/forms/clash-note.js";
import { Icon } from "../../kit/icon.js";
import { Textarea } from "../../kit/input.js";
import { useNoticesAbove } from "../../kit/notices-above.js";
import { largeAnswer, rpc } from "../../kit/rpc.js";
import { StatusDot } from "../../kit/status-dot.js";
import { openCardLine, openCardState } from "../../shell/cards/card-state.js";
import { useLanded } from "../../shell/cards/use-landed.js";
import { ChangeCounts, hasChanges } from "../changes/change-counts.js";
import { showChanges } from "../show-changes.js";
import { useCardText } from "../use-card-text.js";
import type { OpenCard } from "../use-open-card.js";

interface CardLineProps {
  open: OpenCard;
  /** Whether the agent has ended, so that the terminal shows only old output. */
  isAgentGone: boolean;
}

/** Shows the card's status right above the buttons that depend on it. The card's notes open below the line. */
export function CardLine({ open, isAgentGone }: CardLineProps) {
  const [isOpen, setOpen] = useState(false);
  const { card } = open;
  const count = writtenNotes(card?.notes ?? "").length;
  const line = useRef<HTMLDivElement>(null);
  useNoticesAbove(line);
  return (
    <div ref={line} className="@container shrink-0 border-t border-hairline bg-surface-1">
      <div className="flex h-9 items-center gap-3 pl-3 @max-md:gap-1.5">
        <CardStatus open={open} isAgentGone={isAgentGone} />
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
          className="focus-inset ml-auto flex h-full shrink-0 items-center gap-1.5 px-3 text-label text-muted transition-colors hover:text-ink"
        >
          <Icon name={isOpen ? "chevron-down" : "chevron-right"} className="size-3" />
          {" Notes "}
          {/* Hidden in a narrow window, to leave room for the status. */}
          <span className="text-faint @max-md:hidden">{count > 0 ? `(${count} chars)` : "(empty)"}</span>
        </button>
      </div>
      {isOpen && card && <Notes open={open} stored={card.notes ?? ""} />}
    </div>
  );
}

function CardStatus({ open, isAgentGone }: CardLineProps) {
  const { slug, cardId, card, columnId, session } = open;
  const landed = useLanded()?.[cardId];
  const isBesideChanges = showChanges.use();
  const situation = {
    card: card ?? { isolation: "worktree" as const, baseRef: "" },
    session,
    landed,
    isAtGate: columnId === REVIEW_COLUMN,
  };
  const { tone, pulse, label } = openCardState(situation);
  const line = openCardLine(situation);
  const isWorking = session?.state === "running" && !session.needsInput;
  // Check both, because the terminal notices that the agent has ended even if the session's record doesn't say so.
  const isGone = isAgentGone || (session?.alive === false && session.state !== "running");
  const isOver = session?.state === "review" || session?.state === "failed";
  return (
    <>
      {/* A screen reader shouldn't announce each step of an agent. */}
      <p
        role="status"
        aria-live={isWorking ? "off" : "polite"}
        data-help="board#status"
        className="flex min-w-0 items-center gap-2"
      >
        <span role="img" aria-label={label ?? ""} title={label ?? ""} className="flex shrink-0 p-0.5">
          <StatusDot tone={tone} pulse={pulse} />
        </span>
        {line && (
          <span
            title={line.title ?? line.text}
            className={classNames(
              "min-w-0 truncate",
              line.tone === "blocked" && "text-blocked",
              line.tone === "warn" && !isWorking && "text-warn",
            )}
          >
            {line.text}
          </span>
        )}
        {isGone && (
          <span
            title="Session ended — use Resume to continue this task"
            // This text shrinks long before the sentence in front of it. Otherwise that sentence would lose a fraction
            // of a pixel, and with it its last letters.
            className="min-w-0 shrink-1000000 truncate text-label text-muted"
          >
            Session ended — use <strong className="font-semibold">Resume</strong> to continue this task
          </span>
        )}
      </p>
      {isOver && !isBesideChanges && <HiddenChanges slug={slug} cardId={cardId} />}
    </>
  );
}

/**
 * Shows how much the card has changed, once its agent's turn has ended. Only used while the changes panel is closed.
 */
function HiddenChanges({ slug, cardId }: { slug: string; cardId: string }) {
  const changes = rpc.session.changes.useQuery({ slug, taskId: cardId }, { trpc: largeAnswer }).data;
  if (changes?.kind !== "here" || !hasChanges(changes.repositories)) return null;
  return (
    <button
      type="button"
      title="Show changes panel"
      onClick={() => showChanges.set(true)}
      className="focus-inset flex h-7 shrink-0 items-center gap-2 rounded-control px-1 text-label text-accent hover:underline @max-md:hidden"
    >
      <ChangeCounts repositories={changes.repositories} />
    </button>
  );
}

function Notes({ open: { edits }, stored }: { open: OpenCard; stored: string }) {
  const { error, clash, control } = useCardText<HTMLTextAreaElement>(edits, "notes", stored);
  return (
    <div className="px-3 pb-3">
      <Textarea
        {...control}
        rows={4}
        aria-label="Notes"
        aria-invalid={error ? true : undefined}
        placeholder="Add notes about this task..."
        className="block font-mono"
      />
      <Failure className="mt-1.5 text-label">{error}</Failure>
      {clash && <ClashNote label="Notes" {...clash} />}
    </div>
  );
}
