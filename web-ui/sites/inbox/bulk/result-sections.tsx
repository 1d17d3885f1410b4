/*
 * Shows the results of a bulk run: counts on top, then sections for drafts, cards, skipped threads
 * and failures. An item can be in several sections, for example with both a draft and a card.
 * `ResultSections` sorts the items and joins them by thread id with two other sources: the stored
 * rows of the run, and `threads`, which can show a project assigned since. Opening a card and
 * assigning a project go to the caller, while a start calls `startCardOfRun` directly.
 */
import type { ReactNode } from "react";
import type { BulkDraftItem } from "../../../../common/mail/bulk-draft.js";
import { gmailThreadUrl } from "../../../../common/mail/gmail-pages.js";
import type { InboxThread } from "../../../../common/mail/inbox.js";
import { Badge } from "../../../kit/badge.js";
import { Button } from "../../../kit/button.js";
import { counted } from "../../../kit/counted.js";
import { ExternalLink } from "../../../kit/external-link.js";
import { Spinner } from "../../../kit/loading.js";
import type { RunRow, StoredRun } from "./stored-run.js";
import { startCardOfRun } from "./use-bulk-run.js";

interface ResultSectionsProps {
  items: readonly BulkDraftItem[];
  run: StoredRun;
  threads: readonly InboxThread[];
  /**
   * Id of the card that is being started, or null. While it is set, the other start buttons are
   * disabled.
   */
  startingId: string | null;
  /**
   * Without it, the cards have no "Open card" button.
   */
  onOpenCard?: ((slug: string, cardId: string) => void) | undefined;
  onAssign: (row: RunRow) => void;
}

export function ResultSections(props: ResultSectionsProps) {
  const { items, run, threads, startingId, onOpenCard, onAssign } = props;
  const drafted = items.filter(({ draft }) => draft);
  const withCard = items.filter(({ card }) => card);
  const skipped = items.filter((item) => item.skipped);
  const failed = items.filter(({ error }) => error);
  // `undefined` if the run stored no row for the thread. Such an item still shows, but can't offer
  // "Assign project".
  const rowOf = (item: BulkDraftItem) => run.rows.find(({ threadId }) => threadId === item.threadId);
  // `||` also passes over an empty subject, which `??` would keep.
  const subjectOf = (item: BulkDraftItem) => item.subject || rowOf(item)?.subject || "(no subject)";
  return (
    <div className="flex flex-col gap-5">
      <p className="flex flex-wrap items-center gap-2">
        <Badge tone="done">{counted(drafted.length, "draft")}</Badge>
        <Badge tone="accent">{counted(withCard.length, "card")}</Badge>
        <Badge>{`${skipped.length} skipped`}</Badge>
        {failed.length > 0 && <Badge tone="blocked">{`${failed.length} failed`}</Badge>}
        <span className="text-muted">Drafts are saved in Gmail. Nothing was sent.</span>
      </p>
      <Section title="Drafts saved in Gmail" rows={drafted}>
        {(item) => (
          <ResultRow
            title={subjectOf(item) + (item.project ? ` · ${item.project.name}` : "")}
            badges={<DraftBadges draft={item.draft} />}
            detail={item.project?.reason}
          >
            <ExternalLink href={gmailThreadUrl(item.threadId)} className="sentence-link">
              Open draft
            </ExternalLink>
          </ResultRow>
        )}
      </Section>
      <Section title="Cards" rows={items.filter(({ card, note }) => card || note)}>
        {(item) => {
          const { card, project, note } = item;
          // An item can be here for its note alone. The badge at the top doesn't count it as a
          // card.
          if (!card) return <ResultRow title={subjectOf(item)} detail={note} />;
          // The item can lack a project, so the card's slug stands in for the name.
          const projectName = project?.name ?? card.slug;
          const age = card.created ? "new card" : "existing card";
          return (
            <ResultRow title={card.title} detail={`${projectName} · ${age} · from "${subjectOf(item)}"`}>
              {onOpenCard && (
                <Button type="button" size="sm" onClick={() => onOpenCard(card.slug, card.cardId)}>
                  Open card
                </Button>
              )}
              <StartControl card={card} started={run.started} startingId={startingId} />
            </ResultRow>
          );
        }}
      </Section>
      <Section title="Skipped" rows={skipped}>
        {(item) => {
          const row = rowOf(item);
          // Recognized by how the reason starts, so a new wording of it must be changed here too.
          const needsProject = item.skipped?.startsWith("Needs project");
          // If the thread has got a project by now, its name replaces the old reason and the
          // button.
          const assigned =
            needsProject && threads.find(({ threadId }) => threadId === item.threadId)?.project;
          if (assigned)
            return <ResultRow title={subjectOf(item)} detail={`Belongs to ${assigned.name} now`} />;
          return (
            <ResultRow title={subjectOf(item)} detail={item.skipped}>
              {row && needsProject && (
                <Button type="button" size="sm" onClick={() => onAssign(row)}>
                  Assign project
                </Button>
              )}
            </ResultRow>
          );
        }}
      </Section>
      <Section title="Failed" rows={failed}>
        {(item) => <ResultRow title={subjectOf(item)} detail={item.error} />}
      </Section>
    </div>
  );
}

