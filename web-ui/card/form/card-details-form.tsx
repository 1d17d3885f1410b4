/*
 * Lays out the page of a card that has no agent at work: notices at the top, then one of three
 * bodies. A card that hasn't loaded gets a skeleton, a card with a `focus` gets a read-only
 * summary, and other cards get the editable fields. The notice about a missing folder is left out
 * for Focus cards, because they can't be started from here.
 */
import type { ReactNode } from "react";
import { Skeleton } from "../../kit/loading.js";
import { StatusDot } from "../../kit/status-dot.js";
import { Notice } from "../../shell/cards/notice.js";
import { TicketNotice } from "../ticket-notice.js";
import type { OpenCard } from "../use-open-card.js";
import { CardFields } from "./card-fields.js";
import { NoFolderNotice } from "./no-folder-notice.js";
import { useColumns } from "./use-columns.js";

/** Shows a card's fields while no agent works on it. */
export function CardDetailsForm({ open }: { open: OpenCard }) {
  // `title` can be known before `card` has loaded, so the heading shows it early, or "Loading..."
  // without it. For an editable card the heading then disappears, because the title field takes
  // its place. A Focus card keeps the heading.
  const { card, focus, title } = open;
  return (
    <div className="min-h-0 flex-1 overflow-y-auto">
      {focus ? (
        <Notice tone="accent">
          <strong className="font-medium">Managed by Focus — read-only.</strong>{" "}
          <span className="text-muted">
            This card tracks a Focus session. It can't be started, edited, or completed from the board; the
            Focus session owns the work and this card shows as active while that session is running.
          </span>
        </Notice>
      ) : (
        !open.hasFolder && open.project && <NoFolderNotice project={open.project} />
      )}
      <TicketNotice open={open} />
      <div className="@container flex max-w-[56rem] flex-col gap-5 px-4 pt-3 pb-8">
        {(!card || focus) && <h2 className="text-title wrap-anywhere">{title ?? "Loading..."}</h2>}
        {!card && <FormSkeleton />}
        {card && (focus ? <FocusSummary open={open} /> : <CardFields open={open} card={card} />)}
      </div>
    </div>
  );
}

/** Replaces the form if a Focus session works on the card, because only that session may change it. */
function FocusSummary({ open: { slug, card, focus, columnId } }: { open: OpenCard }) {
  // Must stay above the early return, because React needs the same hooks to run in each render.
  const columns = useColumns(slug);
  // The form shows this only when `focus` is set. The check also narrows the type for the lines
  // below.
  if (!focus) return null;
  // Shows the column's id while the columns are loading, or if none of them has this id.
  const column = columns?.find(({ id }) => id === columnId)?.title ?? columnId;
  return (
    <dl className="flex flex-col gap-5">
      <Described name="Prompt">
        <pre className="font-mono whitespace-pre-wrap wrap-anywhere">{card?.prompt || "—"}</pre>
      </Described>
      <Described name="Status">
        <span className="flex flex-wrap items-center gap-2">
          <StatusDot tone={focus.running ? "running" : "neutral"} />
          {focus.running ? "Session running" : "Session idle"}
          <span className="text-faint">·</span>
          {`Focus session "${focus.name || "unnamed"}"`}
          <span className="text-faint">·</span>
          {column}
        </span>
      </Described>
    </dl>
  );
}

/**
 * One term and its description. A `div` around such a pair is allowed inside a `dl`, so the two
 * can be spaced as a group.
 */
function Described({ name, children }: { name: string; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-1.5">
      <dt className="text-label font-medium text-muted">{name}</dt>
      <dd>{children}</dd>
    </div>
  );
}

/**
 * Imitates the first fields of the form (a single line, the tall prompt, and two fields side by
 * side in a wide container), so that the page moves little when the card arrives.
 */
function FormSkeleton() {
  return (
    <>
      <Skeleton className="h-8.5" />
      <Skeleton className="h-36" />
      <div className="grid gap-4 @lg:grid-cols-2">
        <Skeleton className="h-8.5" />
        <Skeleton className="h-8.5" />
      </div>
    </>
  );
}
