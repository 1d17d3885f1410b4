import { memo } from "react";
import { CountBadge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { counted } from "../../kit/counted.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Icon } from "../../kit/icon.js";
import { longCall, rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { JoinProjectButton } from "../../shell/join-project-button.js";
import type { WaitingCard } from "../../shell/sessions/active-sessions.js";
import { setInboxCollapsed } from "./folded-projects.js";
import { type InboxProject, keyOf } from "./inbox-cards.js";
import { InboxRow } from "./inbox-row.js";
import { refreshInbox } from "./use-inbox.js";

interface InboxProjectSectionProps {
  project: InboxProject;
  isFolded: boolean;
  isAdmin: boolean;
  waiting: readonly WaitingCard[];
  onOpenCard: (projectSlug: string, cardId: string) => void;
}

export const InboxProjectSection = memo(function InboxProjectSection(props: InboxProjectSectionProps) {
  const { project, isFolded, isAdmin, waiting, onOpenCard } = props;
  const { slug, name, joinedByMe, cards } = project;
  const action = isFolded ? "Expand project" : "Collapse project";
  return (
    <section
      aria-label={name}
      className="group/project rounded-card border border-hairline bg-surface-1 shadow-card"
    >
      <div className="relative flex min-h-11 items-center gap-2 rounded-card pr-2 pl-1.5 transition-colors hover:bg-surface-2">
        {/* Covers the whole line except for the other buttons, so that a click anywhere on it expands or collapses the project. */}
        <button
          type="button"
          title={action}
          aria-label={`${action} ${name}`}
          aria-expanded={!isFolded}
          data-help="home#expand"
          onClick={() => setInboxCollapsed([slug], !isFolded)}
          className="focus-inset flex size-7 shrink-0 items-center justify-center rounded-control text-muted after:absolute after:inset-0"
        >
          <Icon
            name="chevron-right"
            className={classNames("size-3 transition-transform", !isFolded && "rotate-90")}
          />
        </button>
        <h3 className={classNames("min-w-0 truncate font-medium", !joinedByMe && "text-muted")}>{name}</h3>
        <CountBadge>{cards.length}</CountBadge>
        <span className="relative ml-auto flex shrink-0 gap-1.5 pl-2">
          {isAdmin && <DeleteButton slug={slug} name={name} isInSight={cards.length === 0} />}
          {!joinedByMe && <JoinProjectButton slug={slug} name={name} onJoined={refreshInbox} />}
        </span>
      </div>
      {!isFolded && (
        <div className="border-t border-hairline p-1.5">
          {cards.length === 0 && (
            <p className="px-2.5 py-2 text-muted">
              No active cards.
              {isAdmin &&
                " Defunct? Use the Delete button above to remove the project from Voxbury entirely."}
            </p>
          )}
          <ul className="@container">
            {cards.map((card) => (
              <li key={keyOf(card)}>
                <InboxRow
                  card={card}
                  isWaiting={waiting.some(({ cardId }) => cardId === card.cardId)}
                  onOpen={() => onOpenCard(slug, card.cardId)}
                />
              </li>
            ))}
          </ul>
        </div>
      )}
    </section>
  );
});

interface DeleteButtonProps {
  slug: string;
  name: string;
  /** Whether the button is always visible. Otherwise it appears only on hover or focus. */
  isInSight: boolean;
}

function DeleteButton({ slug, name, isInSight }: DeleteButtonProps) {
  const remove = useAction(rpc.project.removeProjectFromVoxbury, {
    trpc: longCall,
    onDone(removal) {
      refreshInbox();
      if (!removal.removed) return showToast(removal.reason, "warn");
      const count = removal.cardsBackedUp;
      const backup = ` ${counted(count, "card")} backed up to your local board.`;
      showToast(`Project removed from Voxbury.${count > 0 ? backup : ""}`, "info");
    },
    onFailed: (error) => showToast(`Remove failed: ${errorSentence(error)}`, "error"),
  });
  const ask = async () => {
    const question = `Delete "${name}" from Voxbury for the whole team? Cards will be backed up to your local board first if you've joined the project, then the cloud row is wiped. Teammates will stop seeing it.`;
    if (await confirmDialog(question, { title: "Delete from Voxbury", confirmLabel: "Delete", danger: true }))
      remove.run({ slug });
  };
  return (
    <Button
      type="button"
      variant="ghost"
      size="sm"
      title="Admin only — deletes this project from Voxbury for everyone."
      aria-label={`Delete ${name}`}
      className={classNames(
        !isInSight &&
          "opacity-0 group-hover/project:opacity-100 focus-visible:opacity-100 disabled:opacity-50",
      )}
      disabled={remove.isBusy}
      onClick={() => void ask()}
    >
      {remove.isBusy ? "Deleting…" : "Delete"}
    </Button>
  );
}