interface SectionProps {
  title: string;
  rows: readonly BulkDraftItem[];
  children: (item: BulkDraftItem) => ReactNode;
}

/**
 * An empty section leaves no heading behind. The keys are unique as long as a thread has one item
 * in `rows`.
 */
function Section({ title, rows, children }: SectionProps) {
  if (rows.length === 0) return null;
  return (
    <section>
      <h3 className="mb-1 text-label font-medium text-muted">{title}</h3>
      <ul className="divide-y divide-hairline">
        {rows.map((item) => (
          <li key={item.threadId}>{children(item)}</li>
        ))}
      </ul>
    </section>
  );
}

interface ResultRowProps {
  title: string;
  badges?: ReactNode;
  detail?: string | undefined;
  /** The buttons at the end of the row. */
  children?: ReactNode;
}

function ResultRow({ title, badges, detail, children }: ResultRowProps) {
  return (
    <div className="flex flex-wrap items-center gap-x-4 gap-y-1 py-2">
      <div className="min-w-0 flex-[1_1_16rem]">
        <p className="flex flex-wrap items-center gap-2">
          <span className="wrap-anywhere">{title}</span>
          {badges}
        </p>
        {detail && <p className="text-label text-muted wrap-anywhere">{detail}</p>}
      </div>
      <div className="flex flex-wrap items-center gap-2">{children}</div>
    </div>
  );
}

/**
 * The two badges are independent, so a draft can have both, one or none.
 */
function DraftBadges({ draft }: Pick<BulkDraftItem, "draft">) {
  return (
    <>
      {draft?.replaced && <Badge>replaced earlier draft</Badge>}
      {draft?.needsConfirm && (
        <Badge tone="warn" title="The draft holds facts to fill in before you send it.">
          [to confirm]
        </Badge>
      )}
    </>
  );
}

interface StartControlProps {
  card: NonNullable<BulkDraftItem["card"]>;
  /** Ids of the cards that were started from these results. */
  started: readonly string[];
  startingId: string | null;
}

/**
 * The first check that applies wins: a started card shows "Started" even if `startBlocked` is set.
 * For a card that the run didn't create, nothing is shown unless it was started or is blocked.
 */
function StartControl({ card, started, startingId }: StartControlProps) {
  const { slug, cardId } = card;
  // `started` covers a start made from these results that `card.started` doesn't show yet.
  if (card.started || started.includes(cardId)) return <span className="text-done">Started</span>;
  if (card.startBlocked) return <span className="text-label text-warn">{card.startBlocked}</span>;
  if (!card.created) return null;
  // The button of the starting card only gets `aria-disabled`, so it keeps the focus while the
  // others are really disabled.
  const isStarting = startingId === cardId;
  return (
    <Button
      type="button"
      size="sm"
      disabled={startingId !== null && !isStarting}
      aria-disabled={isStarting}
      onClick={() => void startCardOfRun(slug, cardId)}
    >
      {isStarting && <Spinner />}
      {card.startPending ? "Start next" : "Start"}
    </Button>
  );
}
